import { fileURLToPath } from 'node:url';
import type { AppPaths } from '../common/paths.ts';
import type { NamingRule } from '../git/naming.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { Runbooks } from './runbooks.ts';

const BUILTINS = fileURLToPath(new URL('../../../resources/runbooks', import.meta.url));

export interface RunbooksGround {
  readonly paths: Pick<AppPaths, 'runbooksDir'>;
  readonly settings: Pick<SettingsStore, 'getRunbookStates' | 'setRunbookStates'>;
}

/** The folders of guidance by which the steerwright and its crew work, and how changes are named. */
export function createRunbooks({ paths, settings }: RunbooksGround) {
  const runbooks = new Runbooks({ builtins: BUILTINS, own: paths.runbooksDir, settings });
  return { runbooks, namingRule: (): NamingRule | null => runbooks.naming() ?? null };
}
