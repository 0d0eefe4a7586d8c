import assert from 'node:assert/strict';
import { test } from 'node:test';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { z } from 'zod';
import { CONVERSE_TEXT_MAX_CHARS } from '../cards/limits.ts';
import { type InvokeChannel, isCoreInvokeChannel, parseInvokeRequest } from '../ipc.ts';
import { type JsonSchema, publishedContract, publishedShape } from './publishedContract.ts';

const contract = publishedContract();
const validator = new Ajv2020({ strict: true, strictTuples: false });
const compile = (shape: JsonSchema) => validator.compile(shape);

/** Texts for the patterns that the contract's fields have. */
const TEXTS = ['x', 'image/png', 'xai/grok', '#aabbcc'];

test('every published shape stands on its own in a standard validator', () => {
  for (const { request, response } of Object.values({ ...contract.requests, ...contract.orders })) {
    compile(request);
    compile(response);
  }
  Object.values(contract.pushes).forEach(compile);
});

test('the published schema and the home admit the same requests', () => {
  let admitted = 0;
  let refused = 0;
  for (const [channel, { request }] of Object.entries(contract.requests)) {
    assert.ok(isCoreInvokeChannel(channel));
    const fits = compile(request);
    const good = samplesOf(request);
    assert.ok(
      good.some((args) => fits(args)),
      `${channel} has a request that fits`,
    );
    for (const args of good.flatMap((sample) => [sample, ...spoiled(sample)])) {
      const expected = fits(args);
      assert.equal(admits(channel, args), expected, `${channel} ${JSON.stringify(args).slice(0, 200)}`);
      if (expected) admitted += 1;
      else refused += 1;
    }
  }
  assert.ok(admitted > 100 && refused > 500, `${admitted} admitted, ${refused} refused`);
});

test('both count a character of two units once', () => {
  const fits = compile(contract.requests['amx:converse']?.request ?? {});
  for (const length of [CONVERSE_TEXT_MAX_CHARS, CONVERSE_TEXT_MAX_CHARS + 1]) {
    const args = ['🙂'.repeat(length)];
    assert.equal(admits('amx:converse', args), length === CONVERSE_TEXT_MAX_CHARS);
    assert.equal(fits(args), length === CONVERSE_TEXT_MAX_CHARS);
  }
});

test('answers are open, name one type each, and a shape without a schema stops the publication', () => {
  const open = JSON.stringify(Object.values(contract.requests).map(({ response }) => response));
  assert.ok(!open.includes('"additionalProperties":false'));
  assert.ok(!JSON.stringify(contract).includes('"type":['));
  assert.throws(
    () => publishedShape('amx:clock response', z.object({ at: z.date() }), 'output'),
    /^Error: amx:clock response cannot be published: .+\. A core shape must be expressible as JSON Schema \(docs\/contract\.md\)\.$/,
  );
});

function admits(channel: InvokeChannel, args: unknown): boolean {
  try {
    parseInvokeRequest(channel, Array.isArray(args) ? args : [args]);
    return true;
  } catch {
    return false;
  }
}

/** Values that a schema describes: one for each of its choices, with and without what is optional. */
function samplesOf(schema: JsonSchema): unknown[] {
  const { $ref, anyOf, oneOf, enum: choices, prefixItems, properties, items, type } = schema;
  if (typeof $ref === 'string') return ['x'];
  const options = anyOf ?? oneOf;
  if (Array.isArray(options)) return options.flatMap((option) => samplesOf(option));
  if ('const' in schema) return [schema.const];
  if (Array.isArray(choices)) return choices.slice(0, 2);
  if (type === 'array') {
    if (Array.isArray(prefixItems)) return tuples(prefixItems, Number(schema.minItems ?? 0));
    return [[], ...(isSchema(items) ? samplesOf(items).map((item) => [item]) : [])];
  }
  if (type === 'object') {
    const fields = Object.entries(isSchema(properties) ? properties : {}).filter(
      (field): field is [string, JsonSchema] => isSchema(field[1]),
    );
    const required = Array.isArray(schema.required) ? schema.required : [];
    const whole = Object.fromEntries(fields.map(([name, field]) => [name, samplesOf(field)[0]]));
    const least = Object.fromEntries(Object.entries(whole).filter(([name]) => required.includes(name)));
    const each = fields.flatMap(([name, field]) =>
      samplesOf(field)
        .slice(0, 5)
        .map((value) => ({ ...least, [name]: value })),
    );
    return [least, whole, ...each];
  }
  if (type === 'string') return [...TEXTS, ...longestText(schema)];
  if (type === 'boolean') return [true];
  if (type === 'null') return [null];
  return type === undefined ? [{ any: 'thing' }] : [Number(schema.minimum ?? 1) > 0 ? schema.minimum : 1];
}

/** As many characters as the schema allows, each of them two units long. */
function longestText({ maxLength }: JsonSchema): readonly string[] {
  return typeof maxLength === 'number' && maxLength < 10_000 ? ['🙂'.repeat(maxLength)] : [];
}

function tuples(members: readonly JsonSchema[], least: number): unknown[][] {
  const values = members.map((member) => samplesOf(member));
  const first = values.map(([value]) => value);
  const varied = values.flatMap((options, index) => options.map((value) => first.with(index, value)));
  return [first.slice(0, least), first, ...varied, ...varied.map((args) => args.slice(0, least))];
}

/** The arguments with one fault each. */
function spoiled(args: unknown): unknown[][] {
  if (!Array.isArray(args)) return [];
  const wrong = args.flatMap((value, index) =>
    [null, 7.5, 'other', { stray: 1 }, [], isSchema(value) ? { ...value, stray: 1 } : true].map((fault) =>
      args.with(index, fault),
    ),
  );
  return [...wrong, [...args, 'more'], args.slice(0, -1)];
}

function isSchema(value: unknown): value is JsonSchema {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
