/*
 * Exercises `CardDrafts` against a real card stack and its database: merging changes from several
 * windows, tying a draft to one opening of its card, refusing oversized changes, and leaving
 * unreadable rows alone. Each test builds its own stack through `home`, and `pushed` collects the
 * drafts that were announced, so a refused or empty change shows up as a missing entry.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { TestCards } from '../../../test/standins/testCards.ts';
import type { CardAnswer } from '../../shared/cards/answers.ts';
import type { CardDraft } from '../../shared/cards/draft.ts';
import { CARD_MAX_ANSWERS, CONVERSE_TEXT_MAX_CHARS } from '../../shared/cards/limits.ts';
import type { CardNote } from '../../shared/cards/notes.ts';
import { CardDrafts } from './cardDrafts.ts';

const CARD = 'card-t1-1';
const NOTE: CardNote = { start: 0, key: 'k', kind: 'paragraph', excerpt: 'x', comment: 'Ask Ada' };

const pick = (name: string, ...values: string[]): CardAnswer => ({ name, values, changed: true });
/**
 * `to` is exclusive: `picks(0, 3)` answers q0, q1 and q2.
 */
const picks = (from: number, to: number, value = 'a') =>
  Array.from({ length: to - from }, (_, place) => pick(`q${from + place}`, value));

/**
 * Each call of `open` builds another `CardDrafts` on the same database, which is how a test plays
 * a restart. `opening` reads the lifecycle afresh, since it changes when the card is emitted
 * again.
 */
function home(t: TestContext) {
  const stack = new TestCards(t);
  stack.tasks.file('t1');
  stack.emit();
  const pushed: CardDraft[] = [];
  const open = () => new CardDrafts({ db: stack.tasks.db, push: (draft) => pushed.push(draft) });
  const opening = () => stack.cards.get(CARD)?.lifecycleId ?? assert.fail('the card is open');
  return { stack, pushed, open, opening, drafts: open() };
}

test('each part goes to whoever changed it last, and outlives a restart', (t) => {
  const { drafts, pushed, opening, open } = home(t);
  const lifecycle = opening();
  const first = drafts.change(CARD, { since: 0, lifecycle, answers: [pick('q', 'a')], words: 'Maybe' });
  const other = drafts.change(CARD, { since: 0, lifecycle, answers: [pick('r', 'x')], notes: [NOTE] });
  // This window knew revision 1. q was last changed at 1, so its answer is taken; r was changed at
  // 2, so the earlier x stays.
  const late = { since: 1, lifecycle, answers: [pick('q', 'b'), pick('r', 'y')] };
  const whole = { cardId: CARD, lifecycle, words: 'Maybe', notes: [NOTE] };
  assert.deepEqual(first, { ...whole, revision: 1, answers: [pick('q', 'a')], notes: [] });
  assert.deepEqual(other, { ...whole, revision: 2, answers: [pick('q', 'a'), pick('r', 'x')] });
  assert.deepEqual(drafts.change(CARD, late), {
    ...whole,
    revision: 3,
    answers: [pick('q', 'b'), pick('r', 'x')],
  });
  // Sending the same b again still counts as a change and moves q to revision 4. The emptied words
  // read back as null.
  drafts.change(CARD, { since: 3, lifecycle, answers: [pick('q', 'b')], words: '' });
  const end = { ...whole, revision: 4, answers: [pick('q', 'b'), pick('r', 'x')], words: null };
  // q now stands at 4, which is later than 3, so c is dropped. With nothing taken, the draft comes
  // back as it was, still at revision 4.
  assert.deepEqual(drafts.change(CARD, { since: 3, lifecycle, answers: [pick('q', 'c')] }), end);
  assert.deepEqual(
    pushed.map(({ revision }) => revision),
    [1, 2, 3, 4],
    'what takes nothing tells nobody',
  );
  assert.deepEqual([pushed.at(-1), ...open().read()], [end, end]);
});

