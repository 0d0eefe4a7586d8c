/*
 * Runs the emit_card tools of crewmates and of the steerwright against callbacks that only record
 * what reaches them. A helper binds the crewmate's tool to a delegate, and what a test adds to
 * that delegate decides what the tool can do, such as taking a saved story or a body from a file.
 * The last test makes the steerwright's tool, which also passes on lines written under cards. The
 * tests compare what was recorded with what the author is told, since a refused card must leave no
 * trace among the cards.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { longDescriptions } from '../../../test/suites/longDescriptions.ts';
import { EMIT_CARD_TOOL } from './cardEmit.ts';
import { type CardLine, createEmitCardTool } from './cardEmitSteerwright.ts';
import { CardRefusedError } from './cardRefusedError.ts';
import type { CrewmateToolDelegate, EmittedCardInput } from './crewmateToolDelegate.ts';

/**
 * Never aborted; the test of a cancelled call brings a signal of its own.
 */
const { signal } = new AbortController();
const go = { id: 'go', label: 'Go', default: true };
/**
 * Takes over the default from go, so a card with this action alone is a complete decision.
 */
const merge = { ...go, effect: { kind: 'merge', after: 'close' } };

/**
 * Binds the tool to a delegate that records cards and refusals. What a test passes in is spread
 * last, so it can replace these callbacks as well as add to them; a replaced onCard leaves the
 * list of cards empty.
 */
function crewmate(more: CrewmateToolDelegate = {}) {
  const cards: EmittedCardInput[] = [];
  const refused: unknown[] = [];
  const tool = EMIT_CARD_TOOL.bind({
    onCard: async (card) => {
      cards.push(card);
      return 'card-t1-1';
    },
    onCardRefused: (refusal) => refused.push(refusal),
    ...more,
  });
  // Gives each call a title, which a test can override. Binding may yield no tool, and that fails
  // the test here.
  const emit = async (args: object) =>
    (await (tool ?? assert.fail()).run({ title: 'Stale preview', ...args }, signal)).text;
  return { tool, cards, refused, emit };
}

test('a yes that lasts is said by an action that says yes, and by no merge', async () => {
  const { cards, emit } = crewmate({ keepsValidation: true });
  const no = { id: 'no', label: 'Not now', declines: true };
  const covers = 'one charge of $1';
  // Three ways to name a wrong action: one that declines, one that isn't on the card, and one that
  // merges.
  for (const action of ['no', 'gone', 'merge']) {
    const actions = [go, no, { ...merge, id: 'merge' }];
    const asks = { actions, body: '', allows: { action, covers } };
    await assert.rejects(emit(asks), new RegExp(`allows names "${action}"`));
  }
  const asks = { allows: { action: 'go', covers }, validationDecision: { request: 'r1', action: 'go' } };
  await emit({ body: '', actions: [go, no], ...asks });
  // Takes the first card apart and gathers the rest, so the comparison also proves that the three
  // refused calls showed nothing.
  const [{ allows, validationDecision } = assert.fail(), ...others] = cards;
  assert.deepEqual([{ allows, validationDecision }, others], [asks, []]);
});

test('a card hands over the browser, shows it or opens a page, and tells its author what stands in the way', async () => {
  const failed: unknown[] = [];
  const { cards, emit } = crewmate({
    browser: {
      hasPage: async (path) => path === 'docs/plan.html',
      signInFailed: (site) => {
        // Notes how many cards were up at that moment. The 0 expected below shows that the failed
        // sign-in is marked before the card reaches the app.
        failed.push([site, cards.length]);
        return 'Your browser uses no saved sign-in for a.example, so saved_failed marked nothing.';
      },
      missingStart: () => 'No start is kept.',
    },
  });
  // All four fields are given, but saved_failed only marks the kept sign-in: the handoff that the
  // card carries, compared at the end, has no trace of it.
  const handoff = { site: 'a.example', after: 'order', browser_sign_in: true, saved_failed: true };
  const said = await emit({ body: '', actions: [go], browser_handoff: handoff });
  assert.match(said, /^Card shown: .*\nYour browser uses no saved sign-in/);
  assert.deepEqual(failed, [['a.example', 0]], 'before the browser is paused');
  assert.match(await emit({ body: '', browser_button: 'See the page' }), /\nNo start is kept\.$/);
  await emit({ body: '', browser_page: 'docs/plan.html' });
  // A refused page and a call that asks for two things add no card, so three remain to compare.
  await assert.rejects(emit({ body: '', browser_page: '../plan.html' }), /no HTML file in your project/);
  await assert.rejects(
    emit({ body: '', browser_button: 'x', browser_page: 'docs/plan.html' }),
    /give one of/,
  );
  assert.deepEqual(
    cards.map(({ browser }) => browser),
    [
      { handoff: { site: 'a.example', after: 'order', signIn: true } },
      { button: 'See the page' },
      { page: 'docs/plan.html' },
    ],
  );
});

