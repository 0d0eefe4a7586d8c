/*
 * Checks which model `route` picks, at which level, and the reasons it gives. Most cases go
 * through `routed`, which lists rows as Codex readings, makes all of them available and joins the
 * reasons into one text to match against. Cases about providers call `route` directly, because
 * there the listed and the available models have to differ. The cases follow the path of a
 * decision: what gets into the field, what a level rules out, and which ranking rule settles the
 * rest.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CatalogModelView } from '../../shared/records/quota.ts';
import { type RouteInput, route } from './route.ts';

type Row = Partial<CatalogModelView> & { readonly id: string };

const codex = (id: string, left?: number, more: Partial<CatalogModelView> = {}): Row => ({
  id,
  ...(left !== undefined && { effectivePercentRemaining: left }),
  ...more,
});
/**
 * Readings say `codex` where the served model says `openai-codex`. Choices and slots use the
 * served name, pins the name of readings.
 */
const served = (id: string) => ({ provider: 'openai-codex', id });
const at = (slot: 'low' | 'medium' | 'high' | 'premium', ...ids: readonly string[]) =>
  ids.map((id) => ({ ...served(id), slot }));

/** Routes over Codex models, all of them available unless the case says otherwise. */
function routed(rows: readonly Row[], input: Partial<RouteInput> = {}) {
  const catalog = rows.map((row) => ({ provider: 'codex', label: row.id, ...row }));
  const available = rows.map(({ id }) => served(id));
  const decision = route({ catalog, available, pins: [], ...input });
  return { ...decision, words: decision.reasons.join('\n') };
}

