import { z } from 'zod';

/** One schema for each declaration, however many sessions are served it. */
const schemas = new WeakMap<z.ZodObject, z.core.JSONSchema.BaseSchema>();

/** A tool's parameters as both runtimes publish them to a model, which reads there that a call takes nothing else. */
export function parameterSchema(parameters: z.ZodObject): z.core.JSONSchema.BaseSchema {
  const known = schemas.get(parameters);
  if (known !== undefined) return known;
  const { $schema: _, ...published } = z.toJSONSchema(parameters, {
    io: 'input',
    override: ({ zodSchema, jsonSchema }) => {
      const { def } = zodSchema._zod;
      if (def.type === 'object' && def.catchall === undefined) jsonSchema.additionalProperties = false;
      // Every whole number lies within these, and a model pays for reading them.
      if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
    },
  });
  schemas.set(parameters, published);
  return published;
}
