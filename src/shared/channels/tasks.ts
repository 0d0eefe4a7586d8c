import { z } from 'zod';
import { TASK_STATUSES } from '../records/task.ts';
import { taskBoardPushSchema, taskBoardSchema } from '../records/taskBoard.ts';
import { idSchema, noArguments } from './common.ts';
import { type PushDeclarations, type RequestDeclarations, viewsChange, viewsRead } from './declaration.ts';

/** The most task keys that one request names. */
export const TASK_KEYS_PER_READ = 200;

export const taskRequests = {
  'amx:tasks:board': { request: noArguments, response: taskBoardSchema, ...viewsRead },
  /** What task keys name, for whoever links them. */
  'amx:tasks:keys': {
    request: z.tuple([z.array(z.string().max(64)).max(TASK_KEYS_PER_READ)]),
    response: z.array(
      z.object({ key: z.string(), id: z.string(), title: z.string(), status: z.enum(TASK_STATUSES) }),
    ),
    ...viewsRead,
  },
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
