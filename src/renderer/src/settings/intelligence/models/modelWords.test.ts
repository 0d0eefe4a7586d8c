/*
 * Checks the words and plans that the models' settings show. The first test runs each case through
 * dropPlan and feeds the plan to dropWords, so the promise made during a drag is checked with the
 * change behind it. The second checks a model's displayed parts and its note. The expected
 * sentences are English, so they change with the messages.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { chipDisplayParts, type DropPlan, dropPlan, dropWords, newModelNote } from './modelWords.ts';

/**
 * The label does not begin with the provider's, so the provider stays visible unless a test
 * overrides the label.
 */
const model = (...slots: Slot[]): SlotModelView => ({
  provider: 'openai-codex',
  providerLabel: 'Codex',
  id: 'sol',
  label: 'Sol',
  slots,
});

test('what a drop would do is said before, and done', () => {
  // Each case holds the model, the place it is taken from, the place it is dropped on, the plan
  // and the words; null is out of use.
  const cases: readonly (readonly [SlotModelView, Slot | null, Slot | null, DropPlan, string | undefined])[] =
    [
      [model(), null, 'high', { kind: 'add', to: 'high' }, 'Use for hard tasks'],
      [model('low'), null, 'high', { kind: 'add', to: 'high' }, 'Also use for hard tasks'],
      [model('low'), 'low', 'high', { kind: 'move', from: 'low', to: 'high' }, 'Move to hard tasks'],
      [model('low', 'high'), 'low', 'high', { kind: 'none' }, 'Already takes hard tasks'],
      [
        model('low', 'high'),
        'low',
        null,
        { kind: 'remove-all', from: ['low', 'high'] },
        'Stop using for simple tasks and hard tasks',
      ],
      [model(), null, null, { kind: 'none' }, undefined],
    ];
  for (const [one, from, to, plan, words] of cases) {
    assert.deepEqual(dropPlan(one, from, to), plan);
    assert.equal(dropWords(plan, one, to), words);
  }
});

test('a model shows whose it is, that it goes first, and where it stands', () => {
  // Joining turns an absent place into nothing between two bars. "Codex Mini" begins with its
  // provider's label, so its first part is empty.
  const faces = [{ pinned: true }, { pinned: true, label: '' }, { label: 'Codex Mini', place: 'Mac mini' }];
  assert.deepEqual(
    faces.map((more) => Object.values(chipDisplayParts({ ...model(), ...more })).join('|')),
    ['Codex|Sol ✱||false', 'Codex| ✱||false', '|Codex Mini|Mac mini|false'],
  );
  assert.equal(newModelNote({ ...model('low'), isNew: true }), 'New here - it takes simple tasks.');
  assert.equal(newModelNote(model()), 'It is not in any level.');
});
