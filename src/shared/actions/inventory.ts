import { z } from 'zod';

/**
 * Every request that changes something is a line of the catalog or excused here for one of these reasons. That the
 * captain clicks something is never one: whatever can be clicked can be asked for in words.
 */
export const EXCUSE_GROUNDS = [
  /** Talking with the steerwright, the crew or a card: the steerwright has tools for its side of it. */
  'conversation',
  /** The work itself, which the steerwright directs with its task tools. */
  'work',
  /** What one window shows or has seen; no setting and nothing the app keeps for others. */
  'window-state',
  /** A step inside another request that is asked for, such as the answer to a sign-in's question. */
  'step-of-another',
  /** It carries a credential or proves that the person is there. */
  'credential',
  /** It opens or picks something on the screen of the person's own computer. */
  'own-screen',
  /** It wipes what the app keeps and can't be taken back. */
  'erasure',
  /** It is asked by a program or another computer, never by a person. */
  'machinery',
  /** Its line joins together with an area that this build doesn't have yet. */
  'area-to-come',
] as const;
export type ExcuseGround = (typeof EXCUSE_GROUNDS)[number];

/** Why a request, or a part of one, has no line: a ground and one sentence. */
export type Excuse = readonly [ground: ExcuseGround, reason: string];

type Excuses = Readonly<Record<string, readonly [ground: string, reason: string]>>;

/**
 * The channels that break the inventory: each that changes something and is neither covered nor excused, and each
 * excuse for a channel that is covered or changes nothing.
 */
export function unaccountedChanges(
  changing: readonly string[],
  covered: readonly string[],
  exceptions: Excuses,
): readonly string[] {
  const unexplained = changing.filter(
    (channel) => !covered.includes(channel) && !Object.hasOwn(exceptions, channel),
  );
  const stale = Object.keys(exceptions).filter(
    (channel) => covered.includes(channel) || !changing.includes(channel),
  );
  return [...unexplained, ...stale];
}

/** The excuses without a known ground or without a reason. */
export function groundlessExcuses(exceptions: Excuses): readonly string[] {
  const grounds: readonly string[] = EXCUSE_GROUNDS;
  return Object.entries(exceptions)
    .filter(([, [ground, reason]]) => !grounds.includes(ground) || reason.trim() === '')
    .map(([name]) => name);
}

/**
 * The parts of a request: the fields of its records, "kind=" and its name for each variant of a union tagged by
 * `kind`, and each name where the first argument is a choice among names.
 */
export function settingFields(request: z.ZodType): readonly string[] {
  const [first, ...rest] = request instanceof z.ZodTuple ? request.def.items : [request];
  const choice = bare(first);
  const named = choice instanceof z.ZodEnum ? choice.options.map(String) : partsOf(choice);
  return [...new Set([...named, ...rest.flatMap((argument) => partsOf(bare(argument)))])];
}

/** The parts of a request that no line claims and no exception excuses. */
export function uncoveredSettings(
  parts: readonly string[],
  claimed: readonly string[],
  exceptions: Excuses = {},
): readonly string[] {
  return parts.filter((part) => !claimed.includes(part) && !Object.hasOwn(exceptions, part));
}

function partsOf(schema: unknown): readonly string[] {
  if (schema instanceof z.ZodUnion) return schema.options.flatMap((option) => partsOf(bare(option)));
  if (!(schema instanceof z.ZodObject)) return [];
  return Object.entries(schema.shape).flatMap(([name, field]) =>
    name === 'kind' && field instanceof z.ZodLiteral
      ? [...field.values].map((variant) => `kind=${String(variant)}`)
      : [name],
  );
}

/** The schema under "optional", "nullable" and their like. */
function bare(schema: unknown): unknown {
  let inner = schema;
  while (
    inner instanceof z.ZodOptional ||
    inner instanceof z.ZodNullable ||
    inner instanceof z.ZodDefault ||
    inner instanceof z.ZodReadonly
  ) {
    inner = inner.unwrap();
  }
  return inner;
}
