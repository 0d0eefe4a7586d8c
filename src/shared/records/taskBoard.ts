import { z } from 'zod';
import { projectViewSchema } from './repo.ts';
import { CLOSE_REASONS, START_POLICIES, TASK_ACTIVITIES, TASK_KINDS, TASK_STATUSES } from './task.ts';
import { taskDeliverySchema } from './taskDelivery.ts';
import { TASK_LINK_TYPES } from './taskLink.ts';
import { taskTagViewSchema } from './taskTags.ts';
import { workPostureSchema } from './workPosture.ts';

const id = z.string().nullable();
const time = z.number().nullable();

/** How long a closed task stays on the board. */
export const BOARD_RECENT_MS = 7 * 24 * 60 * 60_000;

/** One task as lists show it. A field that nobody fills yet is absent. */
export const taskViewSchema = z.looseObject({
  id: z.string(),
  key: z.string(),
  projectId: z.string(),
  parentId: id,
  kind: z.enum(TASK_KINDS),
  title: z.string(),
  goal: z.string().nullable(),
  priority: z.number(),
  status: z.enum(TASK_STATUSES),
  activity: z.enum(TASK_ACTIVITIES).nullable(),
  closedReason: z.enum(CLOSE_REASONS).nullable(),
  startPolicy: z.enum(START_POLICIES),
  flags: z.object({
    /** Waits for other work. */
    blocked: z.boolean(),
    /** Something else holds it, such as a time. */
    held: z.boolean(),
    /** Waits for the captain. */
    needsYou: z.boolean(),
    /** Could start now. */
    ready: z.boolean(),
  }),
  /** The keys of the tasks that it waits for, and of those that wait for it. */
  blockedBy: z.array(z.string()),
  blocks: z.array(z.string()),
  /** Its parts; the closed ones in the order in which they closed. */
  children: z.object({ total: z.int(), closed: z.int(), closedIds: z.array(z.string()) }),
  createdAt: z.number(),
  updatedAt: z.number(),
  startedAt: time,
  closedAt: time,
  pinnedAt: time,
  /** When started work went back to the backlog. */
  backlogSince: time,
  assignee: id,
  /** The provider, a slash and the model's id. */
  model: id,
  /** The slot of the Models table that serves it. */
  tier: z.string().optional(),
  repo: id,
  /** Without its largest parts, which the task's own record has. */
  delivery: taskDeliverySchema.nullable(),
  outcomeSummary: z.string().nullable(),
  /** The card that asks the captain something about it. */
  waitingCardId: id,
  /** An answer of closed or running work that the captain has yet to read. */
  answerNoteId: z.string().optional(),
  /** The card that asks them, while it is put aside. */
  minimizedCardId: z.string().optional(),
  workPosture: workPostureSchema.optional(),
  /** The computer that it runs on; null for this one. */
  executionDeviceId: id,
  /** That computer, while the task isn't closed. */
  place: z
    .object({
      name: z.string(),
      reach: z.enum(['in-reach', 'out-of-reach']),
      updating: z.boolean().optional(),
      noNewWork: z.boolean().optional(),
    })
    .optional(),
  /** The key of the task in whose work a crewmate found it. */
  foundOn: z.string().optional(),
  /** The captain hasn't opened its record since a crewmate filed it. */
  filingNew: z.literal(true).optional(),
  /** The task whose work it reviews. */
  reviewOf: z.string().optional(),
  /** A script does the work, through the tasks that it files. */
  program: z.literal(true).optional(),
  /** For a program, how many of its parts are done and how many there are, dropped ones and reviews left out. */
  programParts: z.object({ done: z.int(), total: z.int() }).optional(),
  tags: z.array(taskTagViewSchema).optional(),
  queueWait: z.object({ line: z.string(), since: z.number() }).optional(),
});
export type TaskView = z.infer<typeof taskViewSchema>;

export const boardLinkSchema = z.object({
  fromId: z.string(),
  toId: z.string(),
  type: z.enum(TASK_LINK_TYPES),
});
export type BoardLink = z.infer<typeof boardLinkSchema>;

/** A project with how many tasks of each kind the board has of it. */
export const boardProjectSchema = projectViewSchema.extend({
  tasks: z.object({ open: z.int(), active: z.int(), closed: z.int() }),
});
export type BoardProject = z.infer<typeof boardProjectSchema>;

/** Every live task, and what closed lately. */
export const taskBoardSchema = z.object({
  /** The newest change that it holds. */
  seq: z.int(),
  at: z.number(),
  projects: z.array(boardProjectSchema),
  tasks: z.array(taskViewSchema),
  links: z.array(boardLinkSchema),
  /** In a board without its closed rows: the ids of those that are missing, by project. */
  closedLeftOut: z.object({ done: z.record(z.string(), z.array(z.string())) }).optional(),
});
export type TaskBoard = z.infer<typeof taskBoardSchema>;

/** What changed of a board between two changes, in whole rows: it fits any board from between them. */
export const taskBoardDeltaSchema = z.object({
  from: z.int(),
  seq: z.int(),
  at: z.number(),
  /** All of them, where one changed. */
  projects: z.array(boardProjectSchema).optional(),
  tasks: z.array(taskViewSchema),
  gone: z.array(z.string()),
  /** Every link of the rows that changed. */
  links: z.array(boardLinkSchema),
});
export type TaskBoardDelta = z.infer<typeof taskBoardDeltaSchema>;

export const taskBoardPushSchema = z.union([taskBoardDeltaSchema, taskBoardSchema]);
export type TaskBoardPush = z.infer<typeof taskBoardPushSchema>;

/** The order of a board's rows. */
export function byFiling(
  one: Pick<TaskView, 'createdAt' | 'id'>,
  other: Pick<TaskView, 'createdAt' | 'id'>,
): number {
  return one.createdAt - other.createdAt || (one.id < other.id ? -1 : one.id > other.id ? 1 : 0);
}

export function byEnds(one: BoardLink, other: BoardLink): number {
  const [a, b] = [linkName(one), linkName(other)];
  return a < b ? -1 : a > b ? 1 : 0;
}

function linkName({ fromId, toId, type }: BoardLink): string {
  return `${fromId}\n${toId}\n${type}`;
}

/**
 * The board after a push. The same board where the push is older than it, and nothing where changes in between are missing:
 * then it has to be read anew.
 */
export function applyTaskBoardPush(board: TaskBoard | undefined, push: TaskBoardPush): TaskBoard | undefined {
  if (!('from' in push)) return board !== undefined && board.seq > push.seq ? board : push;
  if (board === undefined || board.seq < push.from) return undefined;
  return board.seq > push.seq ? board : applyTaskBoardDelta(board, push);
}

export function applyTaskBoardDelta(board: TaskBoard, delta: TaskBoardDelta): TaskBoard {
  const { seq, at, projects = board.projects, tasks, gone, links } = delta;
  const changed = new Set([...tasks.map((task) => task.id), ...gone]);
  const others = board.tasks.filter((task) => !changed.has(task.id));
  const kept = board.links.filter(({ fromId, toId }) => !changed.has(fromId) && !changed.has(toId));
  return {
    seq,
    at,
    projects,
    tasks: [...others, ...tasks].toSorted(byFiling),
    links: [...kept, ...links].toSorted(byEnds),
  };
}
