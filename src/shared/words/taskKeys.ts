/** A task as running text names it: its project's key, a hyphen and a number. */
export const TASK_KEY = /\b([A-Z0-9]+-[1-9]\d*)\b/;

const EVERY_KEY = new RegExp(TASK_KEY, 'g');

/** What may be keys of tasks in a text, in its order, and where each stands. */
export function taskKeysIn(text: string): readonly { readonly key: string; readonly at: number }[] {
  return [...text.matchAll(EVERY_KEY)].map(({ 0: key, index }) => ({ key, at: index }));
}
