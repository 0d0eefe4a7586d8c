/*
 * Tests the two uses of a result schema: checkResultSchema rejects one that can't serve, and
 * resultMisfit says in one line where a result departs from it, or gives undefined when it fits.
 * The last test works on SchemaThread directly, so that it can set a short time limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SchemaThread } from '../common/schemaThread.ts';
import { checkResultSchema, resultMisfit } from './resultSchema.ts';

test('a result is judged by the schema that its task was filed with', async () => {
  const schema = {
    type: 'object',
    required: ['summary'],
    properties: {
      summary: { type: 'string' },
      steps: { type: 'array', items: { $ref: '#/$defs/step' } },
    },
    additionalProperties: false,
    $defs: { step: { type: 'object', required: ['name'] } },
  };
  await checkResultSchema(schema);
  // Each case pairs a result with its misfit. Places in a list count from 0, so the second step,
  // which lacks a name, is steps[1]. An empty summary fits, as the schema asks only for a string.
  const cases: readonly (readonly [unknown, string | undefined])[] = [
    [{ summary: 'Done', steps: [{ name: 'a' }] }, undefined],
    [undefined, 'result is missing'],
    [{}, 'result.summary is missing'],
    ['Done', 'result must be object'],
    [{ summary: 1 }, 'result.summary must be string'],
    [{ summary: '', steps: [{ name: 'a' }, {}] }, 'result.steps[1].name is missing'],
    [{ summary: '', extra: 1 }, 'result.extra is not in its schema'],
  ];
  for (const [result, misfit] of cases) assert.equal(await resultMisfit(schema, result), misfit);
});

test('a schema that no result could fit is refused, and nothing is fetched for it', async () => {
  const root = 'result_schema must have an object at its root: give it "type": "object".';
  // Even {} is refused, although as a schema it admits everything: the root must say "object"
  // itself.
  for (const schema of [{ type: 'array' }, {}, null, 'object']) {
    await assert.rejects(checkResultSchema(schema), { message: root });
  }
  // Both have a proper root and fail deeper down: one by a type that doesn't exist, the other by a
  // reference to another host.
  for (const property of [{ type: 'strin' }, { $ref: 'https://host.test/step.json' }]) {
    const schema = { type: 'object', properties: { summary: property } };
    await assert.rejects(checkResultSchema(schema), /^Error: result_schema can't be used, so no report/);
  }
});

test('schemas of the older drafts keep their meaning', async () => {
  // In draft 7 a list under items gives one schema for each position, so the second value must be
  // a number. Draft 2020-12 uses prefixItems for that, which is why the declared draft matters.
  const pair = { type: 'array', items: [{ type: 'string' }, { type: 'number' }] };
  const draft = 'http://json-schema.org/draft-07/schema#';
  const schema = { $schema: draft, type: 'object', properties: { pair } };
  assert.equal(await resultMisfit(schema, { pair: ['a', 1] }), undefined);
  assert.equal(await resultMisfit(schema, { pair: ['a', 'b'] }), 'result.pair[1] must be number');
});

test('a schema that takes for ever is given up, and holds up nobody else', async (t) => {
  const limitMs = 1_000;
  const thread = new SchemaThread(limitMs);
  // The nested repeats can split a run of n letters in 2^(n-1) ways. With 60 of them and a closing
  // "!" that never matches, a backtracking engine faces about 2^59 tries.
  const schema = { type: 'object', properties: { id: { pattern: '^(a+)+$' } } };
  let beats = 0;
  // Beats every 100 ms, which it can do only while the main thread is free.
  const heart = setInterval(() => beats++, limitMs / 10);
  t.after(() => clearInterval(heart));
  // Both are asked at once, so the second shows that a judgement given up doesn't take the waiting
  // one with it.
  const [endless, next] = await Promise.all([
    thread.judge({ schema, value: { id: `${'a'.repeat(60)}!` } }),
    thread.judge({ schema, value: { id: 'aa' } }),
  ]);
  assert.deepEqual([endless, next], [{ kind: 'endless' }, { kind: 'fits' }]);
  assert.ok(beats > 1, 'the app went on meanwhile');
});
