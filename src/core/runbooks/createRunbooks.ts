/*
 * Opens the runbooks over the shipped folder and the person's own, and tells the event bus when
 * they change. The naming rule is handed out as a function, so a caller that asks again sees what
 * was turned on or off since.
 */
import { fileURLToPath } from 'node:url';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { NamingRule } from '../git/naming.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { Runbooks } from './runbooks.ts';

/**
 * Resolved from this module's place, so the working directory doesn't matter.
 */
const BUILTINS = fileURLToPath(new URL('../../../resources/runbooks', import.meta.url));

export interface RunbooksGround {
  readonly paths: Pick<AppPaths, 'runbooksDir'>;
  readonly settings: Pick<SettingsStore, 'getRunbookStates' | 'setRunbookStates'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** The folders of guidance by which the steerwright and its crew work, and how changes are named. */
export function createRunbooks({ paths, settings, events }: RunbooksGround) {
  const runbooks = new Runbooks({ builtins: BUILTINS, own: paths.runbooksDir, settings });
  runbooks.subscribe(() => events.emit('amx:runbooks:changed', { ok: true }));
  return { runbooks, namingRule: (): NamingRule | null => runbooks.naming() ?? null };
}
