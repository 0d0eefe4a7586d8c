import { parentPort } from 'node:worker_threads';
import { Ajv } from 'ajv';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { SchemaNews, SchemaOrder, SchemaVerdict } from './schemaThread.ts';

const OPTIONS = { strict: false, logger: false } as const;

parentPort?.on('message', (order: SchemaOrder) => {
  const say = (news: SchemaNews) => parentPort?.postMessage(news);
  say('begun');
  say(verdictOn(order));
});

/** What a schema refers to must stand in it, since nothing is fetched. */
function verdictOn(order: SchemaOrder): SchemaVerdict {
  const { $schema: dialect, ...rules } = order.schema;
  // Schemas of the older drafts say for a list's first places what newer ones say for all of them.
  const isOlder = typeof dialect === 'string' && dialect.includes('draft-0');
  try {
    const fits = new (isOlder ? Ajv : Ajv2020)(OPTIONS).compile(rules);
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