test('a draft goes with its card, and each opening begins with none', (t) => {
  const { stack, drafts, pushed, opening } = home(t);
  const before = opening();
  const change = { since: 0, lifecycle: before, words: 'Yes' };
  const closed = { refused: 'closed' };
  // A change that names no lifecycle is refused too, as long as the card has one.
  assert.deepEqual(drafts.change(CARD, { since: 0, words: 'Yes' }), closed);
  assert.deepEqual(drafts.change('card-gone', change), closed);
  drafts.change(CARD, change);
  stack.cards.close(CARD, { actor: 'crewmate', taskId: 't1' });
  assert.deepEqual([drafts.read(), drafts.change(CARD, change)], [[], closed]);
  // `read` leaves out drafts of closed cards anyway, so only the table itself shows that the row
  // is gone.
  assert.equal(stack.tasks.db.prepare('SELECT * FROM card_drafts').all().length, 0);

  // The card opens again under the same id but with another lifecycle, so the old window's change
  // still doesn't fit, and the next draft counts from revision 1.
  stack.emit();
  assert.deepEqual([drafts.read(), drafts.change(CARD, change)], [[], closed]);
  drafts.change(CARD, { since: 0, lifecycle: opening(), words: 'No' });
  assert.deepEqual(
    drafts.read().map(({ revision, words }) => [revision, words]),
    [[1, 'No']],
  );
  assert.equal(pushed.length, 2);

  // Without a lifecycle on the card, only a change that names none matches. The draft kept under
  // the former lifecycle is passed over, hence revision 1 again.
  stack.tasks.db.exec('UPDATE cards SET lifecycle_id = NULL');
  assert.deepEqual(drafts.change(CARD, change), closed, 'a card from before openings were kept');
  assert.partialDeepStrictEqual(drafts.change(CARD, { since: 0, words: 'Old' }), { revision: 1 });
});

test('a change that no press could send is refused whole', (t) => {
  const { drafts, pushed, opening } = home(t);
  const lifecycle = opening();
  // One batch fits, but two make two answers more than the limit, so the check has to look at the
  // merged draft.
  const half = CARD_MAX_ANSWERS / 2 + 1;
  const kept = drafts.change(CARD, { since: 0, lifecycle, answers: picks(0, half) });
  // Too many answers once merged, 90,000 characters of answers, and words one character too long.
  // The first also carries words that would fit, which must not be kept on their own.
  for (const change of [
    { answers: picks(half, 2 * half), words: 'with them' },
    { answers: picks(0, 30, 'x'.repeat(3_000)) },
    { words: 'x'.repeat(CONVERSE_TEXT_MAX_CHARS + 1) },
  ]) {
    assert.deepEqual(drafts.change(CARD, { since: 1, lifecycle, ...change }), { refused: 'too-large' });
  }
  assert.deepEqual([drafts.read(), pushed.length], [[kept], 1]);
});

test('a draft that cannot be read stays as it is, and hides no other', (t) => {
  const { stack, drafts, opening } = home(t);
  stack.emit({ id: 'card-t1-2' });
  const other = stack.cards.get('card-t1-2')?.lifecycleId ?? '';
  const lifecycle = opening();
  drafts.change(CARD, { since: 0, lifecycle, words: 'Yes' });
  drafts.change('card-t1-2', { since: 0, lifecycle: other, words: 'No' });
  // Cuts the stored JSON short, so this row has no readable parts. `read` skips it, while `change`
  // throws instead of writing over it.
  stack.tasks.db.exec(`UPDATE card_drafts SET parts_json = '{cut' WHERE card_id = '${CARD}'`);
  assert.deepEqual(
    drafts.read().map(({ words }) => words),
    ['No'],
  );
  assert.throws(() => drafts.change(CARD, { since: 1, lifecycle, words: 'Anew' }), /can't be read/);
});
