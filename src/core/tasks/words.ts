import { type TaskRecord, taskHandle, titleAndKey } from '../../shared/records/task.ts';
import type { TaskLinkType } from '../../shared/records/taskLink.ts';

/*
 * The lines of a task's timeline and the sentences of refusals. Both are served to models as they stand, so they are
 * plain English.
 */

type Named = Pick<TaskRecord, 'id' | 'key' | 'title'>;

/** What the task that a link's line stands on says of the other end. */
export const LINKED_WORDS: Readonly<Record<TaskLinkType, (other: Named) => string>> = {
  blocks: (blocker) => `waits for ${titleAndKey(blocker)}`,
  'discovered-from': (origin) => `found on ${titleAndKey(origin)}`,
  'replaced-by': (replaced) => `replaces ${titleAndKey(replaced)}`,
  related: (other) => `related to ${titleAndKey(other)}`,
};

export const UNLINKED_WORDS: Readonly<Record<TaskLinkType, (other: Named) => string>> = {
  blocks: (blocker) => `no longer blocked by "${blocker.title}"`,
  'discovered-from': (origin) => `no longer found on "${origin.title}"`,
  'replaced-by': (replaced) => `no longer replaces "${replaced.title}"`,
  related: (other) => `no longer related to "${other.title}"`,
};

/** Tasks in the order in which each waits for the next. */
export function circleWords(tasks: readonly Pick<TaskRecord, 'id' | 'key'>[]): string {
  return tasks.map(taskHandle).join(' → ');
}

export function circleRefusal(blocker: Named, waiter: Named, circle: string): string {
  return `${titleAndKey(waiter)} can't wait for ${titleAndKey(blocker)}: the link would close a cycle, ${circle}.`;
}

export function openPartsRefusal(parent: Named, parts: readonly Named[]): string {
  const open = parts.map((part) => `${taskHandle(part)} "${part.title}"`).join(', ');
  return `Cannot close ${taskHandle(parent)} while its child is still open: ${open}.`;
}

export function openBlockerRefusal(waiter: Named, blocker: Named): string {
  return `${taskHandle(waiter)} waits for ${taskHandle(blocker)} "${blocker.title}", which is still open.`;
}
