import { spawnSync } from 'node:child_process';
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
  startsAtLogin,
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
      atLogin: (set) => startsAtLogin(entry, set),
      letGo: async () => {
        const run = ownedRun(dataFolderOf(program).dir);
        if (run && (await isStartedByEntry(entry, run.pid))) await stopByEntry(entry, true);
      },
    },
    installedBuild: () => (program.packaged ? installedBuild() : checkedOut(program)),
    ...{ answerWaitMs, entryWaitMs: ENTRY_WAIT_MS },
  };
}

/** A run from a clone brings the checkout forward, from which this window runs as well. */
function checkedOut({ starter }: Program): string | undefined {
  return starter && spawnSync('git', ['rev-parse', 'HEAD'], { cwd: starter.root, encoding: 'utf8' }).stdout;
}

/** While another version is being installed there is none. */
function installedBuild(): string | undefined {
  try {
    return readFileSync(INSTALLED_STAMP, 'utf8');
  } catch {
    return undefined;
  }
}
