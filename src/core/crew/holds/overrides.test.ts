/*
 * Checks which words and clicks of the captain count as permission, how far that permission
 * reaches and what ends it. Every test builds a core with a task, its retry and a part of it, puts
 * cards up as the crewmate would, and acts on them as the captain. Results are read back from the
 * task's delivery record and from the rendered words in each inbox. A card that is written during
 * a turn reaches the captain when the turn is closed out, so the order of writing, closing out and
 * acting decides what a yes applies to. The later tests tie that yes to requests in a validation
 * plan, which has revisions of its own.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testCore, testFolder } from '../../../../test/standins/testCore.ts';
import type { CardAction } from '../../../shared/cards/actions.ts';
import type { WrittenCard } from '../../cards/cardStack.ts';
import { appPathsFor } from '../../common/paths.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import { recordValidation } from '../../tasks/validation/recordValidation.ts';
import { renderWake } from '../../wakes/renderWake.ts';
import { CrewProofs } from '../reports/proofs.ts';
import { STANDING_WORDS_FROM } from './citedWords.ts';

const merge: CardAction = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } };
/**
 * "yes" can carry a permission, while "later" is marked as declining, so choosing it must grant
 * nothing.
 */
const choices = [
  { id: 'yes', label: 'Charge it', default: true },
  { id: 'later', label: 'Not now', declines: true },
] as const satisfies CardAction[];

/** A home with a task whose crewmate is at work, its retry and a part of it. */
async function home(t: TestContext) {
  const core = await testCore(t);
  const { tasks, cards, cardActions, inbox, supervisor, crewmateCards } = core.services;
  const { overrides } = supervisor.members;
  tasks.create({ id: 'first', title: 'Pay', prompt: '', repoId: null });
  // `escalate_from` makes this task a further try at "first", so both belong to one line of work.
  // The part below hangs on `parentId` instead, and permissions given to "first" do not reach it.
  tasks.create({
    id: 'retry',
    title: 'Pay again',
    prompt: '',
    repoId: null,
    shape: { escalate_from: 'first' },
  });
  tasks.create({ id: 'part', title: 'A part', prompt: '', repoId: null, parentId: 'first' });
  for (const id of ['first', 'retry']) tasks.starts.claimForDispatch(id);
  // Puts the card straight into the stack, past the checks of `emitCrewmateCard`, and closes out
  // the turn so that the captain can act on it. The id has the form that an emitted card of this
  // task gets as well.
  const ask = (id: string, card: Partial<WrittenCard> = {}) => {
    cards.put({
      ...{ id: `card-first-${id}`, taskId: 'first', author: 'crewmate', priority: 30, title: 'Charge $1?' },
      ...{ meta: 'crewmate 1', body: '<p>One dollar</p>', actions: [...choices], ...card },
    });
    cards.closeOut({ actor: 'crewmate', taskId: 'first' });
    return `card-first-${id}`;
  };
  const heard = (taskId: string) => inbox.allFor(taskId).map(renderWake);
  // Reads the task anew at each call, since a record fetched before a write would not show it.
  const delivery = (taskId = 'first') => tasks.get(taskId)?.delivery;
  return { core, tasks, cards, cardActions, crewmateCards, overrides, ask, heard, delivery };
}

