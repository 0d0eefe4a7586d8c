// What the command and the app both name. The command starts in a moment because no schema comes with it.

/** The buttons of a task's record, by the word that the command gives each. */
export const TASK_BUTTONS = {
  start: 'start-task',
  stop: 'stop-task',
  continue: 'continue-task',
  drop: 'drop-task',
  queue: 'queue-task',
  unqueue: 'unqueue-task',
} as const;
export type TaskButton = keyof typeof TASK_BUTTONS;

export const TASK_LANES = ['waiting', 'working', 'queued', 'backlog', 'done'] as const;
/** What can be printed of each task of a list, in this order. */
export const TASK_FIELDS = [
  'key',
  'title',
  'lane',
  'status',
  'project',
  'goal',
  'priority',
  'crewmate',
  'model',
  'computer',
  'waitsFor',
  'card',
  'outcome',
  'created',
  'updated',
  'closed',
] as const;
export type TaskField = (typeof TASK_FIELDS)[number];

/** How long `say --wait` waits by default, and at most: a command is often given a minute. */
export const SAY_SECONDS = 45;
