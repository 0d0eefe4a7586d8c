import { type SchemaMisfit, schemaThread } from '../common/schemaThread.ts';

type JsonSchema = Readonly<Record<string, unknown>>;

/** Throws why a schema can't be used: no report could ever fit it. What it refers to must stand in it. */
export async function checkResultSchema(schema: unknown): Promise<void> {
  const verdict = await schemaThread.judge({ schema: objectSchema(schema) });
  if (verdict.kind === 'unusable') throw unusable(verdict.reason);
  if (verdict.kind === 'endless') throw unusable('checking it takes too long');
}

/**
 * What of a reported result doesn't fit the schema that its task was filed with, such as "result.summary is missing";
 * nothing when all of it does.
 */
export async function resultMisfit(schema: unknown, result: unknown): Promise<string | undefined> {
  const rules = objectSchema(schema);
  if (result === undefined) return 'result is missing';
  const verdict = await schemaThread.judge({ schema: rules, value: result });
  switch (verdict.kind) {
    case 'fits':
      return undefined;
    case 'misfit':
      return misfitWords(verdict.misfit);
    case 'unusable':
      throw unusable(verdict.reason);
    case 'endless':
      return 'result takes too long to check against its schema, so give it shorter texts';
  }
}

function objectSchema(schema: unknown): JsonSchema {
  if (isObjectSchema(schema)) return schema;
  throw new Error('result_schema must have an object at its root: give it "type": "object".');
}

function isObjectSchema(schema: unknown): schema is JsonSchema {
  return typeof schema === 'object' && schema !== null && 'type' in schema && schema.type === 'object';
}

function unusable(reason: string): Error {
  return new Error(`result_schema can't be used, so no report could ever fit it: ${reason}.`);
}

function misfitWords({ place: path, keyword, params, message }: SchemaMisfit): string {
  const place = `result${path.replace(/\/(\d+)(?=\/|$)/g, '[$1]').replaceAll('/', '.')}`;
  if (keyword === 'required') return `${place}.${params.missingProperty} is missing`;
  if (keyword === 'additionalProperties') return `${place}.${params.additionalProperty} is not in its schema`;
  return `${place} ${message}`;
}
