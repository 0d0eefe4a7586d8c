import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout } from 'node:timers/promises';
import { mergingHome } from './standins/mergingHome.ts';
import { offerMerge } from './standins/offerMerge.ts';

/** After which write the app is killed. To look for rarer faults, `AMBROVEX_TEST_KILLS` names how many, from the first on. */
const ALL = Number(process.env.AMBROVEX_TEST_KILLS ?? 0);
const KILLS = ALL > 0 ? Array.from({ length: ALL }, (_, index) => index + 1) : [3, 7, 8];
const APP = join(import.meta.dirname, 'standins', 'appThatMerges.ts');

test('an app that is killed between the click and the close merges once, and closes the task', async (t) => {
  const home = await mergingHome(t);
  const merges = (number: number) =>
    home.github.requests.filter(({ asked }) => new RegExp(`^PUT .*/${number}/merge`).test(asked)).length;
  for (const at of KILLS) {
    const id = `t${at}`;
    const { head, number } = await home.delivers(id, { [id]: 'work' });
    home.web.check(head, { name: 'test', conclusion: 'success' });
    const card = offerMerge(home.services, id, head);
    await home.home.stop();
    const args = [APP, home.userData, card, id, String(at)];
    const { signal } = await ranAside(args);
    await home.restart();
    const task = () => home.services.tasks.get(id);
    const approval = () => task()?.delivery?.mergeAuthorization;
    while (task()?.status !== 'done') {
      await setTimeout(50);
      const { settling, cardActions } = home.services;
      if (approval() === undefined && task()?.status !== 'done') {
        // The click itself was lost with the app, and its card is still up.
        await cardActions.act(card, 'merge');
      } else if (approval()?.waiting?.on === 'outcome') {
        // It may have left. The captain is asked again once the host has shown it as open for long.
        assert.ok(merges(number) <= 1);
        const { attempt } = approval() ?? {};
        settling.approvals.patchStanding(id, { attempt: attempt && { ...attempt, at: 0 } });
        await settling.kept.runMergeAuthorization(id);
        if (approval()?.status === 'invalidated') {
          // The merge order was lost on its way, and the card came back by itself.
          await cardActions.act(card, 'merge');
        }
      }
    }
    const merged = home.web.pulls.filter((pull) => pull.number === number && pull.state === 'closed').length;
    assert.deepEqual(
      [task()?.closedReason, merged, merges(number) <= 1],
      ['merged', 1, true],
      `killed at ${at}`,
    );
    t.diagnostic(`write ${at}: ${signal ?? 'ended by itself'}, ${merges(number)} merge requests`);
  }
});

/** Runs the program beside this one, which goes on to answer for the code host. */
async function ranAside(args: readonly string[]): Promise<{ readonly signal: string | null }> {
  const app = spawn(process.execPath, args, { stdio: ['ignore', 'ignore', 'inherit'] });
  return new Promise((resolve) => app.on('exit', (_, signal) => resolve({ signal })));
}
