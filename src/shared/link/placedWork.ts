import { z } from 'zod';

/** The only task ids that a computer takes which runs work: each names a folder there. */
export const placedTaskIdSchema = z.string().regex(/^[\w-]{1,64}$/);

/** Names one call. Asked again, it has the same id, so that the home answers as it did the first time. */
export const workCallIdSchema = z.string().min(1).max(128);

/** A commit, in either length. */
export const commitSchema = z.string().regex(/^[0-9a-f]{40}(?:[0-9a-f]{24})?$/);

/** The largest piece in which a file or a bundle crosses. */
export const PLACED_COPY_CHUNK_BYTES = 1024 * 1024;

/** How much of a copied file's end its digest covers. */
export const COPIED_END_BYTES = 4096;

/** A file below a folder that both sides know: plain segments joined by "/", so that none leads out of it. */
export const placedFileNameSchema = z
  .string()
  .max(1024)
  .regex(/^(?!\.{1,2}(?:\/|$))[^/\\]+(?:\/(?!\.{1,2}(?:\/|$))[^/\\]+)*$/);

/** The exact commit that a working copy starts at, or moves on to. */
export const workingCopyBaseSchema = z.strictObject({
  /** The task whose commit it is, where that works on the same computer. Any other commit is brought there first. */
  task: placedTaskIdSchema.optional(),
  headSha: commitSchema,
  /** The last one that this copy was given: no other commits are ever replaced. */
  previousHead: commitSchema.optional(),
});
export type WorkingCopyBase = Readonly<z.infer<typeof workingCopyBaseSchema>>;

/** The arguments of a request by a computer that runs work: whose work it is, which call, and its own fields. */
export function asked<Fields extends z.core.$ZodLooseShape>(fields: Fields) {
  return z.tuple([z.strictObject({ task: placedTaskIdSchema, callId: workCallIdSchema, ...fields })]);
}

/** What a home orders of another computer, by channel. */
export type OrderTable = Readonly<
  Record<
    `amx:${string}`,
    { readonly effect: 'read' | 'change'; readonly request: z.ZodTuple; readonly response: z.ZodType }
  >
>;

/** Where a computer keeps what belongs to one task of another home. */
export function placedTaskFolders(tasks: string, task: string, worktrees?: string) {
  if (!placedTaskIdSchema.safeParse(task).success) throw new Error(`No task is named ${task}.`);
  const root = `${tasks}/${task}`;
  return {
    root,
    work: worktrees === undefined ? `${root}/work` : `${worktrees}/${task}`,
    sessions: `${root}/sessions`,
    cards: `${root}/cards`,
    cardBodies: `${root}/card-bodies`,
    sourceCards: `${root}/source-cards`,
    evidence: `${root}/evidence`,
    temp: `${root}/temp`,
  };
}
