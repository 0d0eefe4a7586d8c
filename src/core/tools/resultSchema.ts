import type { ErrorObject } from 'ajv';
import { errorWords } from '../../shared/common/errorWords.ts';

type JsonSchema = Readonly<Record<string, unknown>>;

/** Answers what of a reported result doesn't fit, such as "result.summary is missing"; nothing when all of it does. */
export type ResultCheck = (result: unknown) => string | undefined;

/**
 * The check of results against the schema that a task was filed with. Throws why a schema can't be used: no report could
 * ever fit it. What it refers to must stand in it, since nothing is fetched.
 */
export async function compileResultSchema(schema: unknown): Promise<ResultCheck> {
  if (!isObjectSchema(schema)) {
    throw new Error('result_schema must have an object at its root: give it "type": "object".');
  }
  const { $schema: dialect, ...rules } = schema;
  // Schemas of the older drafts say for a list's first places what newer ones say for all of them.
  const isOlder = typeof dialect === 'string' && dialect.includes('draft-0');
  const Ajv = isOlder ? (await import('ajv')).Ajv : (await import('ajv/dist/2020.js')).Ajv2020;
  let fits: import('ajv').ValidateFunction;
  try {
    fits = new Ajv({ strict: false, logger: false }).compile(rules);
  } catch (error) {
    const reason = errorWords(error);
    throw new Error(`result_schema can't be used, so no report could ever fit it: ${reason}.`);
  }
  return (result) => {
    if (result === undefined) return 'result is missing';
    return fits(result) ? undefined : misfit(fits.errors?.[0]);
  };
}

function isObjectSchema(schema: unknown): schema is JsonSchema {
  return typeof schema === 'object' && schema !== null && 'type' in schema && schema.type === 'object';
}

function misfit({ instancePath = '', keyword, params, message }: Partial<ErrorObject> = {}): string {
  const place = `result${instancePath.replace(/\/(\d+)(?=\/|$)/g, '[$1]').replaceAll('/', '.')}`;
  if (keyword === 'required') return `${place}.${params?.missingProperty} is missing`;
  if (keyword === 'additionalProperties')
    return `${place}.${params?.additionalProperty} is not in its schema`;
  return `${place} ${message ?? 'does not fit its schema'}`;
}
