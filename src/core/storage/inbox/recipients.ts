export const STEERWRIGHT_RECIPIENT = 'steerwright';
/** Retired: what it still holds moves to the steerwright's lane at the start. */
export const SUPERVISION_RECIPIENT = 'supervision';
/** What the captain wrote, until it was looked at for a correction. */
export const CORRECTION_QUESTIONS = 'correction-questions';
/** Corrections that are offered to the captain and kept. */
export const CORRECTION_CASES = 'correction-cases';

/**
 * The lanes that a service reads itself; a service that needs one adds its name. Every other lane is a task's, by the
 * task's id, and a sweep empties it when there is no such task.
 */
export const SERVICE_RECIPIENTS: ReadonlySet<string> = new Set([
  STEERWRIGHT_RECIPIENT,
  SUPERVISION_RECIPIENT,
  CORRECTION_QUESTIONS,
  CORRECTION_CASES,
]);
