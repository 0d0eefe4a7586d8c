/*
 * Holds the fields in which an agent describes work to be filed, and turns the parsed call into
 * the record that the intake takes. The schema trims and checks each field first; filedWork then
 * renames the fields and sorts them into intent, shape and the rest. What only the calling tool
 * knows, such as the kind of work, comes in beside the call.
 */
import { z } from 'zod';
import { givenFields } from '../../shared/common/givenFields.ts';
import type { SpawnIntent } from '../../shared/records/taskIntent.ts';
import type { WorkShape } from '../../shared/records/workShape.ts';
import { optionalText, required, wholeValue } from './fields.ts';

/** Work as the steerwright files it. */
export interface FiledWork {
  readonly title: string;
  readonly intent: SpawnIntent;
  /**
   * Absent when repo_id was left out or blank.
   */
  readonly repoId?: string;
  /** Only what was asked of the work; absent when nothing was. */
  readonly shape?: WorkShape;
  /** The keys of the tasks that hold its start. */
  readonly blockedBy?: readonly string[];
}

/**
 * The kind picks the variant, so only "free" asks for a text. A text of spaces is trimmed to
 * nothing and refused with the same message as a missing one.
 */
const constraintSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('free'),
    text: z
      .string({ error: 'a free constraint needs its text' })
      .trim()
      .min(1, 'a free constraint needs its text'),
  }),
  z.object({ kind: z.literal('tests-required') }),
  z.object({ kind: z.literal('read-only') }),
]);

/** What every filing says of its work. */
export const filedFields = {
  title: required('title').describe('A few words that name the work.'),
  goal: required('goal').describe('What the work must achieve, with all that its crewmate has to know.'),
  user_words: z
    .string()
    .optional()
    .describe(
      "The captain's own words for this step, word for word. Leave it out when they gave none for it.",
    ),
  repo_id: optionalText.describe('The project folder that the work is in, by its repo_id.'),
  blocked_by: z
    .array(z.string().trim())
    .optional()
    .describe('The keys of the tasks that must close first. An empty list says that it waits for none.'),
  constraints: z
    .array(constraintSchema)
    .optional()
    .describe('Bounds on the work. An investigation is "read-only"; a "free" one says its bound in text.'),
  result_schema: wholeValue
    .optional()
    .describe('A JSON Schema, with an object at its root, that the reported result must fit.'),
};

/**
 * The output type, after trimming and transforms: a blank repo_id is already undefined here.
 */
type FiledFields = z.output<z.ZodObject<typeof filedFields>>;

/** The filing as the intake takes it, without whatever the call left out. */
export function filedWork(
  { title, goal, user_words, repo_id, blocked_by, constraints, result_schema }: FiledFields,
  { shape = {}, ...intent }: { readonly shape?: WorkShape } & Pick<SpawnIntent, 'kind' | 'deliveryNote'>,
): FiledWork {
  // The call's result_schema comes after the spread, so it replaces one that shape carries. With
  // neither shape nor result_schema this has no keys, and the filing gets no shape at all.
  const asked = givenFields({ ...shape, result_schema });
  return givenFields({
    title,
    intent: givenFields({ goal, userWords: user_words ?? '', constraints, ...intent }),
    repoId: repo_id,
    blockedBy: blocked_by,
    shape: Object.keys(asked).length > 0 ? asked : undefined,
  });
}
