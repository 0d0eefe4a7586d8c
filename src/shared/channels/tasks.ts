import { z } from 'zod';
import { CONVERSE_TEXT_MAX_CHARS } from '../cards/limits.ts';
import { limitedText } from '../common/limitedText.ts';
import { turnImagesSchema } from '../records/attachment.ts';
import {
  crewCallWholeSchema,
  crewLiveSchema,
  crewPageAskSchema,
  crewPageSchema,
} from '../records/crewTranscript.ts';
import { TASK_STATUSES } from '../records/task.ts';
import { taskBoardPushSchema, taskBoardSchema, taskViewSchema } from '../records/taskBoard.ts';
import { taskDetailSchema } from '../records/taskDetail.ts';
import { taskOriginLineSchema } from '../records/taskOrigin.ts';
import { TASK_OPERATIONS } from '../taskWords/taskMoves.ts';
import { idSchema, noArguments, okSchema } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/** The most task keys that one request names. */
export const TASK_KEYS_PER_READ = 200;
/** The most tasks of one kind that the review of a drop names. */
const TASKS_PER_REVIEW = 1_000;

const PANEL_ID_LIMIT = 200;
const reviewed = z.array(idSchema).max(TASKS_PER_REVIEW);

/** What dropping a task takes along and touches, by id, as the captain saw it when they said yes. */
export const dropReviewSchema = z.strictObject({ parts: reviewed, waiting: reviewed, underway: reviewed });

/** Whether it was done, and what stood in the way. */
const crewAnswerSchema = z.object({ ok: z.boolean(), text: z.string().optional() });

export const TASK_SEARCH_MAX_CHARS = 500;

export const taskRequests = {
  /** How many crewmates are at work, how many rest, and how much work waits for one. */
  'amx:crew:counts': {
    request: noArguments,
    response: z.object({ working: z.int(), idle: z.int(), queued: z.int() }),
    ...viewsRead,
  },
  'amx:tasks:board': { request: noArguments, response: taskBoardSchema, ...viewsRead },
  /** One task's whole record, by its id or its key; null when there is none. */
  'amx:tasks:detail': { request: z.tuple([idSchema]), response: taskDetailSchema.nullable(), ...viewsRead },
  /** Closed work that the board no longer holds. */
  'amx:tasks:search': {
    request: z.tuple([z.string().max(TASK_SEARCH_MAX_CHARS)]),
    response: z.array(taskViewSchema),
    ...viewsRead,
  },
  /** The captain's words or whatever else led to a task; null where nothing is known. */
  'amx:tasks:origin': {
    request: z.tuple([idSchema]),
    response: taskOriginLineSchema.nullable(),
    ...viewsRead,
  },
  /** The captain looked at a task's record. */
  'amx:tasks:opened': { request: z.tuple([idSchema]), response: okSchema, ...viewsChange },
  /** What task keys name, for whoever links them. */
  'amx:tasks:keys': {
    request: z.tuple([z.array(z.string().max(64)).max(TASK_KEYS_PER_READ)]),
    response: z.array(
      z.object({ key: z.string(), id: z.string(), title: z.string(), status: z.enum(TASK_STATUSES) }),
    ),
    ...viewsRead,
  },
  /** What a task's crewmate said and did, a stretch at a time. A task that is gone has none. */
  'amx:tasks:transcript': {
    request: z.tuple([idSchema, crewPageAskSchema.nullish()]),
    response: crewPageSchema,
    ...viewsRead,
  },
  /** What a task's crewmate is writing now. */
  'amx:tasks:live-text': {
    request: z.tuple([idSchema, z.number().nullable()]),
    response: crewLiveSchema,
    ...viewsRead,
  },
  /** The whole of a call, by the reference of its result; null once its conversation is gone. */
  'amx:tasks:call': {
    request: z.tuple([idSchema, z.string().min(1)]),
    response: crewCallWholeSchema.nullable(),
    ...viewsRead,
  },
  /** Brings a line of the captain's to a task's crewmate. Answers why, where it can't be. */
  'amx:task:steer': {
    request: z.tuple([
      idSchema,
      limitedText('text', CONVERSE_TEXT_MAX_CHARS),
      z.strictObject({ images: turnImagesSchema.optional() }).nullish(),
    ]),
    response: crewAnswerSchema,
    ...viewsChange,
  },
  /** Stops the turn that a task's crewmate is in. */
  'amx:task:interrupt': { request: z.tuple([idSchema]), response: crewAnswerSchema, ...viewsChange },
  /** Does one thing with a task, named by its id or its key. Answers why, where it can't be done. */
  'amx:task:run': {
    request: z.tuple([
      idSchema,
      z.enum(TASK_OPERATIONS),
      dropReviewSchema.nullish(),
      z.strictObject({ panel: z.string().min(1).max(PANEL_ID_LIMIT).optional() }).nullish(),
    ]),
    response: crewAnswerSchema,
    ...viewsChange,
  },
  /** Puts a task at the top of Tasks, or back. */
  'amx:task:pin': { request: z.tuple([idSchema, z.boolean()]), response: okSchema, ...viewsChange },
  /** Shows the record of a task, named by its id or its key, in the window. */
  'amx:tasks:show': {
    request: z.tuple([idSchema]),
    response: z.object({ id: z.string(), key: z.string(), title: z.string() }),
    ...viewsChange,
  },
} as const satisfies RequestDeclarations;

export const taskPushes = {
  /** The whole board, or what changed of it. */
  'amx:tasks:board': { payload: taskBoardPushSchema, surface: 'core' },
} as const satisfies PushDeclarations;
