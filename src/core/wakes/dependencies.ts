/*
 * Tells a crewmate what became of a task that its own work waits for or is built on. A builder
 * takes task records, reduces each to a handle and a title, and adds a once key made from task ids
 * and, where the version matters, its head. The entry of the same kind then words those facts, so
 * a changed field has to be changed in both the builder and the entry.
 */
import { z } from 'zod';
import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import { kindWords } from './kindWords.ts';
import type { TypedWake } from './wake.ts';

/**
 * The key here is the handle that nameOf gets from taskHandle, not the record's own key field
 * copied over.
 */
const dependency = z.object({ key: z.string(), title: z.string() });
type NamedTask = Pick<TaskRecord, 'id' | 'key' | 'title'>;

/**
 * Facts of a closed dependency. The optional ones are left out by the builder when there is
 * nothing to tell, and the wording then skips their part.
 */
const closed = {
  dependency: dependency.extend({
    /** What its change is called, such as "#12". */
    pullRequest: z.string().optional(),
  }),
  closed: z.enum(['done', 'dropped']),
  /** "baseline": the checks waited on its fix of what all changes are built on. */
  wait: z.enum(['blocks', 'baseline']),
  /** The keys of the tasks whose waits it had taken over. */
  carried: z.array(z.string()).readonly().optional(),
};

/** What becomes of the work that a crewmate's own is built on, or waits for. */
export const DEPENDENCY_WORDS = {
  'dependency-closed': kindWords(closed, ({ dependency, closed, wait, carried = [] }) => {
    // Starts with its own comma because it is set right behind the outcome: a done task with
    // change "#12" reads "is done, with #12."
    const change = dependency.pullRequest === undefined ? '' : `, with ${dependency.pullRequest}`;
    // Begins with a space, so that the sentence can vanish without leaving a double one.
    const also = carried.length === 0 ? '' : ` It had taken over the work of ${carried.join(', ')}.`;
    const waited = wait === 'baseline' ? 'your checks waited for' : 'your task waited for';
    // Only a done task has something to take in. A dropped one sends the crewmate to look for
    // another way.
    const next =
      closed === 'done'
        ? 'Take in what it changed and carry on.'
        : 'What you waited for will not come from it: find another way on, or report what you need.';
    return `${named(dependency)}, which ${waited}, is ${closed}${change}.${also} ${next}`;
  }),
  'wait-moved': kindWords(
    { dependency, replaced: dependency },
    ({ dependency, replaced }) =>
      `${named(dependency)} took the place of ${named(replaced)}, so your task waits for it now. You are told when it closes.`,
  ),
  'base-moved': kindWords(
    { dependency, head: z.string() },
    ({ dependency, head }) =>
      `The change of ${named(dependency)}, which yours is built on, moved to ${head.slice(0, 7)}. Bring your branch up to it before you go on.`,
  ),
  'base-closed-unmerged': kindWords(
    { dependency },
    ({ dependency }) =>
      `${named(dependency)}, which your change is built on, closed without being merged. Build yours on the project's own branch, or report what you need of it.`,
  ),
  'base-approval-ended': kindWords(
    { dependency, reason: z.string().optional() },
    ({ dependency, reason }) =>
      `The approval of ${named(dependency)}, which your change is built on, ended${reason === undefined ? '' : `: ${reason}`}. Its version may still change. Go on with what doesn't depend on that.`,
  ),
  'merge-line': kindWords(
    { dependency },
    ({ dependency }) =>
      `${named(dependency)}, which your change is built on, is approved and waits in line to be merged. Yours can follow once it is in.`,
  ),
};

/**
 * These keys are exported, so other code can name the same wake without building it. Changing
 * their form changes the key for both sides.
 */
export const dependencyClosedOnce = (id: string) => `dependency-closed:${id}`;
/**
 * Order counts: the replaced task comes first and the one that took its place second.
 */
export const waitMovedOnce = (oldId: string, newId: string) => `wait-moved:${oldId}:${newId}`;
export const baseClosedUnmergedOnce = (id: string) => `base-closed-unmerged:${id}`;
/**
 * Holds the head as well, so the same task in line with another version gets a key of its own.
 */
export const mergeLineOnce = (id: string, head: string) => `merge-line:${id}:${head}`;

/** Every close but one as done is told as dropped. */
export function dependencyClosedWake(
  task: NamedTask & Pick<TaskRecord, 'status' | 'delivery'>,
  wait: 'blocks' | 'baseline',
  carried: readonly string[] = [],
): TypedWake {
  // Undefined when the task has no delivery, and the field is then left off the facts below.
  const pullRequest = task.delivery?.changeLabel;
  return {
    facts: {
      kind: 'dependency-closed',
      dependency: { ...nameOf(task), ...(pullRequest !== undefined && { pullRequest }) },
      closed: task.status === 'done' ? 'done' : 'dropped',
      wait,
      ...(carried.length > 0 && { carried }),
    },
    once: dependencyClosedOnce(task.id),
  };
}

/**
 * Mind the turn: the first argument is the task that was replaced, while the dependency in the
 * facts is the new one, which the crewmate waits for from now on.
 */
export function waitMovedWake(replaced: NamedTask, by: NamedTask): TypedWake {
  return {
    facts: { kind: 'wait-moved', dependency: nameOf(by), replaced: nameOf(replaced) },
    once: waitMovedOnce(replaced.id, by.id),
  };
}

/**
 * The head is kept whole in the facts and in the key, so each move to another version has its own
 * key. Only the wording shortens it to seven characters.
 */
export function baseMovedWake(base: NamedTask, head: string): TypedWake {
  return {
    facts: { kind: 'base-moved', dependency: nameOf(base), head },
    once: `base-moved:${base.id}:${head}`,
  };
}

/**
 * Keyed by the task alone, as no version appears in this message.
 */
export function baseClosedUnmergedWake(base: NamedTask): TypedWake {
  return {
    facts: { kind: 'base-closed-unmerged', dependency: nameOf(base) },
    once: baseClosedUnmergedOnce(base.id),
  };
}

/** `head` is the version whose approval ended. */
export function baseApprovalEndedWake(base: NamedTask, head: string, reason?: string): TypedWake {
  // The reason is not part of the key: two ends of the same version's approval share one key even
  // when their reasons differ.
  return {
    facts: { kind: 'base-approval-ended', dependency: nameOf(base), reason },
    once: `base-approval-ended:${base.id}:${head}`,
  };
}

/**
 * The head goes into the key alone, since the facts of this kind have no place for it and the text
 * doesn't show it.
 */
export function mergeLineWake(base: NamedTask, head: string): TypedWake {
  return { facts: { kind: 'merge-line', dependency: nameOf(base) }, once: mergeLineOnce(base.id, head) };
}

/**
 * Drops the id, which the messages don't show. Builders therefore have to take it from the record
 * itself for their once keys.
 */
function nameOf(task: NamedTask): z.infer<typeof dependency> {
  return { key: taskHandle(task), title: task.title };
}

/**
 * One form for all messages here, such as AB-4 "Parser", so a task reads the same in each of them.
 */
function named({ key, title }: z.infer<typeof dependency>): string {
  return `${key} "${title}"`;
}
