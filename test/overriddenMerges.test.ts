/*
 * Follows three tasks whose merge is held back and which the captain's recorded words then let
 * through. The first waits on a failed check after a click, the second is held because autonomy is
 * off, and the third shows that a yes taken from words ends when they are withdrawn. All three
 * share one home, so the repository setting changed for the second also holds for the third, and
 * the merge requests are counted over the first two.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { taskTools } from '../src/core/steerwright/tools/tasks.ts';
import { mergingHome } from './standins/mergingHome.ts';

const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;

test("the captain's recorded words let a merge go on, and merge only what its card shows", async (t) => {
  const home = await mergingHome(t);
  const { web, services, github, repo } = home;
  /** The crewmate shows its merge card at the end of its turn. */
  const offers = (taskId: string, headSha: string) => {
    const { cards, crewmateCards } = services;
    const card = { title: 'Merge it', body: '<p>Done.</p>', actions: [merge] };
    const cardId = crewmateCards.emitCrewmateCard(taskId, card, 'crewmate 1', { card, headSha });
    cards.closeOut({ actor: 'crewmate', taskId });
    return cardId;
  };
  const update = async (edits: object) => {
    const tool = taskTools(services).find(({ name }) => name === 'update_task') ?? assert.fail();
    // These are the words that the override quotes as the captain's; the first override's answer
    // is checked for them.
    const turn = { heardByNow: ['Merge it all the same.'] };
    const call = { turn, tie: () => {}, took: () => {} } as unknown as Parameters<typeof tool.run>[1];
    return (await tool.run(edits, call)).text;
  };
  const override = (task: string, holds: readonly string[]) =>
    update({ task, override: { holds, until: 'version' } });
  const ended = (id: string) => services.tasks.get(id)?.closedReason;
  const { head } = await home.delivers('t1', { 'a.txt': 'hello' });
  web.check(head, { name: 'test', conclusion: 'failure' });
  await services.cardActions.act(offers('t1', head), 'merge');
  const waits = () => services.tasks.get('t1')?.delivery?.mergeAuthorization?.waiting?.on;
  // The merge has to be seen waiting first, so that it is the override that lets it go and not the
  // click alone.
  await home.home.until(() => waits() === 'checks');
  assert.match(
    await override('t1', ['checks']),
    /^Recorded the captain's override: "Merge it all the same\."/,
  );
  await home.home.until(() => ended('t1') === 'merged');
  const told = home.home.events.flatMap((event) => (event.type === 'steerwright_note' ? event.text : []));
  assert.ok(!told.some((line) => line.includes('Soft hold')), told.join('\n'));

  await services.repoRegistry.configure(repo.id, { autonomy: false });
  const asking = await home.delivers('t2', { 'b.txt': 'hello' });
  web.check(asking.head, { name: 'test', conclusion: 'success' });
  const card = offers('t2', asking.head);
  const settle = (id = 't2') => services.settling.settles.settleTask(id, 'merge-pr');
  assert.match((await settle()).text, /autonomy is off for this task\. Soft hold asks-first/);
  // A refused settle leaves the card where it was; only the merge takes it away.
  assert.equal(services.cards.has(card), true);
  await override('t2', ['asks-first']);
  assert.match((await settle()).text, /^Merged #2 on GitHub\./);
  const { issuer, fromWords, status } =
    services.tasks.get('t2')?.delivery?.mergeAuthorization ?? assert.fail();
  // Nobody clicked the card of t2, so its authorization comes from the captain's words, and the
  // merge has used it up.
  assert.deepEqual([ended('t2'), issuer, fromWords, status], ['merged', 'captain', true, 'consumed']);
  assert.equal(services.cards.has(card), false);
  // One request each for t1 and t2: the settle that was refused sent none.
  assert.equal(github.requests.filter(({ asked }) => /^PUT .*\/merge/.test(asked)).length, 2);

  // A yes that was taken from words ends with them.
  const late = await home.delivers('t3', { 'c.txt': 'hello' });
  // With no conclusion the check is still open, so the authorization stays standing and there is
  // something left to withdraw.
  web.check(late.head, { name: 'test' });
  offers('t3', late.head);
  await override('t3', ['asks-first']);
  await settle('t3');
  const yes = () => services.tasks.get('t3')?.delivery?.mergeAuthorization;
  assert.deepEqual([yes()?.status, yes()?.fromWords], ['standing', true]);
  await update({ task: 't3', withdraw_override: true });
  assert.equal(yes()?.status, 'revoked');
});
