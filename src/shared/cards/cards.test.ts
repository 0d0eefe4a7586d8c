/*
 * Pins down how the shared card helpers behave, from ids and stack order to saved records and
 * press limits. One valid merge card serves as the base: most tests spread it, override a few
 * fields and compare what a helper returns. The tests share only those constants and leave them
 * unchanged, so they can run in any order. The strict assert module makes deepEqual tell an absent
 * key from one set to undefined, which matters because optional card fields are left out when not
 * set.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkPosture } from '../records/workPosture.ts';
import { mergeEffectOf } from './actions.ts';
import { fitsOnePress, withAnythingElse } from './answers.ts';
import { type Card, cardSchema } from './card.ts';
import { endedView } from './ended.ts';
import { cardEmitter, parseStableCardId, resolveSteerwrightCardId } from './ids.ts';
import { readSavedCard } from './savedCard.ts';
import { isQuickCard } from './shapeMarks.ts';
import { cardPresentation, cardWord, compareStack, onStage } from './stack.ts';
import { escapeCardText, mergeClosesLine, withoutMergeClosesLine } from './text.ts';
import { type ThreadTask, threadWait } from './threadWait.ts';

const merge = { id: 'merge', label: 'Merge', effect: { kind: 'merge', after: 'close' } } as const;
/**
 * Few optional fields are set here, so what a result gains, such as `seen` on an ended card, must
 * come from the helper under test.
 */
const card: Card = {
  id: 'card-t1-1',
  taskId: 't1',
  author: 'crewmate',
  priority: 30,
  title: 'Ready to merge',
  meta: 'crewmate 1',
  body: '<p>It works.</p>',
  actions: [merge],
  status: 'ready',
  createdAt: 1,
};

test('who raised a card is read off its id', () => {
  // Each row holds an id, the task it is read against and the expected author. The same id gives
  // crewmate for t1 but host for t2, so the id alone doesn't settle it.
  const raised = [
    ['card-t1-1', 't1', 'crewmate'],
    ['card-t1-1', 't2', 'host'],
    ['card-zw-quiet', 't1', 'steerwright'],
    ['card-auth-codex', undefined, 'host'],
  ] as const;
  for (const [id, taskId, by] of raised) assert.equal(cardEmitter(id, taskId), by, id);
  // Resolving adds only the part of the prefix that is lacking, so an id that is already whole
  // comes back as it was.
  assert.deepEqual(['card-zw-auth', 'zw-feed-scroll', 'feed-scroll'].map(resolveSteerwrightCardId), [
    'card-zw-auth',
    'card-zw-feed-scroll',
    'card-zw-feed-scroll',
  ]);
  assert.deepEqual([undefined, ' ', '  zw-feed-scroll  '].map(parseStableCardId), [
    undefined,
    undefined,
    'zw-feed-scroll',
  ]);
  // A malformed id must throw, whereas an absent or blank one gives undefined.
  for (const id of ['Not Kebab', 'a--b', '-a']) assert.throws(() => parseStableCardId(id), /kebab-case/);
});

test('a card is what its buttons and its author make it, and a reply never moves it', () => {
  const host = { ...card, author: 'host' } as const;
  assert.deepEqual([card, host, { ...host, actions: [] }].map(cardPresentation), [
    'decision',
    'attention',
    'note',
  ]);
  assert.equal(cardWord({ actions: [] }), 'note');
  // The band decides first, then the age: the note is oldest but stays last at 15 against 30. The
  // times 1, 2 and 3 then order the rest, whatever `sentBackAt` says.
  const stack = [
    { id: 'note', priority: 15, createdAt: 0 },
    { id: 'held', priority: 30, createdAt: 3, awaiting: 'answer', sentBackAt: 10 },
    { id: 'new', priority: 30, createdAt: 2, sentBackAt: 50 },
    { id: 'old', priority: 30, createdAt: 1 },
  ];
  assert.deepEqual(
    stack.sort(compareStack).map(({ id }) => id),
    ['old', 'new', 'held', 'note'],
  );
  assert.deepEqual([onStage({ awaiting: 'answer' }), onStage({ awaiting: 'close-out' })], [true, false]);
});

test('a thread says what a reply waits for, and what keeps its author from it', () => {
  // The card awaits an answer unless `fields` overrides it. Without a posture the key is left out
  // of the task, and a missing wait passes through as undefined instead of a pair.
  const waits = (fields: Partial<Card>, posture?: WorkPosture, status: ThreadTask['status'] = 'active') => {
    const wait = threadWait(
      { ...card, awaiting: 'answer', ...fields },
      { status, ...(posture && { workPosture: posture }) },
    );
    return wait && [wait.on, wait.hold];
  };
  const cases: readonly (readonly [ReturnType<typeof waits>, readonly unknown[] | undefined])[] = [
    [waits({ awaiting: 'close-out' }), undefined],
    [
      waits({ awaiting: 'close-out', minimized: true, sentBackAt: 1 }, { state: 'active', reason: 'checks' }),
      ['rework', undefined],
    ],
    [waits({ author: 'steerwright' }, undefined, 'open'), ['steerwright', undefined]],
    [waits({ author: 'steerwright', answeredBy: 'crewmate' }), ['crewmate', undefined]],
    [waits({}, { state: 'active', reason: 'guidance' }), ['crewmate', undefined]],
    [waits({}, { state: 'paused', reason: 'access' }), ['crewmate', 'account']],
    [waits({}, { state: 'active', reason: 'guidance', atProvider: 'stuck' }), ['crewmate', 'provider']],
    [waits({}, { state: 'unknown', reason: 'unobserved' }), ['crewmate', 'computer']],
    [waits({}, undefined, 'open'), ['crewmate', 'start']],
  ];
  for (const [wait, expected] of cases) assert.deepEqual(wait, expected);
});

