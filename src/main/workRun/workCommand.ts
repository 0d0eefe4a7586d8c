/*
 * Carries out `ambrovex work`: the first word that is no data folder switch chooses the order, and
 * the number returned is 0 for success, 1 for a join or start that failed and 2 for wrong usage.
 * `join`, `status` and `run` are all given the one folder from `workDirOf`, so they speak of the
 * same joined home. Answers go to standard output, while usage, start failures and the helper's
 * log go to standard error.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { dataPath } from '../../core/common/dataFolder.ts';
import { JoinedHome } from '../../core/connection/joinedHome.ts';
import { helperWords } from '../../core/helper/helperWords.ts';
import { placeOf } from '../../core/helper/homePlace.ts';
import { lockHolder } from '../../core/helper/runLock.ts';
import { startHelper } from '../../core/helper/startHelper.ts';
import { workFolder } from '../../core/helper/workFolder.ts';
import { settingFrom } from '../../shared/common/environment.ts';
import { PROTOCOL_VERSION } from '../../shared/contract/version.ts';
import { isDataFolderSwitch } from '../launch/dataFolder.ts';
import { dataFolderOf, type Program } from '../program.ts';
import { onStopSignal } from '../stopSignals.ts';

/** The person said yes in the command that brought the link here. */
const AGREED = '--agreed';
const USAGE = 'Use "ambrovex work join" with a link, "work run", "work status" or "work version".';

const say = (lines: readonly string[]) => {
  for (const line of lines) console.log(line);
};

/** The folder of the work that this user runs for another computer. A run from source can name its own. */
export function workDirOf(program: Program, env: NodeJS.ProcessEnv = process.env): string {
  // A packaged program ignores the setting. A value of blanks counts as none, and a relative one
  // is resolved against the current folder.
  const named = program.packaged ? undefined : settingFrom(env, 'HELPER_DATA_DIR')?.trim();
  return named ? resolve(named) : dataPath(dataFolderOf(program).dir, 'work');
}

/** Answers `ambrovex work`, with which a computer joins a home and runs its crewmates. */
export async function workCommand(program: Program, given: readonly string[]): Promise<number> {
  const [word, ...words] = given.filter((one) => !isDataFolderSwitch(one));
  const dir = workDirOf(program);
  switch (word) {
    case 'version':
      say([`Ambrovex ${program.version} · contract ${PROTOCOL_VERSION}`]);
      return 0;
    case 'status':
      say(statusLines(dir));
      return 0;
    case 'join':
      return joinWith(program, dir, words);
    case 'run':
      return run(program, dir);
    default:
      console.error(USAGE);
      return 2;
  }
}

function statusLines(dir: string): readonly string[] {
  const joined = new JoinedHome(dir);
  const home = joined.read();
  if (home) {
    // The run is another process, so its lock is what shows here that it is going.
    const isRunning = lockHolder(workFolder(dir).lock) !== undefined;
    return helperWords.status(placeOf(home.grant), home.name ?? null, isRunning);
  }
  // A home that was left is told of only while its worktrees folder still exists; after that the
  // answer is the same as for a computer that never joined.
  const left = joined.left();
  return left && existsSync(workFolder(dir).worktreesDir)
    ? helperWords.left(left.name, workFolder(dir).worktreesDir, left.reason)
    : helperWords.notJoined();
}

async function joinWith(program: Program, dir: string, words: readonly string[]): Promise<number> {
  // `--agreed` may stand before or after the link: `--agreed L` and `L --agreed` both leave `L`.
  // Two other words are wrong usage; none at all is passed on as an empty text.
  const texts = words.filter((word) => word !== AGREED);
  if (texts.length > 1) {
    console.error(USAGE);
    return 2;
  }
  // Loaded after the words were checked, so the other orders and a wrong usage do not wait for
  // these modules.
  const [{ joinHome }, { removeHomesWork }, { ownComputerName }] = await Promise.all([
    import('../../core/helper/joinHome.ts'),
    import('../../core/helper/leaveHome.ts'),
    import('../../core/connection/ownName.ts'),
  ]);
  const outcome = await joinHome({
    ...{ text: texts[0] ?? '', dir, now: Date.now, computer: ownComputerName(program.packaged) },
    io: { say, ask },
    agreed: words.includes(AGREED),
    cleanUp: removeHomesWork,
  });
  return outcome.ok ? 0 : 1;
}

async function ask(lines: readonly string[], prompt: string): Promise<string> {
  say(lines);
  const terminal = createInterface({ input: process.stdin, output: process.stdout });
  // Where nobody can type, nobody agreed.
  const closed = new Promise<string>((resolved) => terminal.once('close', () => resolved('')));
  try {
    // The first to settle wins. The `finally` closes the terminal either way, so that it stops
    // holding standard input; the late 'close' then changes nothing.
    return await Promise.race([terminal.question(prompt), closed]);
  } finally {
    terminal.close();
  }
}

async function run(program: Program, dir: string): Promise<number> {
  const start = startHelper({
    ...{ dir, say, appVersion: program.version, build: program.commit },
    log: (line) => console.error(`[work] ${line}`),
    host: async () => {
      const { workHost } = await import('./workHost.ts');
      return workHost(program, dir);
    },
  });
  if (!start.ok) {
    // Every reason except 'busy' is told as not being joined.
    for (const line of start.reason === 'busy' ? helperWords.busy() : helperWords.notJoined())
      console.error(line);
    return 1;
  }
  // A signal merely asks the run to stop. The command still waits for `ended`, so it returns after
  // the run has finished, not in the middle of stopping.
  onStopSignal(() => void start.run.stop());
  await start.run.ended;
  return 0;
}
