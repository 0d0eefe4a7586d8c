import { parentPort } from 'node:worker_threads';
import { Ajv, type ValidateFunction } from 'ajv';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { SchemaNews, SchemaOrder, SchemaVerdict } from './schemaThread.ts';

const OPTIONS = { strict: false, logger: false } as const;

parentPort?.on('message', (order: SchemaOrder) => {
  const say = (news: SchemaNews) => parentPort?.postMessage(news);
  say('begun');
  say(verdictOn(order));
});

/** Making a check takes many times as long as using it, and the same few schemas come again with each call of a service. */
const KEPT_CHECKS = 64;
/** In characters: a longer schema could fill the thread's memory. */
const KEPT_SCHEMA_MAX = 20_000;
const checks = new Map<string, ValidateFunction>();

function verdictOn(order: SchemaOrder): SchemaVerdict {
  try {
    const fits = checkFor(order.schema);
    if (!('value' in order) || fits(order.value)) return { kind: 'fits' };
    const {
      instancePath = '',
      keyword = '',
      params = {},
      message = 'does not fit its schema',
    } = fits.errors?.[0] ?? {};
    return { kind: 'misfit', misfit: { place: instancePath, keyword, params, message } };
  } catch (error) {
    return { kind: 'unusable', reason: errorWords(error) };
  }
}

/** What a schema refers to must stand in it, since nothing is fetched. */
function checkFor(schema: SchemaOrder['schema']): ValidateFunction {
  const text = JSON.stringify(schema);
  const kept = checks.get(text);
  if (kept) return kept;
  const { $schema: dialect, ...rules } = schema;
  // Schemas of the older drafts say for a list's first places what newer ones say for all of them.
  const isOlder = typeof dialect === 'string' && dialect.includes('draft-0');
  const check = new (isOlder ? Ajv : Ajv2020)(OPTIONS).compile(rules);
  if (text.length <= KEPT_SCHEMA_MAX) checks.set(text, check);
  const [oldest] = checks.keys();
  if (checks.size > KEPT_CHECKS && oldest !== undefined) checks.delete(oldest);
  return check;
}
