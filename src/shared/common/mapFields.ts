import { fieldNames } from './fieldNames.ts';

/** A record with the fields of another one, each made from its name. */
export function mapFields<Fields extends object, Value>(
  fields: Fields,
  valueFor: (name: keyof Fields & string) => Value,
): Readonly<Record<keyof Fields & string, Value>> {
  return Object.fromEntries(fieldNames(fields).map((name) => [name, valueFor(name)])) as Record<
    keyof Fields & string,
    Value
  >;
}
