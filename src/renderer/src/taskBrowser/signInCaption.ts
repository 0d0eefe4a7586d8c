/*
 * Picks one caption about sign-ins for an open page, testing `kept` first, then who has control,
 * then the first saved site.
 */
import type { TaskBrowserFact } from '../../../shared/browser/taskBrowser.ts';
import {
  taskBrowserCaptainCaption,
  taskBrowserOwnCaption,
  taskBrowserReturnedCaption,
  taskBrowserSignInCaption,
} from '../../../shared/i18n/messages.ts';

/** Which of the captain's sign-ins a task's page has. */
export function signInCaption({
  kept,
  control,
  saved: [site] = [],
}: Pick<Extract<TaskBrowserFact, { state: 'open' }>, 'kept' | 'control' | 'saved'>): string {
  if (!kept) return taskBrowserOwnCaption();
  if (control === 'captain') return taskBrowserCaptainCaption();
  // Only the first saved site is named; an empty or absent list gives the returned caption.
  return site === undefined ? taskBrowserReturnedCaption() : taskBrowserSignInCaption({ site });
}