test("the captain's yes on a card stands for the whole line of work until it is taken back", async (t) => {
  const { tasks, cardActions, crewmateCards, cards, overrides, ask, heard, delivery } = await home(t);
  const allows = { action: 'yes', covers: 'one charge of $1' };
  const refusing = ask('no', { allows });
  await cardActions.act(refusing, 'later');
  const scripted = ask('script', { allows });
  // The same action as a real yes, but coming from the card's frame, where a script could have
  // pressed it. It must not count as the captain's word.
  await cardActions.act(scripted, 'yes', 'frame');
  // Covers both cards above: the declined one and the one answered from its frame.
  assert.equal(delivery()?.captainAllowances, undefined);

  const card = crewmateCards.emitCrewmateCard(
    'first',
    { id: 'charge', title: 'Charge $1?', body: '<p>One</p>', actions: choices, allows },
    'crewmate 1',
  );
  cards.closeOut({ actor: 'crewmate', taskId: 'first' });
  // What the crewmate writes behind the version that the captain sees is not what they say yes to.
  const more = { ...allows, covers: 'any charge' };
  // This version is not closed out yet, so the captain still sees the narrower offer. The yes
  // further down has to cover "one charge of $1", not "any charge".
  crewmateCards.emitCrewmateCard(
    'first',
    { id: 'charge', title: 'Charge $1?', body: '<p>One</p>', actions: choices, allows: more },
    'crewmate 1',
  );
  // Names an offer other than the one that the card now makes, as a window would that was opened
  // earlier.
  const before = { offerId: 'offer-before' };
  const late = cardActions.act(card, 'yes', 'chrome', undefined, before);
  await assert.rejects(late, /has changed since you looked/);
  // A yes that comes too late leaves the card open, so that the captain can look again and answer.
  assert.deepEqual([cards.has(card), delivery()?.captainAllowances], [true, undefined]);
  await cardActions.act(card, 'yes');
  // Asked for the retry, although the yes was given on a card of "first"; `from` tells which task
  // it came from.
  const [yes] = tasks.allowances.alreadyAllowed({ id: 'retry' });
  assert.deepEqual(
    [yes?.words, yes?.covers, yes?.card, yes?.from],
    [
      'Charge it, on the card "Charge $1?"',
      'one charge of $1',
      card,
      { id: 'first', key: 'SCR-1', title: 'Pay' },
    ],
  );
  assert.deepEqual(tasks.allowances.alreadyAllowed({ id: 'part' }), []);

  // The retry may use the yes but does not own it, so it can't be taken back there. The card in
  // the next line was declined and has no yes to take back.
  assert.equal(overrides.withdrawAllowance('retry', card).ok, false);
  assert.equal(overrides.withdrawAllowance('first', refusing).ok, false);
  assert.equal(overrides.withdrawAllowance('first', ` ${card} `).ok, true);
  assert.equal(delivery()?.captainAllowances, undefined);
  // Whoever could rely on the yes has to hear that it is gone, so the retry is told too, and the
  // part, which never had it, is not.
  for (const id of ['first', 'retry']) {
    assert.match(heard(id).at(-1) ?? '', /took back a yes: Charge it, .*covered one charge of \$1/);
  }
  assert.deepEqual(heard('part'), []);
});

