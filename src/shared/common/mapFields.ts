import { fieldNames } from './fieldNames.ts';

/** A record with the fields of another one, each made from its name. */
export function mapFields<Fields extends object, Value>(
  fields: Fields,
  valueOf: (name: keyof Fields & string) => Value,
): Readonly<Record<keyof Fields & string, Value>> {
  return Object.fromEntries(fieldNames(fields).map((name) => [name, valueOf(name)])) as Record<
    keyof Fields & string,
    Value
  >;
}
