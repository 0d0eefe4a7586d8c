import { z } from 'zod';
import { INTELLIGENCE_LEVELS } from '../../shared/records/workShape.ts';
import { digestOf } from '../common/digest.ts';

const label = z.string().min(1);

/** What a script gives to `task()`. */
const inputSchema = z.tuple([
  z.string().trim().min(1),
  z
    .strictObject({
      intelligence: z.enum(INTELLIGENCE_LEVELS).nullish(),
      /** A name for later calls. */
      label: label.nullish(),
      /** The calls whose parts this one waits for. */
      after: z.array(label).nullish(),
      /** The call on whose branch this one builds; null begins at the project's own. */
      from: label.nullish(),
    })
    .nullish(),
]);

export interface TaskCall {
  readonly prompt: string;
  readonly intelligence?: (typeof INTELLIGENCE_LEVELS)[number] | undefined;
  readonly label?: string | undefined;
  readonly after: readonly string[];
  readonly from?: string | undefined;
  /** By which another run of the script knows the call again. */
  readonly digest: string;
}

/** Answers words for whoever wrote the script where it is no call. */
export function readTaskCall(input: readonly unknown[]): TaskCall | string {
  const [prompt, options] = input;
  const read = inputSchema.safeParse([prompt, options]);
  if (!read.success) {
    const [{ path = [], message = '' } = {}] = read.error.issues;
    return `task() takes a prompt and options: ${path.slice(1).join('.') || 'prompt'}: ${message}`;
  }
  const [text, given] = read.data;
  const { intelligence, label: name, after, from } = given ?? {};
  return {
    prompt: text,
    intelligence: intelligence ?? undefined,
    label: name ?? undefined,
    after: after ?? [],
    from: from ?? undefined,
    digest: callDigest(text, given ?? {}),
  };
}

/** Options that say nothing count as absent, so that a call stays the same call when options are added. */
export function callDigest(prompt: string, options: Readonly<Record<string, unknown>>): string {
  const given = Object.entries(options).filter(
    ([, value]) => value !== undefined && value !== null && !(Array.isArray(value) && value.length === 0),
  );
  return digestOf(['task', prompt, Object.fromEntries(given)]);
}

/** A part as other parts of its program name it. */
export function partName(call: number): string {
  return `part${String(call).padStart(4, '0')}`;
}
