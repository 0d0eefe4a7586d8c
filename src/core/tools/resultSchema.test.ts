import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileResultSchema } from './resultSchema.ts';

test('a result is judged by the schema that its task was filed with', async () => {
  const check = await compileResultSchema({
    type: 'object',
    required: ['summary'],
    properties: {
      summary: { type: 'string' },
      steps: { type: 'array', items: { $ref: '#/$defs/step' } },
    },
    additionalProperties: false,
    $defs: { step: { type: 'object', required: ['name'] } },
  });
  const cases: readonly (readonly [unknown, string | undefined])[] = [
    [{ summary: 'Done', steps: [{ name: 'a' }] }, undefined],
    [undefined, 'result is missing'],
    [{}, 'result.summary is missing'],
    ['Done', 'result must be object'],
    [{ summary: 1 }, 'result.summary must be string'],
    [{ summary: '', steps: [{ name: 'a' }, {}] }, 'result.steps[1].name is missing'],
    [{ summary: '', extra: 1 }, 'result.extra is not in its schema'],
  ];
  for (const [result, misfit] of cases) assert.equal(check(result), misfit);
});

test('a schema that no result could fit is refused, and nothing is fetched for it', async () => {
  const root = 'result_schema must have an object at its root: give it "type": "object".';
  for (const schema of [{ type: 'array' }, {}, null, 'object']) {
    await assert.rejects(compileResultSchema(schema), { message: root });
  }
  for (const property of [{ type: 'strin' }, { $ref: 'https://host.test/step.json' }]) {
    const schema = { type: 'object', properties: { summary: property } };
    await assert.rejects(compileResultSchema(schema), /^Error: result_schema can't be used, so no report/);
  }
});

test('schemas of the older drafts keep their meaning', async () => {
  const pair = { type: 'array', items: [{ type: 'string' }, { type: 'number' }] };
  const draft = 'http://json-schema.org/draft-07/schema#';
  const check = await compileResultSchema({ $schema: draft, type: 'object', properties: { pair } });
  assert.equal(check({ pair: ['a', 1] }), undefined);
  assert.equal(check({ pair: ['a', 'b'] }), 'result.pair[1] must be number');
});