test('a level is served by its own models, or by those of the next level, never by premium ones', () => {
  const rows = [codex('spent', 0), codex('normal', 50), codex('dear', 90)];
  const slotted = [...at('low', 'spent'), ...at('medium', 'normal'), ...at('premium', 'dear')];
  const low = routed(rows, { slotted, bucket: 'low' });
  assert.deepEqual([low.bucket, low.servedBucket, low.choice], ['low', 'medium', served('normal')]);
  assert.match(low.words, /^bucket low \(the steerwright's judgment\)\n.*fell back to medium\npicked/s);
  // `dear` has no entry: it stands at a level, so it isn't marked as unplaced, but premium is
  // never visited from low.
  assert.deepEqual(
    low.candidates.map(({ id, status }) => [id, status]),
    [
      ['spent', 'skipped: exhausted at low'],
      ['normal', 'eligible at medium'],
    ],
  );
  const onlyDear = routed([codex('dear', 90)], { slotted: at('premium', 'dear'), bucket: 'high' });
  assert.deepEqual([onlyDear.choice, onlyDear.unserveable], [undefined, true]);
  assert.match(onlyDear.words, /deferring to the runtime default$/);
  const asked = routed(rows, { slotted, bucket: 'premium' });
  assert.deepEqual(asked.choice, served('dear'));

  const unplaced = routed([codex('one', 50)], { bucket: 'low' });
  assert.deepEqual([unplaced.choice, unplaced.servedBucket], [served('one'), 'medium']);
  assert.equal(routed([codex('one', 50)]).reasons[0], 'bucket medium (default)');
  // An empty record differs from none: without `slotted` every model stands at medium, while with
  // an empty list none stands anywhere.
  assert.match(routed(rows, { slotted: [] }).words, /skipped openai-codex\/dear: not in a slot/);
  assert.equal(routed([]).unserveable, undefined, 'without any reading nothing is known to be spent');
});

test('the first fact that tells two models apart decides, and is named', () => {
  // Rows are built so that the earlier rules tie or point the other way. With 5 left and priority
  // 9, `a` still loses to 40 left, because band comes before priority; any priority, even -0.4,
  // beats having none. Recency applies only within one line of models, so spark and luna are
  // settled by what is left.
  const cases: readonly (readonly [rows: readonly Row[], winner: string, reason: RegExp])[] = [
    [
      [codex('a', 40, { spendPriority: 2.5 }), codex('b', 90, { spendPriority: 0.9 })],
      'a',
      /priority 2\.50$/,
    ],
    [[codex('a', 88), codex('b', 40, { spendPriority: -0.4 })], 'b', /priority -0\.40$/],
    [[codex('a', 40), codex('b', 90)], 'b', /runway order/],
    [[codex('a', 5, { spendPriority: 9 }), codex('b', 40)], 'b', /spend band room$/],
    [[codex('a'), codex('b', 5)], 'b', /spend band near_floor$/],
    [[codex('a', 0, { keepGoingOnCredits: true }), codex('b')], 'b', /spend band unread$/],
    [
      [
        codex('a', 50, { runway: { status: 'projected_exhaustion' } }),
        codex('b', 40, { runway: { status: 'through_reset' } }),
      ],
      'b',
      /lasts until its reset$/,
    ],
    [[codex('grok-4.3', 80), codex('grok-4.6', 30)], 'grok-4.6', /same-line recency$/],
    [[codex('gpt-4-1', 90), codex('gpt-4-3', 20)], 'gpt-4-3', /same-line recency$/],
    [[codex('gpt-5.3-codex-spark', 80), codex('gpt-5.6-luna', 30)], 'gpt-5.3-codex-spark', /runway order/],
    [[codex('only', 12)], 'only', /only candidate$/],
  ];
  for (const [rows, winner, reason] of cases) {
    // Both orders must give the same winner, so the result can't hang on the order of the catalog.
    for (const order of [rows, rows.toReversed()]) {
      const { choice, words } = routed(order);
      assert.deepEqual(choice, served(winner), words);
      assert.match(words, reason);
    }
  }
});

test('only what a runtime here serves is chosen, under the name it is served by', () => {
  const claude = { provider: 'claude', id: 'claude-opus-4-5', label: '', effectivePercentRemaining: 90 };
  // Being listed and pinned doesn't make a model choosable. The one available offering doesn't
  // match, so the field is empty, and since the catalog isn't, the result is `unserveable`.
  const elsewhere = route({
    catalog: [claude],
    available: [{ provider: 'anthropic', id: claude.id }],
    pins: [
      { provider: 'claude', id: claude.id },
      { provider: 'anthropic', id: claude.id },
    ],
  });
  assert.deepEqual([elsewhere.choice, elsewhere.unserveable], [undefined, true]);

  const gone = { provider: 'cursor', id: 'left' };
  // Pins are the first rule, so `a` wins with 20 left against 90; the pin on a model that isn't
  // available has no effect.
  const pinned = routed([codex('a', 20), codex('b', 90)], { pins: [gone, { provider: 'codex', id: 'a' }] });
  assert.deepEqual(pinned.choice, served('a'));
  assert.match(pinned.words, /pinned$/);
  assert.doesNotMatch(routed([codex('a', 20)], { pins: [gone] }).words, /pinned/);

  const own = [
    { provider: 'openrouter', id: 'qwen/qwen3' },
    { provider: `zw-custom-${'0'.repeat(16)}`, id: 'own' },
  ];
  for (const model of own) {
    const slotted = [{ ...model, slot: 'medium' as const }];
    // Models without a reading enter through `unowned`, but must be in `available` too. Only the
    // slotted one stands at a level, so the other is skipped.
    const found = route({ catalog: [], available: own, unowned: own, pins: [], slotted, bucket: 'medium' });
    assert.deepEqual(found.choice, model);
  }
});

test('a turn with pictures goes to a model that reads them', () => {
  // Ability is checked before ranking, so the 90 left on `blind` never comes up against the 20 on
  // `sees`.
  const { choice, words } = routed([codex('blind', 90), codex('sees', 20)], {
    needs: { pictures: true },
    capabilityFor: ({ id }) => ({ pictures: id === 'sees' }),
  });
  assert.deepEqual(choice, served('sees'));
  assert.match(words, /openai-codex\/blind cannot read pictures\./);
});