test('an action says what its click merges', () => {
  const settle = (mode: 'merge' | 'discard') =>
    ({ effect: { kind: 'settle', mode, proceedWithOpen: true } }) as const;
  assert.deepEqual(mergeEffectOf(merge), merge.effect);
  assert.deepEqual(mergeEffectOf(settle('merge')), { kind: 'merge', after: 'close', proceedWithOpen: true });
  assert.equal(mergeEffectOf(settle('discard')), undefined);
  // This effect has no `after` of its own, so `mergeEffectOf` supplies 'continue'; a
  // `proceedWithOpen` key holding undefined would fail the comparison.
  assert.deepEqual(mergeEffectOf({ effect: { kind: 'request_merge', review: 'r1' } }), {
    kind: 'merge',
    after: 'continue',
    review: 'r1',
  });
});

test('a saved card is shown whatever of it cannot be read, and is written exactly', () => {
  // Damage at several depths: a null, an unknown enum value, an unknown attachment kind, extra
  // keys, and an action whose effect has no known kind. Reading drops that action whole but keeps
  // the merge action without its extra keys.
  const saved = {
    ...card,
    taskId: null,
    answeredBy: 'ghost',
    attachment: { kind: 'hologram' },
    actions: [
      { ...merge, effect: { ...merge.effect, later: 1 }, later: 1 },
      { id: 'beam', label: 'Beam', effect: { kind: 'beam' } },
    ],
    risk: { declared: { undo: { level: 'low', why: 'one revert' } }, files: 3 },
    widget: true,
  };
  // The null `taskId` must vanish from the result, so the expected card is built without that key.
  const { taskId: _, ...read } = card;
  assert.deepEqual(readSavedCard(saved), {
    ...read,
    risk: { declared: { undo: { level: 'low', why: 'one revert' } } },
  });
  // A required field has nothing to fall back on, so without a title the whole card is unreadable.
  // The schema for writing is stricter than reading: one unknown key fails it.
  assert.equal(readSavedCard({ ...card, title: undefined }), undefined);
  assert.equal(cardSchema.safeParse({ ...card, kind: 'task-record' }).success, false);
});

test('an ended card keeps what the captain saw and offers one way out', () => {
  // The closing line is added to the body here so that the comparison with `card.body` below
  // proves that ending the card takes it off again.
  const seen: Card = {
    ...card,
    body: card.body + mergeClosesLine(true),
    awaiting: 'answer',
    afterMerge: [{ title: 'Tell', goal: 'Tell them', waitsFor: [] }],
  };
  const ended = endedView(seen, { at: 9, by: 'crewmate', reason: 'Superseded' });
  assert.ok(cardSchema.safeParse(ended).success);
  assert.deepEqual([ended.body, ended.actions, ended.seen], [card.body, [], true]);
  assert.deepEqual([ended.noteDone?.text, ended.corner?.text], ['Close', 'Close']);
  // Testing with `in` also catches a key left behind with the value undefined.
  assert.ok(!('awaiting' in ended) && !('afterMerge' in ended));
  assert.equal(withoutMergeClosesLine(mergeClosesLine(false)), '');
});

test('text is escaped once where it enters a body', () => {
  assert.equal(escapeCardText(`a & b < c > "d" 'e'`), `a &amp; b &lt; c &gt; &quot;d&quot; 'e'`);
  // Escaping is not idempotent: a second pass turns the ampersand of an entity into another
  // entity, so text must go through it just once.
  assert.equal(escapeCardText('&amp;'), '&amp;amp;');
});

test("a card is a quick answer by its task's work alone", () => {
  const tasks = {
    get: (id: string) => ({ t1: { shape: { kind: 'retrieval' } }, t2: {} })[id],
  };
  assert.ok(isQuickCard(tasks, card));
  // A task without a shape, a task that the lookup doesn't know, and a host's card on the very
  // task that makes the crewmate's card quick.
  for (const other of [
    { ...card, taskId: 't2' },
    { ...card, taskId: 't3' },
    { ...card, author: 'host' } as const,
  ]) {
    assert.ok(!isQuickCard(tasks, other));
  }
});

test('a press carries the words of the field, and no more than one press may', () => {
  // The letters are ASCII, so 10,000 characters are 10,000 UTF-8 bytes, and the JSON around them
  // adds a little more.
  const answer = { name: 'q', values: [], changed: true, written: 'a'.repeat(10_000) };
  assert.deepEqual(withAnythingElse([], ''), []);
  assert.deepEqual(withAnythingElse([], 'Light too'), [
    { name: 'anything_else', values: [], changed: true, written: 'Light too' },
  ]);
  const answers = (count: number, written: string) =>
    Array.from({ length: count }, () => ({ ...answer, written }));
  assert.ok(fitsOnePress([answer]));
  // Either limit, the count or the bytes of the JSON, is enough to refuse a press. Five long
  // answers pass 50,000 bytes, and thirty of 3,000 letters pass 90,000.
  assert.ok(!fitsOnePress(answers(5, answer.written)) && !fitsOnePress(answers(30, 'a'.repeat(3000))));
});
