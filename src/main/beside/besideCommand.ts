import { readFileSync } from 'node:fs';
import { settingFrom } from '../../shared/common/environment.ts';
import { INSTALLED_STAMP } from '../installed/places.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { ownedRun } from '../run/runRecords.ts';
import type { BesideCommand } from '../shell.ts';
import {
  entryContextOf,
  entryInPlace,
  isStartedByEntry,
  setEntryAtLogin,
  stopByEntry,
} from '../startEntry/startEntry.ts';
import { ENTRY_WAIT_MS } from './besideRun.ts';

/** A start takes seconds, on a busy computer half a minute. */
const ANSWER_WAIT_MS = 45_000;

/** What the window beside the run needs of this computer. */
export function besideCommand(program: Program): BesideCommand {
  const entry = entryContextOf(program);
  const answerWaitMs = Number(settingFrom(process.env, 'RUN_ANSWER_WAIT_MS')) || ANSWER_WAIT_MS;
  return {
    entry: {
      inPlace: () => entryInPlace(entry),
      setAtLogin: (on) => setEntryAtLogin(entry, on),
      letGo: async () => {
        const run = ownedRun(dataFolderOf(program).dir);
        if (run && (await isStartedByEntry(entry, run.pid))) await stopByEntry(entry, true);
      },
    },
    installedBuild: () => (program.packaged ? installedBuild() : undefined),
    ...{ answerWaitMs, entryWaitMs: ENTRY_WAIT_MS },
  };
}

/** While another version is being installed there is none. */
function installedBuild(): string | undefined {
  try {
    return readFileSync(INSTALLED_STAMP, 'utf8');
  } catch {
    return undefined;
  }
}
