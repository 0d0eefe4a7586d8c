import type { z } from 'zod';

export type JsonSchema = z.core.JSONSchema.BaseSchema;

export interface Samples {
  /** Stands wherever a text may. */
  readonly text: string;
  /** Stands wherever it may, and else the largest one that may. */
  readonly number: number;
  /** Which optional fields and which of several shapes are wanted; without any such shape, the first is taken. */
  readonly wants: (schema: JsonSchema) => boolean;
}

/** Values that fit a schema: with each wanted field alone and all of them together, and with each wanted shape. */
export function samplesOf(schema: JsonSchema, samples: Samples): readonly unknown[] {
  if (schema.const !== undefined) return [schema.const];
  if (schema.enum) return schema.enum;
  const shapes = (schema.anyOf ?? schema.oneOf) as readonly JsonSchema[] | undefined;
  if (shapes) {
    const wanted = shapes.filter(samples.wants);
    return (wanted.length > 0 ? wanted : shapes.slice(0, 1)).flatMap((shape) => samplesOf(shape, samples));
  }
  switch (schema.type) {
    case 'number':
    case 'integer':
      return [Math.min(schema.maximum ?? samples.number, samples.number)];
    case 'string':
      return [samples.text];
    case 'boolean':
      return [true, false];
    case 'array': {
      const places = (schema.prefixItems ?? [schema.items ?? {}]) as readonly JsonSchema[];
      return combined(places.map((place) => samplesOf(place, samples)));
    }
    case 'object':
      return objectsOf(schema, samples);
    default:
      return [null];
  }
}

function objectsOf(schema: JsonSchema, samples: Samples): readonly unknown[] {
  const { required = [], additionalProperties: others } = schema;
  const properties = Object.entries((schema.properties ?? {}) as Readonly<Record<string, JsonSchema>>);
  if (properties.length === 0 && typeof others === 'object') {
    return samplesOf(others as JsonSchema, samples).map((value) => ({ [samples.text]: value }));
  }
  const wanted = properties.filter(([name, one]) => !required.includes(name) && samples.wants(one));
  const choices = [...wanted.map((one) => [one]), wanted];
  return choices.flatMap((chosen) => {
    const given = properties.filter((one) => required.includes(one[0]) || chosen.includes(one));
    const values = combined(given.map(([, one]) => samplesOf(one, samples)));
    return values.map((each) => Object.fromEntries(given.map(([name], place) => [name, each[place]])));
  });
}

/** Each sample of each place at least once, beside one of every other's. */
function combined(places: readonly (readonly unknown[])[]): readonly (readonly unknown[])[] {
  const count = Math.max(1, ...places.map(({ length }) => length));
  return Array.from({ length: count }, (_, turn) => places.map((place) => place[turn % place.length]));
}