test('a card reaches the app as its author meant it, and its author learns its id', async () => {
  const { cards, emit } = crewmate();
  const until = { kind: 'date', at: '2030-01-31T09:00:00Z' };
  // Of this action the app gets neither the false default nor the date as text: default is left
  // out, and at becomes milliseconds since the epoch.
  const later = { id: 'later', label: 'Later', default: false, until };
  assert.equal(await emit({ body: '<p>x</p>' }), 'Card shown: Stale preview (card-t1-1)');
  await emit({
    body: '',
    id: ' feed-scroll ',
    width: 'full',
    holds_place: true,
    answering: true,
    actions: [go, later],
  });
  // Flags given as false must arrive like flags left out, which is why the third card equals the
  // bare note. The id of the second card loses the spaces around it.
  await emit({ body: '', holds_place: false, answering: false });
  const note = { title: 'Stale preview', body: '', actions: [] };
  assert.deepEqual(cards, [
    { ...note, body: '<p>x</p>' },
    {
      ...note,
      id: 'feed-scroll',
      width: 'full',
      holdsPlace: true,
      answering: true,
      actions: [go, { id: 'later', label: 'Later', until: { kind: 'date', at: Date.parse(until.at) } }],
    },
    note,
  ]);
});

test('a card that may not go up reaches nobody, and a refused merge is kept', async () => {
  const { cards, refused, emit } = crewmate();
  await assert.rejects(emit({ body: '', id: 'Not Kebab' }), /kebab-case/);
  await assert.rejects(
    emit({ body: '', actions: [{ ...go, default: false }] }),
    /^Error: Card refused: a decision marks/,
  );
  await assert.rejects(
    emit({ body: '', actions: [{ ...go, effect: { kind: 'open', target: 'settings', folder: true } }] }),
    /folder true goes with target projects/,
  );
  await assert.rejects(
    emit({}),
    /^Error: Card refused: give exactly one of body or body_file\. A saved-story/,
  );
  // None of the calls so far asked for a merge, so their refusals aren't recorded. The next one
  // does, and is recorded although it never reached onCard.
  assert.deepEqual([cards, refused], [[], []]);
  await assert.rejects(emit({ actions: [merge] }), /give exactly one/);
  const red = new CardRefusedError('The checks read red.', { reason: 'checks', why: 'unit failed' });
  const atHost = crewmate({
    // Here the tool finds nothing wrong and the host itself refuses. The author must get that same
    // error, and the record takes its reason and why from it, beside the card's title.
    onCard: () => Promise.reject(red),
    contributionNotes: true,
    onPrepareChange: async () => '',
  });
  await assert.rejects(atHost.emit({ presentation: 3, since_seen: ' More. ', actions: [merge] }), red);
  assert.deepEqual(refused.length, 1);
  assert.deepEqual(atHost.refused, [{ title: 'Stale preview', reason: 'checks', why: 'unit failed' }]);
});

// The card asks for a merge, so an ordinary refusal would be recorded. A call that was cancelled
// must end in an AbortError instead and leave both lists empty.
test('a call that is cancelled while its card is readied shows nothing, and is no refusal', async () => {
  const { tool, cards, refused } = crewmate({ contributionNotes: true, onPrepareChange: async () => '' });
  const args = { title: 'Merge it', presentation: 1, actions: [merge] };
  await assert.rejects((tool ?? assert.fail()).run(args, AbortSignal.abort()), { name: 'AbortError' });
  assert.deepEqual([cards, refused], [[], []]);
});

test('the story of a change takes the place of a body, for those who can save one', async () => {
  const { tool, cards, emit } = crewmate({ contributionNotes: true, onPrepareChange: async () => '' });
  const risk = { blast: { level: 'low', why: 'One file.' } };
  // The saved story stands in for the body, which reaches the app as an empty text. The line on
  // what changed is trimmed, and the risk arrives wrapped as declared.
  await emit({ presentation: 3, since_seen: '  It grew.  ', risk, actions: [merge] });
  await emit({ presentation: 4 });
  assert.deepEqual(
    cards.map(({ body, presentationRevision, sinceSeen, riskDeclaration }) => [
      body,
      presentationRevision,
      sinceSeen,
      riskDeclaration,
    ]),
    [
      ['', 3, 'It grew.', { declared: risk }],
      ['', 4, undefined, undefined],
    ],
  );
  await assert.rejects(emit({ presentation: 3, body: 'b', actions: [merge] }), /give exactly one/);
  const undecided = { ...merge, default: false };
  await assert.rejects(emit({ presentation: 3, actions: [undecided] }), /set default true on exactly one/);
  // Without the delegate's support for stories the field isn't in the parameters at all, so it is
  // refused like a misspelt one.
  await assert.rejects(crewmate().emit({ presentation: 3 }), /presentation: this tool has no such field/);
  assert.deepEqual(longDescriptions([tool ?? assert.fail()]), []);
});