test('an override rests on words that the captain said, and never on a click to merge', async (t) => {
  const { tasks, cardActions, overrides, ask, heard, delivery } = await home(t);
  const checks = { holds: ['checks'], until: 'task' } as const;
  const cite = (from: string, partOf?: string, taskId = 'first') =>
    overrides.citedCaptainWords(taskId, from, partOf);
  assert.match(JSON.stringify(cite('crewmate-tab')), /no words the captain typed in SCR-1's Crewmate tab\./);
  assert.match(JSON.stringify(cite(STANDING_WORDS_FROM)), /No override stands on SCR-1 at this version/);
  // `words` marks the captain's own part of the text. "The captain says: " is 18 characters long,
  // and the 22 up to 40 are "Never mind the checks" with its last space, which the citation then
  // trims.
  tasks.turns.recordSteer('first', {
    actor: 'captain',
    ref: null,
    text: 'The captain says: Never mind the checks ',
    data: { via: 'crewmate-tab', words: { from: 18, to: 40 } },
  });
  const typed = cite('crewmate-tab');
  assert.deepEqual(typed, { ok: true, words: 'Never mind the checks' });
  assert.equal(overrides.declareOverride('first', { ...checks, words: 'Never mind the checks' }).ok, true);
  assert.match(
    heard('first').at(-1) ?? '',
    /pass the checks for the rest of this task: "Never mind the checks"/,
  );
  // Now that an override stands, its words can be cited again without the captain repeating them.
  assert.deepEqual(cite(STANDING_WORDS_FROM), typed);

  const asked = ask('ask');
  await cardActions.replyToCard(asked, ' Is it safe? ');
  assert.deepEqual(cite(` ${asked} `), { ok: true, words: 'Is it safe?' });
  await cardActions.act(asked, 'yes');
  // The choice came after the typed reply, so it is what the same card is cited for from here on.
  assert.deepEqual(cite(asked), { ok: true, words: 'Charge it, on the card "Charge $1?"' });

  // Registers an effect that does nothing, so that the click goes through without a merge.
  cardActions.carriesOut('merge', () => ({}));
  const merging = ask('merge', { title: 'Merge it?', actions: [merge] });
  await cardActions.act(merging, 'merge');
  // A merge click can be cited, but carries `mergeClick`. The mark travels into the declarations
  // below, where it gets them refused.
  const click = {
    ok: true,
    words: 'Merge into the project, on the card "Merge it?"',
    mergeClick: true,
  } as const;
  // "first" may cite its own card for itself or on behalf of its part. The part can't cite that
  // card in its own name, as the next line shows.
  assert.deepEqual([cite(merging), cite(merging, 'first', 'part')], [click, click]);
  assert.equal(cite(merging, undefined, 'part').ok, false);
  const standing = delivery()?.override;
  const rows = heard('first').length;
  // The first two differ in how long they would last, which shows that a merge click carries
  // neither. The others have plain words and fail over what they ask for.
  const refused = [
    { ...checks, ...click },
    { ...checks, ...click, until: 'version' },
    { ...checks, words: 'Go', until: 'version' },
    { ...checks, words: 'Go', holds: ['review', 'kept-write'] },
    { ...checks, words: 'Go', direction: { id: 'ship', revision: 2 } },
  ] as const;
  for (const declared of refused) {
    const { ok, text } = overrides.declareOverride('first', declared);
    assert.equal(ok, false);
    // The lookahead makes sure that the reason does not open with "Override" again after the
    // prefix.
    assert.match(text, /^Override refused: nothing was recorded\. (?!Override)/);
  }
  // A refusal has to leave the earlier override as it stands and send the crewmate nothing.
  assert.deepEqual([delivery()?.override, heard('first').length], [standing, rows]);
  overrides.withdrawOverride('first');
  assert.equal(delivery()?.override, undefined);
  assert.match(heard('first').at(-1) ?? '', /took back the word that passed the checks\./);
});

test('an override ends with the direction that it rests on', async (t) => {
  const { overrides, heard, delivery } = await home(t);
  let revision = 2;
  // The reader looks at the variable at each call, so changing `revision` below is all that a new
  // revision takes.
  overrides.readsDirections({ revisionOf: () => revision });
  const override = { words: 'Ship on green', holds: ['waits'], until: 'task' } as const;
  const declare = (at: number) =>
    overrides.declareOverride('first', { ...override, direction: { id: 'ship', revision: at } });
  assert.match(declare(1).text, /d:ship is no longer at revision 1$/);
  assert.equal(declare(2).ok, true);
  // Told of a change while the revision is still 2, the one that the override names, so the
  // override stays. At revision 3 the same call ends it.
  overrides.directionChanged('ship');
  assert.equal(delivery()?.override?.words, 'Ship on green');
  revision = 3;
  overrides.directionChanged('ship');
  assert.equal(delivery()?.override, undefined);
  assert.match(
    heard('first').at(-1) ?? '',
    /direction d:ship changed.* passed the waits\. They hold again\./,
  );
});

test("the captain's choice on a card approves the check that it asks about, at whatever version", async (t) => {
  const { tasks, cards, cardActions, crewmateCards, overrides, heard, delivery, core } = await home(t);
  const check = { id: 'charge', words: 'Charge the test card', cost: '$1' };
  // Built anew for each record, because the head and the allowances change between the steps of
  // this test.
  const context = () => ({
    head: delivery()?.headSha ?? '',
    now: 1,
    allowances: tasks.allowances.alreadyAllowed({ id: 'first' }),
  });
  const record = (input: Parameters<typeof recordValidation>[1]) =>
    tasks.delivery.recordCheckFacts('first', {
      liveValidation: recordValidation(delivery()?.liveValidation, input, context()),
    });
  // Each plan names the revision it follows and becomes the next one: `plan(0)` makes revision 1,
  // which the runs name, `plan(1)` makes 2 and `plan(2)` makes 3.
  const plan = (previousRevision: number, words = check.words) =>
    record({
      ...{ kind: 'plan', previousRevision, reason: 'Payments' },
      scenarios: [{ id: 'pay', drives: 'A payment' }],
      checks: [{ ...check, words }],
    });
  const run = (id: string, scenarioRevision: number) =>
    record({
      ...{
        kind: 'run',
        id,
        head: context().head,
        scenarioRevision,
        completion: 'complete',
        verdict: 'passed',
      },
      ...{ observations: [{ scenario: 'pay', result: 'passed' }], evidence: [] },
    });
  const asks = (request: string) => {
    const validationDecision = { request, action: 'yes' };
    const card = {
      id: request,
      title: 'Charge $1?',
      body: '<p>One</p>',
      actions: choices,
      validationDecision,
    };
    const id = crewmateCards.emitCrewmateCard('first', card, 'crewmate 1');
    cards.closeOut({ actor: 'crewmate', taskId: 'first' });
    return id;
  };
  tasks.delivery.recordCheckFacts('first', { headSha: 'v1' });
  plan(0);
  // A card can't ask for a decision on a request that was not recorded first.
  assert.throws(() => asks('ask-1'), /^Error: Card refused: .*no request ask-1 waits/);
  record({ kind: 'request', request: { kind: 'effect', id: 'ask-1', check } });
  const card = asks('ask-1');
  // The head moves between the question and the answer. The yes is about the check, whose words
  // and cost are the same, so it still holds at v2.
  tasks.delivery.recordCheckFacts('first', { headSha: 'v2' });
  await cardActions.act(card, 'yes');
  const [yes] = delivery()?.captainAllowances ?? [];
  // What the yes covers is put together from the check's words and its cost, not from the card's
  // title.
  assert.deepEqual([yes?.card, yes?.covers, cards.has(card)], [card, 'Charge the test card, $1', false]);
  run('r1', 1);
  assert.deepEqual(delivery()?.liveValidation?.runs.at(-1)?.checkApprovals, ['ask-1']);
  overrides.withdrawAllowance('first', card);
  // The same run passed a moment ago. With the yes taken back, the allowances that `context` reads
  // no longer hold it, so the check is unapproved again.
  assert.throws(() => run('r2', 1), /needs your approval/);

  plan(1, 'Charge a real card');
  record({
    kind: 'request',
    request: { kind: 'effect', id: 'ask-2', check: { ...check, words: 'Charge a real card' } },
  });
  const moved = asks('ask-2');
  // Changes the words of the check after the card went up, so a yes would now approve something
  // other than what was asked.
  plan(2, 'Charge any card');
  await assert.rejects(cardActions.act(moved, 'yes'), /The plan has changed since this card asked/);
  assert.deepEqual([cards.has(moved), delivery()?.captainAllowances], [true, undefined]);
  // The word to the steerwright is written after the choice is rejected, so the test lets the
  // event loop turn once before it reads the inbox.
  await new Promise(setImmediate);
  const told = core.services.inbox.allFor(STEERWRIGHT_RECIPIENT).map(renderWake);
  assert.match(told.join('\n'), /the captain chose "Charge it" on card .* nothing was approved/);
  // The crewmate hears of the first choice, which took effect, and not of the one that approved
  // nothing.
  assert.equal(heard('first').filter((words) => /^The user chose|chose "Charge it"/i.test(words)).length, 1);
});

test('a choice approves what the card asked as the captain saw it, also where it was revised around the question', async (t) => {
  const { core, tasks, cards, cardActions, crewmateCards, delivery } = await home(t);
  const { inbox, taskCopies } = core.services;
  const proofs = new CrewProofs({
    tasks,
    cards,
    inbox,
    taskCopies,
    paths: appPathsFor(testFolder(t)),
    now: () => 1,
  });
  // `take` answers a function that has to be called too. The task is read anew each time, since
  // each declaration builds on what the last one recorded.
  const declare = async (input: object) => {
    const task = tasks.get('first');
    assert.ok(task);
    (await proofs.take(task, input))();
  };
  // The id is the same at each call, so this writes a new version of one card, which the captain
  // sees once the turn ends.
  const shows = (body: string, more = {}) => {
    const card = { id: 'ask', title: 'May I?', body, actions: choices, ...more };
    return crewmateCards.emitCrewmateCard('first', card, 'crewmate 1');
  };
  const turnEnds = () => cards.closeOut({ actor: 'crewmate', taskId: 'first' });
  const states = () =>
    delivery()?.liveValidation?.permissions.map(({ request, state }) => `${request.id} ${state}`);
  const decide = (request: string, card = 'ask') =>
    declare({ kind: 'decision', request, card, action: 'yes' });
  const scenarios = ['pay', 'mail'].map((id) => ({ id, drives: id }));
  const checks = ['one', 'two'].map((id) => ({ id, words: `Charge ${id}` }));
  tasks.delivery.recordCheckFacts('first', { headSha: 'v1' });
  await declare({ kind: 'plan', previousRevision: 0, reason: 'Payments', scenarios, checks });
  for (const check of checks) {
    await declare({ kind: 'request', request: { kind: 'effect', id: check.id, check } });
  }
  await assert.rejects(decide('one'), /no open card ask with an action yes/);

  // What is still being written behind the card that they see is not what they say yes to.
  shows('<p>Is blue fine?</p>');
  turnEnds();
  shows('<p>Charge one?</p>', { validationDecision: { request: 'one', action: 'yes' } });
  // Both requests, "one" through the card itself and "two" through this declaration, are tied to
  // the version still being written. The captain's yes falls on the question about blue, so both
  // stay requested.
  await decide('two');
  await cardActions.act('card-first-ask', 'yes');
  assert.deepEqual(states(), ['one requested', 'two requested']);

  shows('<p>Is green fine?</p>');
  turnEnds();
  shows('<p>Charge one?</p>');
  await decide('one');
  // The difference from the round before: the turn ends after the decision is declared, so the
  // captain now sees the version that asks it.
  turnEnds();
  await cardActions.act('card-first-ask', 'yes');
  assert.deepEqual(states(), ['one approved', 'two requested']);

  const gaps = scenarios.map(({ id }) => ({
    ...{ kind: 'gap', id: `no-${id}`, head: 'v1', scenario: id, missingCapability: 'An account' },
    ...{ reason: 'None', alternatives: [], remedies: [] },
  }));
  const observations = gaps.map(({ scenario, missingCapability }) => ({ scenario, missingCapability }));
  const run = {
    kind: 'run',
    id: 'r',
    head: 'v1',
    scenarioRevision: 1,
    completion: 'partial',
    verdict: 'gaps',
  };
  await declare({ ...run, observations });
  const rows = gaps.map(({ id }) => `<label><input type="checkbox" name="gaps" value="${id}">${id}</label>`);
  shows(rows.join(''));
  turnEnds();
  // Both gaps hang on the same action of the same card, so the yes alone can't tell which of them
  // the captain means; the ticked boxes do.
  for (const request of gaps) {
    await declare({ kind: 'request', request });
    await decide(request.id);
  }
  // The text around the boxes changes but the boxes do not, so the decisions declared on the
  // earlier version still hold for this one.
  shows(`<p>Which may stay open?</p>${rows.join('')}`);
  turnEnds();
  // A yes with no box ticked names no gap, and is refused rather than taken for both.
  await assert.rejects(cardActions.act('card-first-ask', 'yes'), /[Tt]ick/);
  await cardActions.act('card-first-ask', 'yes', 'chrome', {
    answers: [{ name: 'gaps', values: ['no-mail'], changed: true }],
  });
  // The first two entries are the effects from above. Of the gaps, the ticked one is approved and
  // the other stays requested.
  assert.deepEqual(states()?.slice(2), ['no-pay requested', 'no-mail approved']);
});
