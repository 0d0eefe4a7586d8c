/*
 * Prepares a crewmate whose task outlives several runs of the app. The model server lives in the
 * test's own process, so a turn it holds back is still open for whichever version asks next. The
 * steps go in order: workingCrew makes the task, begin leaves it in the middle of a turn, and
 * wentOn lets the model answer and looks at the result.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { serveModels } from '../standins/crewHome.ts';
import { ModelServer } from '../standins/modelServer.ts';
import type { RunningApp } from './runningApp.ts';
import { asPerson, ended, HOME, PERSON } from './throwawayMachine.ts';

const PROGRAM = '/usr/lib/ambrovex';
const PROJECT = join(HOME, 'project');
const TASK = 't1';

async function until(holds: () => unknown): Promise<void> {
  while (!holds()) await sleep(50);
}

/** A crewmate whose model answers on this computer, in the data folder of an app that isn't open. */
export async function workingCrew(folder: string) {
  const server = await ModelServer.start();
  serveModels(folder, server);
  // The files so far were written by root, and the app runs as the person, who has to be able to
  // change them.
  execFileSync('chown', ['-R', PERSON, HOME]);
  const commit =
    'git config user.name A && git config user.email a@b.c && git commit --allow-empty -qm Begin';
  await ended(asPerson(['sh', '-c', `git init -q ${PROJECT} && cd ${PROJECT} && ${commit}`]));
  const home = join(PROGRAM, 'test/standins/crewHome.ts');
  const first = asPerson([join(PROGRAM, 'program'), home, folder, PROJECT, 'Look around.']);
  // The first request shows that the task exists and its turn has begun. The program is then ended
  // so that the installed app can take the folder.
  await until(() => server.requests.length > 0);
  first.kill();
  await ended(first);

  const thought = Promise.withResolvers<void>();
  const words = () => server.requests.at(-1)?.turns ?? [];
  const file = (name: string) => globSync(`${folder}/worktrees/**/${name}`)[0];
  return {
    close: () => server.close(),
    /** Has the crewmate make a call and think about what it said, with more words waiting for it. */
    begin: async (app: RunningApp) => {
      let isThinking = false;
      server.otherwise = async ({ turns }) => {
        // The call is made only while no "runs" file exists. After it has run, the model's next
        // answer waits on the promise, which keeps the turn open.
        if (turns.at(-1)?.text.includes('Begin.') && !file('runs')) {
          return { calls: [{ name: 'bash', args: { command: 'echo ran >> runs' } }] };
        }
        isThinking = true;
        await thought.promise;
        return 'Aye.';
      };
      await app.ask('amx:task:steer', [TASK, 'Begin.']);
      await until(() => isThinking);
      // These arrive while the answer is held back, so they have to wait for the turn to end, over
      // the update as well.
      for (const more of ['Second word.', 'Third word.']) await app.ask('amx:task:steer', [TASK, more]);
    },
    /** The next version took up what the earlier one had begun. */
    wentOn: async () => {
      // The new version's request waits on the same promise, so it has to be resolved before
      // anything more can come.
      thought.resolve();
      await until(() => /Second word\.[\s\S]*Third word\./.test(words().at(-1)?.text ?? ''));
      // The command appends, so a call repeated after the update would leave "ran" twice.
      assert.equal(readFileSync(file('runs') ?? '', 'utf8'), 'ran\n', 'the call ran once');
    },
  };
}