test('a body may be a file of the folder for card bodies, and of no other', async (t: TestContext) => {
  const home = mkdtempSync(join(tmpdir(), 'card-bodies-'));
  t.after(() => rmSync(home, { recursive: true }));
  const cardBodiesDir = join(home, 'bodies');
  const { cards, emit } = crewmate({ cardBodiesDir });
  writeFileSync(join(home, 'other.html'), 'secret');
  // Nothing in this test makes the folder, yet the next write needs it: the tool must have made it
  // by now. The refusal also has to name it, so that the author learns where to write.
  await assert.rejects(emit({ body_file: 'long.html' }), ({ message }: Error) =>
    message.includes(cardBodiesDir),
  );
  writeFileSync(join(cardBodiesDir, 'long.html'), '<p>Long.</p>');
  await emit({ body_file: 'long.html' });
  await assert.rejects(emit({ body_file: '../other.html' }), /is no file in/);
  // An empty body still counts as given, so this call names two bodies.
  await assert.rejects(emit({ body_file: 'long.html', body: '' }), /exactly one/);
  writeFileSync(join(cardBodiesDir, 'endless.html'), '');
  // Extends the empty file to 3,000,000,000 bytes without writing them, so that its size can be
  // tested against the limit of 5,000,000 cheaply.
  truncateSync(join(cardBodiesDir, 'endless.html'), 3_000_000_000);
  await assert.rejects(emit({ body_file: 'endless.html' }), /is larger than 5,000,000 bytes/);
  assert.deepEqual(
    cards.map(({ body }) => body),
    ['<p>Long.</p>'],
  );
});

test("the steerwright's card names its tasks once, and a line alone leaves the card as it is", async () => {
  const cards: EmittedCardInput[] = [];
  const lines: CardLine[] = [];
  const refused: unknown[] = [];
  // A call is a plain string here, and onCard builds the card's id from it: run with 'x', the card
  // is card-zw-x.
  const tool = createEmitCardTool<string>({
    lint: {},
    onCardRefused: (cardId) => refused.push(cardId),
    onCard: (card, call) => {
      cards.push(card);
      return `card-zw-${call}`;
    },
    onReply: (line) => {
      lines.push(line);
      return 'Replied.';
    },
  });
  const emit = async (args: object) => (await tool.run(args, 'x')).text;
  const risk = { blast: { level: 'low', why: '' } };
  assert.equal(
    await emit({
      title: 'T',
      body: 'b',
      task_id: ' t9 ',
      related: [' A-1 ', 't9', 'A-1'],
      actions: [merge],
      risk,
    }),
    'Card shown: T (card-zw-x)',
  );
  // Leaves the actions out, so that the other fields can be compared whole. The ids are trimmed
  // before duplicates go, so ' A-1 ' and 'A-1' become one, while t9 stays related although it is
  // the card's own task.
  const { actions: _, ...card } = cards[0] ?? assert.fail();
  assert.deepEqual(card, { title: 'T', body: 'b', taskId: 't9', relatedTaskIds: ['A-1', 't9'] });
  assert.equal(await emit({ id: 'c', reply: 'Yes.', answers_message: 4, signs_off: true }), 'Replied.');
  // What became of the line is told as well: the card went up, the line may not have.
  assert.equal(await emit({ title: 'T', reply: 'Here.' }), 'Card shown: T (card-zw-x)\nReplied.');
  // The first line went to the card that the call named. The second came with a new card, so its
  // cardId is the one that onCard had just answered; the card therefore has to go up before the
  // line.
  assert.deepEqual(lines, [
    { cardId: 'c', words: 'Yes.', answersMessage: 4, signsOff: true },
    { cardId: 'card-zw-x', words: 'Here.' },
  ]);
  await assert.rejects(emit({ id: 'c', body: 'b' }), /title is required/);
  await assert.rejects(emit({ id: 'd', title: 'T', actions: [{ id: 'a', label: 'A' }] }), /Card refused: /);
  // Neither call asks for a merge, and both are still recorded by the id they named, unlike the
  // crewmate's refusals above.
  assert.deepEqual(refused, ['c', 'd']);
  assert.deepEqual(longDescriptions([tool]), []);
});
