/*
 * Drives the captain's yes on cards and the overrides of holds through a whole test core, with no
 * mocks between the services. Each test builds its own home, so no task, card or inbox row carries
 * over. Steps inside a test do depend on order: a card is put up, the captain acts on it, and only
 * then can its words be cited, recorded or taken back. Results are checked twice, on the task's
 * delivery record and in the rendered rows that its crewmate would read.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { testCore } from '../../../test/standins/testCore.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import type { WrittenCard } from '../cards/cardStack.ts';
import { renderWake } from '../wakes/renderWake.ts';
import { STANDING_WORDS_FROM } from './citedWords.ts';

const merge: CardAction = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } };
/**
 * The first test relies on the second choice being marked as declining: picking it must leave no
 * allowance, even on a card that offers one.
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
  tasks.create({
    id: 'retry',
    title: 'Pay again',
    prompt: '',
    repoId: null,
    shape: { escalate_from: 'first' },
  });
  tasks.create({ id: 'part', title: 'A part', prompt: '', repoId: null, parentId: 'first' });
  // Taking back a yes tells the task itself and the active tasks of its line, so the retry has to
  // be claimed to hear of it. The part stays unclaimed.
  for (const id of ['first', 'retry']) tasks.starts.claimForDispatch(id);
  // Fields given in the second argument are spread last and replace the defaults. The card's id is
  // built from the short one, so "no" becomes "card-first-no".
  const ask = (id: string, card: Partial<WrittenCard> = {}) => {
    cards.put({
      ...{ id: `card-first-${id}`, taskId: 'first', author: 'crewmate', priority: 30, title: 'Charge $1?' },
      ...{ meta: 'crewmate 1', body: '<p>One dollar</p>', actions: [...choices], ...card },
    });
    cards.closeOut({ actor: 'crewmate', taskId: 'first' });
    return `card-first-${id}`;
  };
  const heard = (taskId: string) => inbox.allFor(taskId).map(renderWake);
  const delivery = (taskId = 'first') => tasks.get(taskId)?.delivery;
  return { core, tasks, cards, cardActions, crewmateCards, overrides, ask, heard, delivery };
}

test("the captain's yes on a card stands for the whole line of work until it is taken back", async (t) => {
  const { tasks, cardActions, crewmateCards, cards, overrides, ask, heard, delivery } = await home(t);
  const allows = { action: 'yes', covers: 'one charge of $1' };
  // Two clicks that must record nothing: a declining choice, and a yes whose third argument says
  // that it came from the frame.
  const refusing = ask('no', { allows });
  await cardActions.act(refusing, 'later');
  const scripted = ask('script', { allows });
  await cardActions.act(scripted, 'yes', 'frame');
  assert.equal(delivery()?.captainAllowances, undefined);

  const card = crewmateCards.emitCrewmateCard(
    'first',
    { id: 'charge', title: 'Charge $1?', body: '<p>One</p>', actions: choices, allows },
    'crewmate 1',
  );
  cards.closeOut({ actor: 'crewmate', taskId: 'first' });
  // What the crewmate writes behind the version that the captain sees is not what they say yes to.
  const more = { ...allows, covers: 'any charge' };
  // Same card id, wider cover, sent after the first was closed out. The click below must still
  // allow only one charge of $1.
  crewmateCards.emitCrewmateCard(
    'first',
    { id: 'charge', title: 'Charge $1?', body: '<p>One</p>', actions: choices, allows: more },
    'crewmate 1',
  );
  await cardActions.act(card, 'yes');
  // The yes was given on the first task, yet its retry finds it, with the task it came from named
  // in the result.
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

  // A yes is looked up on the very task it was given on, so the retry can read it but not take it
  // back. The blanks around the id in the last call are trimmed away.
  assert.equal(overrides.withdrawAllowance('retry', card).ok, false);
  assert.equal(overrides.withdrawAllowance('first', refusing).ok, false);
  assert.equal(overrides.withdrawAllowance('first', ` ${card} `).ok, true);
  assert.equal(delivery()?.captainAllowances, undefined);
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
  // Offsets 18 to 40 cut out the captain's words after the 18 characters of "The captain says: ".
  // The slice still ends in a blank, which the citation drops.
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
  // Once recorded, the override itself can be cited as a source and gives back the same words.
  assert.deepEqual(cite(STANDING_WORDS_FROM), typed);

  // A reply on the card can be cited until a choice is made; from then on the same card yields the
  // words of the click.
  const asked = ask('ask');
  await cardActions.replyToCard(asked, ' Is it safe? ');
  assert.deepEqual(cite(` ${asked} `), { ok: true, words: 'Is it safe?' });
  await cardActions.act(asked, 'yes');
  assert.deepEqual(cite(asked), { ok: true, words: 'Charge it, on the card "Charge $1?"' });

  // Gives the merge effect a handler that does nothing, so that the click can be carried out here.
  cardActions.carriesOut('merge', () => ({}));
  const merging = ask('merge', { title: 'Merge it?', actions: [merge] });
  await cardActions.act(merging, 'merge');
  const click = { ok: true, words: 'Merge, on the card "Merge it?"', mergeClick: true } as const;
  // The task called part may cite a card of the first task only when that task is passed as the
  // third argument; without it, the next check fails.
  assert.deepEqual([cite(merging), cite(merging, 'first', 'part')], [click, click]);
  assert.equal(cite(merging, undefined, 'part').ok, false);
  const standing = delivery()?.override;
  const rows = heard('first').length;
  // Each entry should fail for a reason of its own: a merge click, the same click for a version, a
  // task without a version, holds that may not be passed, and a direction that is not at revision
  // 2.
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
    // The lookahead guards against a doubled prefix, since some refusals arrive with it and others
    // have it added.
    assert.match(text, /^Override refused: nothing was recorded\. (?!Override)/);
  }
  // A refusal must leave both the standing override and the number of inbox rows untouched.
  assert.deepEqual([delivery()?.override, heard('first').length], [standing, rows]);
  overrides.withdrawOverride('first');
  assert.equal(delivery()?.override, undefined);
  assert.match(heard('first').at(-1) ?? '', /took back the word that passed the checks\./);
});

test('an override ends with the direction that it rests on', async (t) => {
  const { overrides, heard, delivery } = await home(t);
  let revision = 2;
  // The callback reads the variable afresh each time, so assigning to it later moves the direction
  // on.
  overrides.readsDirections({ revisionOf: () => revision });
  const override = { words: 'Ship on green', holds: ['waits'], until: 'task' } as const;
  const declare = (at: number) =>
    overrides.declareOverride('first', { ...override, direction: { id: 'ship', revision: at } });
  assert.match(declare(1).text, /d:ship is no longer at revision 1$/);
  assert.equal(declare(2).ok, true);
  // Told of a change while the revision is still 2, the override stays. At 3 it no longer matches
  // the recorded 2 and is ended.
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
