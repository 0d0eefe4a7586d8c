import { z } from 'zod';
import { okSchema } from '../channels/common.ts';
import { cleanedSchema, conversationIdsSchema, dueWordsSchema } from './outsideWords.ts';
import {
  placedPictureSchema,
  placedRosterTaskSchema,
  placedSpecSchema,
  placedStateSchema,
} from './placedSession.ts';
import { commitSchema, type OrderTable, placedFileNameSchema, placedTaskIdSchema } from './placedWork.ts';

const task = placedTaskIdSchema;
const offset = z.int().nonnegative();
/** Base64. */
const data = z.string();

/**
 * Names one order of the home's. Asked again with the same one, also after a restart of either side, it is answered as it was the first
 * time and not carried out again. It names the rows of the task's lane that the order carries, so that a restarted home
 * reads in the events which of them arrived.
 */
export const orderIdSchema = z.string().min(1).max(4096);
const ordered = { orderId: orderIdSchema, task };

/** The folders of a placed task whose files the home copies. `cards` holds the copies of what its cards show. */
export const copiedFolderSchema = z.enum(['sessions', 'evidence', 'cards']);
export type CopiedFolder = z.infer<typeof copiedFolderSchema>;

/**
 * What a home orders of a computer that runs work. An order that doesn't fit is refused whole, and a refusal is a sentence. The
 * link repeats none: after `DeviceOutOfReachError` it may have arrived, and the home asks again at the next contact.
 */
