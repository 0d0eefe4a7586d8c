/*
 * Exercises the small functions that turn records into wording or into reduced views, with plain
 * objects for input. No test shares changing state with another, so they can run in any order.
 * Many expectations are exact English sentences, so a change to a message shows up here as well as
 * a change to the logic.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_DECISIONS, type DecisionsSettings } from '../records/decisions.ts';
import { INTELLIGENCE_LEVELS } from '../records/workShape.ts';
import { decisionUseSwitchedOn, decisionUsesView } from './decisionUses.ts';
import { foundWords } from './deviceWords.ts';
import { emoteWords } from './emotes.ts';
import { levelList, levelName, levelWord } from './levelWords.ts';
import { liveValidationLine, proofAwaitingReader } from './liveValidation.ts';
import { modelFootnote, modelReasonLine } from './modelReason.ts';
import { panelQuotaProvider, panelReading } from './panelViews.ts';
import { riskStep, riskTone } from './risk.ts';
import { runbooksSummary } from './runbookWords.ts';
import { foldForSearch } from './searchText.ts';

// The names of levels are compared whole with the thinking words, in lower case. The list is
// searched for low, medium and high as separate words, since it may hold other text around a name.
test('the name of a level cannot be taken for how hard a model thinks', () => {
  const thinking = ['auto', 'off', 'none', 'minimal', 'low', 'medium', 'high', 'extra high', 'xhigh', 'max'];
  for (const level of INTELLIGENCE_LEVELS) {
    assert.ok(!thinking.includes(levelWord(level).toLowerCase()));
    assert.ok(!thinking.includes(levelName(level).toLowerCase()));
    assert.doesNotMatch(levelList([level]), /\b(?:low|medium|high)\b/i);
  }
  // Medium stands at index 1 of the levels, and steps count from 1, which gives 2.
  assert.deepEqual([riskStep('medium'), riskTone('high')], [2, 'danger']);
});

test('runbooks that cannot be used count neither as on nor as off', () => {
  const on = { enabled: true };
  // The third runbook is enabled but has an error, so two are on and none off, and the part about
  // those off is left out.
  assert.equal(runbooksSummary([on, on, { enabled: true, error: 'unreadable' }]), '2 on');
  assert.equal(
    runbooksSummary([on, { enabled: false }, { enabled: false, error: 'unreadable' }]),
    '1 on · 1 off',
  );
});

// When the served level equals the asked one, the reason stands alone. When they differ, a second
// sentence names both kinds of task.
test('a model’s reason names the level that had to serve instead', () => {
  assert.equal(
    modelReasonLine({ rule: 'R6', asked: 'medium', served: 'medium', basis: 'SCR-4' }),
    'Fixing a bug already reproduced in SCR-4',
  );
  assert.equal(
    modelFootnote({ rule: 'R10', asked: 'low', served: 'medium' }),
    'Looking up or explaining from what is here. No model for simple tasks was free, so one for normal tasks took it.',
  );
});

// With rows, the line counts the driven ones against all of them; these four are bare numbers and
// count as not driven. With no rows, the count is dropped and the reason follows the label.
test('a live validation says how much was driven, and who is waited for', () => {
  const rows = [1, 2, 3, 4];
  assert.equal(
    liveValidationLine({ label: 'Passed live', reason: '', rows }),
    'Passed live. 0 of 4 scenarios driven live in the product.',
  );
  assert.equal(
    liveValidationLine({ label: 'No running surface', reason: 'Only prose changed.', rows: [] }),
    'No running surface. Only prose changed.',
  );
  // The id joins kind and state, so the three permissions below have different ids.
  const permission = (kind: string, state: string) => ({ request: { kind, id: `${kind}-${state}` }, state });
  const state = {
    stateRevision: 7,
    runs: [{ head: 'a' }, { head: 'b' }],
    permissions: [
      permission('effect', 'approved'),
      permission('effect', 'expired'),
      permission('gap', 'approved'),
    ],
  };
  // Two runs exist and the answer names the last, with run counted from 1: run 2 has head b. The
  // callback decides who is waited for, and only a reviewer yields a result here; the captain or a
  // null state gives undefined.
  assert.deepEqual(
    proofAwaitingReader(state, () => ({ ready: false, by: 'reviewer' })),
    { run: 2, head: 'b' },
  );
  assert.equal(
    proofAwaitingReader(state, () => ({ ready: false, by: 'captain' })),
    undefined,
  );
  assert.equal(
    proofAwaitingReader(null, () => ({ ready: false, by: 'reviewer' })),
    undefined,
  );
});

test('an outside model is asked only what the person was told of', () => {
  // Spreading false adds nothing, so without an argument the consentedVersion key is absent rather
  // than set to undefined.
  const outside = (consentedVersion?: number): DecisionsSettings => ({
    ...DEFAULT_DECISIONS,
    answerer: { kind: 'native', id: 'jev' },
    egress: { jev: { enabled: true, ...(consentedVersion !== undefined && { consentedVersion }) } },
  });
  assert.equal(decisionUseSwitchedOn('reply-checks', DEFAULT_DECISIONS, {}), true);
  // Consent to version 1 doesn't cover reply-checks, while version 2 does. The same use is then
  // listed as needing approval under version 1.
  assert.equal(decisionUseSwitchedOn('reply-checks', outside(1), {}), false);
  assert.equal(decisionUseSwitchedOn('reply-checks', outside(2), {}), true);
  assert.equal(decisionUseSwitchedOn('kind', outside(), { kind: { on: false } }), true);
  // Works as a filter and a map in one: a use that needs no approval gives an empty array, which
  // flatMap removes.
  const needing = (settings: DecisionsSettings) =>
    decisionUsesView(settings, {}).flatMap((use) => (use.needsApproval ? [use.id] : []));
  assert.deepEqual(needing(outside(1)), ['reply-checks']);
  // The person's own models answer as long as it may not be reached.
  assert.deepEqual(needing(outside()), []);
  assert.equal(decisionUseSwitchedOn('reply-checks', outside(), {}), true);
  assert.deepEqual(needing(DEFAULT_DECISIONS), []);
});

test('a panel sees only its own fields of a reading', () => {
  const reading = {
    status: 'fresh',
    ageMs: 1,
    machineId: 'secret',
    observation: {
      status: 'sampled',
      epoch: 'e',
      sequence: 1,
      sampleMs: 5,
      cpu: { logicalCpus: 8, idleFraction: 0.5, model: 'x' },
      memory: { totalBytes: 9 },
    },
  } as const;
  // Takes machineId out, so the expected value is the reading without it. The cpu model must go as
  // well, though it lies two levels deeper.
  const { machineId: _, ...shown } = reading;
  assert.deepEqual(panelReading(reading), {
    ...shown,
    observation: { ...reading.observation, cpu: { logicalCpus: 8, idleFraction: 0.5 } },
  });
  const stale = { status: 'unavailable', why: 'asleep' };
  // Strict equality on objects compares identity: a reading without an observation must come back
  // as the very same object, not as a copy.
  assert.equal(panelReading(stale), stale);
  const row = {
    provider: 'claude',
    label: 'Claude',
    status: 'skipped',
    stale: false,
    windows: [{ id: 'weekly', label: 'Week' }],
  };
  // The account id is added through a spread because TypeScript doesn't report excess properties
  // that arrive that way.
  assert.deepEqual(panelQuotaProvider({ ...row, ...{ accountId: 'a1' } }), row);
});

test('texts are compared and shown clean', () => {
  // Both sides are folded, so curly quotes match straight ones and "Later" matches "later".
  assert.ok(foldForSearch('Keep the captain’s “Later” group').includes(foldForSearch('captain\'s "later"')));
  assert.deepEqual(emoteWords(' Got\t\tit \u0007 '), { kind: 'words', words: 'Got it' });
  assert.deepEqual(emoteWords(' \u0000\n'), { kind: 'none' });
  // The emoji takes two UTF-16 units, so 41 of them have a string length of 82. The expected 41
  // shows that whole characters are counted.
  assert.deepEqual(emoteWords('🙂'.repeat(41)), { kind: 'too-long', length: 41 });
  assert.equal(
    foundWords({ git: false, claudeCode: true }),
    'It has Claude Code, and no git or sign-ins yet.',
  );
});
