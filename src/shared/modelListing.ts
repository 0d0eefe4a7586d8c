import { offeringKey, type ServedModel } from './modelNames.ts';

/*
 * A list of models has one row for each family, at its newest generation. Earlier generations that are still served
 * can be asked for by name.
 */

/** The newest model of each family, by the family's name. */
export function familyHeads<Model extends ServedModel>(models: readonly Model[]): ReadonlyMap<string, Model> {
  const heads = new Map<string, Model>();
  for (const model of models) {
    const family = familyOf(model);
    const head = heads.get(family);
    if (head === undefined || isNewer(model.id, head.id)) heads.set(family, model);
  }
  return heads;
}

/** The newest of a model's own family, whether or not the model itself is among them. */
export function headOfFamily<Model extends ServedModel>(
  model: ServedModel,
  models: readonly Model[],
): Model | undefined {
  return familyHeads(models).get(familyOf(model));
}

/** The keys of the models that have a row. */
export function listedIds(models: readonly ServedModel[]): ReadonlySet<string> {
  return new Set([...familyHeads(models).values()].map(offeringKey));
}

/** The models that led a family of which none is left. */
export function vanishedFamilies<Model extends ServedModel>(
  before: readonly Model[],
  now: readonly ServedModel[],
): readonly Model[] {
  const left = familyHeads(now);
  return [...familyHeads(before)].flatMap(([family, head]) => (left.has(family) ? [] : head));
}

/** Those that no later generation of their line is among, whoever serves it. */
export function newestOfEachLine<Model extends { readonly id: string }>(
  models: readonly Model[],
): readonly Model[] {
  const heads = new Map<string, string>();
  for (const { id } of models) {
    const { line } = generationOf(id);
    const head = heads.get(line);
    if (head === undefined || isNewer(id, head)) heads.set(line, id);
  }
  return models.filter(({ id }) => !isNewer(heads.get(generationOf(id).line) ?? id, id));
}

/** A text that is the same for the same models, in whatever order they are listed. */
export function catalogDigest(models: readonly ServedModel[]): string {
  return [...new Set(models.map(offeringKey))].sort().join('\n');
}

/** "gpt-6.1-sol" is generation 6.1 of the family "gpt-sol"; a snapshot's date belongs to neither. */
interface Generation {
  readonly line: string;
  readonly version: readonly number[];
  /** None for the name that always leads to the latest snapshot. */
  readonly snapshot: number | undefined;
}

const VERSION = /^\d{1,3}(?:\.\d+)*$/;
const SNAPSHOT = /^\d{4,}$/;
const SPELLED_DATE = /(?<=-\d{4})-(\d\d)-(\d\d)(?=-|$)/;

/** Each id is taken apart once: a choice among a thousand models compares them again and again. */
const generations = new Map<string, Generation>();

function generationOf(id: string): Generation {
  const known = generations.get(id) ?? takenApart(id);
  generations.set(id, known);
  return known;
}

function takenApart(id: string): Generation {
  const words = id.replace(SPELLED_DATE, '$1$2').split('-');
  const snapshot = words.filter((word) => SNAPSHOT.test(word)).join('');
  return {
    line: words.filter((word) => !VERSION.test(word) && !SNAPSHOT.test(word)).join('-'),
    version: words.filter((word) => VERSION.test(word)).flatMap((word) => word.split('.').map(Number)),
    snapshot: snapshot === '' ? undefined : Number(snapshot),
  };
}

function familyOf({ provider, id }: ServedModel): string {
  return `${provider}/${generationOf(id).line}`;
}

/** Whether one id names a later generation than another of the same family. */
function isNewer(id: string, than: string): boolean {
  const [one, other] = [generationOf(id), generationOf(than)];
  const parts = Math.max(one.version.length, other.version.length);
  for (let part = 0; part < parts; part += 1) {
    const difference = (one.version[part] ?? -1) - (other.version[part] ?? -1);
    if (difference !== 0) return difference > 0;
  }
  return (one.snapshot ?? Number.POSITIVE_INFINITY) > (other.snapshot ?? Number.POSITIVE_INFINITY);
}
