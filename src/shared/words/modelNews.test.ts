import assert from 'node:assert/strict';
import { test } from 'node:test';
import { modelAddedNote, modelGoneNote } from './modelNews.ts';

test('a line tells what a provider serves anew or no longer, and at which levels', () => {
  assert.equal(
    modelAddedNote('Claude', 'claude-sonnet-5-6', ['high', 'medium']),
    'Claude added claude-sonnet-5-6 to high and medium.',
  );
  assert.equal(
    modelAddedNote('Claude', 'claude-sonnet-5-6'),
    'Claude added claude-sonnet-5-6 - it stays off until you place it in a slot.',
  );
  assert.equal(
    modelGoneNote('Claude', 'claude-opus-4-8', ['low']),
    'Claude no longer serves claude-opus-4-8 - it was in low.',
  );
  assert.equal(modelGoneNote('Claude', 'Claude Opus 4.8'), 'Claude no longer serves Claude Opus 4.8.');
});
