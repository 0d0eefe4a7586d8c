import { z } from 'zod';

/**
 * The path of every key that the schema says nothing of, at any depth. Parsing alone would leave them out without a
 * word, so that a misspelt field counted as one not given.
 */
export function unknownKeys(schema: unknown, value: unknown): readonly string[] {
  if (schema instanceof z.ZodObject) return unknownFields(schema, value);
  if (schema instanceof z.ZodArray) return within(value, () => schema.element);
  if (schema instanceof z.ZodTuple) {
    return within(value, (place) => schema.def.items[Number(place)] ?? schema.def.rest);
  }
  if (schema instanceof z.ZodRecord) return within(value, () => schema.valueType);
  if (schema instanceof z.ZodUnion) return unknownInUnion(schema.options, value);
  if (schema instanceof z.ZodPipe) return unknownKeys(schema.in, value);
  return isWrapper(schema) ? unknownKeys(schema.unwrap(), value) : [];
}

function unknownFields({ shape, def }: z.ZodObject, value: unknown): readonly string[] {
  const takesOthers = def.catchall !== undefined;
  // Words in an object's place would have a key for each letter.
  if (typeof value !== 'object' || value === null) return [];
  const others = Object.keys(value).filter((key) => !takesOthers && !Object.hasOwn(shape, key));
  return [...others, ...within(value, (key) => (Object.hasOwn(shape, key) ? shape[key] : undefined))];
}

/** The member that takes the value decides; when none does, the one that knows most of it. */
function unknownInUnion(options: readonly unknown[], value: unknown): readonly string[] {
  const taken = options.find((option) => option instanceof z.ZodType && option.safeParse(value).success);
  if (taken) return unknownKeys(taken, value);
  const [fewest = []] = options
    .map((option) => unknownKeys(option, value))
    .toSorted((one, other) => one.length - other.length);
  return fewest;
}

function within(value: unknown, schemaOf: (key: string) => unknown): readonly string[] {
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([key, part]) =>
    unknownKeys(schemaOf(key), part).map((path) => `${key}.${path}`),
  );
}

/** Optional, nullable, with a default and the like: what counts is the schema inside. */
function isWrapper(schema: unknown): schema is { readonly unwrap: () => unknown } {
  return schema instanceof z.ZodType && 'unwrap' in schema && typeof schema.unwrap === 'function';
}