export const workOrders = {
  /**
   * Opens the task's conversation with its working copy, or answers the one that is held: it stays as it is while the spec names no
   * other model, and with `reattach` on whatever model it runs. `needsOpen` answers a `reattach` where nothing is held.
   * `nothingOpened` says in words why there is no conversation: no account for the provider, a project that can't be
   * cloned; nothing half made stays. For a task that was closed there it rejects.
   */
  'amx:session:open': {
    effect: 'change',
    request: z.tuple([z.strictObject({ ...ordered, spec: placedSpecSchema })]),
    response: z.union([
      z.object({ state: placedStateSchema }),
      z.object({ needsOpen: z.literal(true) }),
      z.object({ nothingOpened: z.string() }),
    ]),
  },
  /**
   * Starts the next turn, and answers its number at once; the events tell the rest, from `turn_started` to `turn_ended`. Rejects, and
   * starts nothing, while no conversation is held or another turn runs. Turns are numbered per task, across conversations.
   */
  'amx:session:prompt': {
    effect: 'change',
    request: z.tuple([
      z.strictObject({ ...ordered, text: z.string(), images: z.array(placedPictureSchema).optional() }),
    ]),
    response: z.object({ turn: z.int().positive() }),
  },
  /**
   * Hands words to the running turn. False where none runs: they are the home's again. What a turn was handed and didn't read comes back
   * with its `turn_ended`. `cut`: the run there ended while it handed them over, and nobody knows whether they were read.
   */
  'amx:session:steer': {
    effect: 'change',
    request: z.tuple([
      z.strictObject({ ...ordered, text: z.string(), images: z.array(placedPictureSchema).optional() }),
    ]),
    response: z.object({ delivered: z.boolean(), cut: z.literal(true).optional() }),
  },
  /**
   * Interrupts the running turn, or the client's own continuation, and answers once it has stopped; its end comes as `turn_ended`. With
   * a reason the turn fails with exactly that sentence.
   */
  'amx:session:interrupt': {
    effect: 'change',
    request: z.tuple([z.strictObject({ ...ordered, reason: z.string().optional() })]),
    response: z.object({ interrupted: z.boolean() }),
  },
  /**
   * Ends the task there for good: its conversation, its commands and what it left running. The working copy stays until it is retired.
   * `leftovers` comes with the one close that ended something.
   */
  'amx:session:close': {
    effect: 'change',
    request: z.tuple([
      z.strictObject({
        ...ordered,
        startedAt: z.number().optional(),
        carriedTo: z.strictObject({ task, key: z.string() }).optional(),
      }),
    ]),
    response: z.object({
      ok: z.literal(true),
      leftovers: z.array(z.object({ pid: z.int(), name: z.string(), outcome: z.string() })).optional(),
    }),
  },
  /** Lets go of the conversation: the next open goes on with it. The task stays, and a running turn is cut. */
  'amx:session:let-go': {
    effect: 'change',
    request: z.tuple([z.strictObject(ordered)]),
    response: okSchema,
  },
  /**
   * Takes words from outside out of what that computer keeps of a conversation, and deletes the files that came with them. Nothing
   * is done while somebody works in it: then it answers `waiting`. The home names the conversations that it knows of: a client there
   * can keep them for longer than that computer keeps a closed task.
   */
  'amx:session:clean': {
    effect: 'change',
    request: z.tuple([z.strictObject({ task, due: dueWordsSchema, conversations: conversationIdsSchema })]),
    response: z.object({ cleaned: cleanedSchema }),
  },
  /**
   * What the home's copy of a folder lacks. For each file that it has, it names where its copy ends, and the sha256 of the copy's last
   * `COPIED_END_BYTES` before that. Bytes come from there on, or from 0 where the file was written anew meanwhile: then
   * they replace the copy. An answer holds at most `PLACED_COPY_CHUNK_BYTES`; with `more`, ask again.
   */
  'amx:session:copy': {
    effect: 'read',
    request: z.tuple([
      z.strictObject({
        task,
        folder: copiedFolderSchema.optional(),
        from: z.array(
          z.strictObject({ name: placedFileNameSchema, offset, endDigest: z.string().max(64).optional() }),
        ),
      }),
    ]),
    response: z.object({
      files: z.array(z.object({ name: placedFileNameSchema, offset, size: offset, data })),
      more: z.boolean(),
    }),
  },
  /**
   * Brings a file of the home's there, piece by piece, into the task's working copy or its evidence. It stands under its name once the
   * last piece is there, in place of one that had it.
   */
  'amx:session:bring-file': {
    effect: 'change',
    request: z.tuple([
      z.strictObject({
        task,
        folder: z.enum(['work', 'evidence']),
        name: placedFileNameSchema,
        ...{ offset, size: offset, data },
      }),
    ]),
    response: okSchema,
  },
  /**
   * Asked before that computer's app is replaced. Answers once its turns stand still where nothing of them is lost and the home has
   * all that they told, with the tasks whose turns were stopped for it. New turns wait for the release.
   */
  'amx:session:save-for-update': {
    effect: 'change',
    request: z.tuple([]),
    response: z.object({ stopped: z.array(task) }),
  },
  /**
   * Lets turns begin again, also after the restart. Those of `stopped` are the home's to go on with; those of `withdrawn` go on by
   * themselves. Asked again it answers the same, until the next save.
   */
  'amx:session:release-update': {
    effect: 'change',
    request: z.tuple([]),
    response: z.object({ stopped: z.array(task), withdrawn: z.array(task) }),
  },
  /** Every task that has a folder there, and where that computer keeps their folders and working copies. */
  'amx:session:roster': {
    effect: 'read',
    request: z.tuple([]),
    response: z.object({
      tasksDir: z.string(),
      worktreesDir: z.string(),
      tasks: z.array(placedRosterTaskSchema),
    }),
  },
  /** Rejects where the copy can't be read; without a copy, `present` is false. */
  'amx:working-copy:status': {
    effect: 'read',
    request: z.tuple([z.strictObject({ task })]),
    response: z.object({
      present: z.boolean(),
      /** Null for work without a project. */
      origin: z.string().nullable(),
      checkedOut: z
        .object({
          /** Null while no branch is checked out, as in the middle of a rebase. */
          branch: z.string().nullable(),
          head: commitSchema,
          dirty: z.boolean(),
          /** Not on the project's default branch, as that computer knows it. */
          unlandedCommits: z.int().nonnegative(),
          /** The names that the branch had before, the oldest first. */
          renamedFrom: z.array(z.string()),
        })
        .nullable(),
    }),
  },
  /** What a version changed: since the version it was built on, if it was, else since it left the default branch. */
  'amx:working-copy:revision': {
    effect: 'read',
    request: z.tuple([
      z.strictObject({ task, head: commitSchema.optional(), builtOn: commitSchema.optional() }),
    ]),
    response: z.object({
      headSha: commitSchema,
      changedFiles: z.array(z.string()),
      changeLines: z.object({ base: commitSchema, added: z.int(), deleted: z.int() }),
      builtOn: commitSchema.optional(),
    }),
  },
  /** Saves all that the copy has beyond the project in one commit, and leaves its files as they are; null where there is nothing. */
  'amx:working-copy:keep': {
    effect: 'change',
    request: z.tuple([z.strictObject({ task })]),
    response: z.object({ kept: commitSchema.nullable() }),
  },
  /** Takes the copy away. It rejects, and stays, where it holds more than the kept commit that the home has by now. */
  'amx:working-copy:retire': {
    effect: 'change',
    request: z.tuple([z.strictObject({ task, kept: commitSchema.nullable() })]),
    response: okSchema,
  },
  /**
   * One piece of a git bundle with the task's commits, under `BUNDLED_REF` whatever its branch is called. It leaves out what that
   * computer knows of the project's origin, and what can be reached from `has`, as far as it knows those; with `whole` it
   * leaves out nothing. Ask from offset 0 until `size`, with the `head` of the first answer, so that all pieces are of one
   * bundle. Size 0 says that the head brings no commits of its own. Null: there is no such work.
   */
  'amx:working-copy:read': {
    effect: 'read',
    request: z.tuple([
      z.strictObject({
        task,
        of: z.enum(['branch', 'kept']),
        has: z.array(commitSchema).max(64).optional(),
        whole: z.literal(true).optional(),
        head: commitSchema.optional(),
        offset,
      }),
    ]),
    response: z.object({ head: commitSchema.nullable(), size: offset, data }),
  },
  /**
   * Brings commits of the home's there, as a git bundle in pieces: before an open whose `base` the project's origin doesn't have, and for
   * all work without a project, which begins at the home's own main branch.
   */
  'amx:working-copy:bring': {
    effect: 'change',
    request: z.tuple([z.strictObject({ task, offset, size: offset, data })]),
    response: okSchema,
  },
} as const satisfies OrderTable;

/** The one ref of a bundle that crosses. */
export const BUNDLED_REF = 'refs/ambrovex/bundled';

export type WorkOrderChannel = keyof typeof workOrders;
export type WorkOrderRequest<Channel extends WorkOrderChannel> = z.output<
  (typeof workOrders)[Channel]['request']
>;
export type WorkOrderResponse<Channel extends WorkOrderChannel> = z.output<
  (typeof workOrders)[Channel]['response']
>;

// Waits for crewmates on other computers.
export const WORK_ORDER_CHANNELS = Object.keys(workOrders) as readonly WorkOrderChannel[];

export function isWorkOrderChannel(channel: string): channel is WorkOrderChannel {
  return Object.hasOwn(workOrders, channel);
}
