export const STEERWRIGHT_RECIPIENT = 'steerwright';
/** Retired: what it still holds moves to the steerwright's lane at the start. */
export const SUPERVISION_RECIPIENT = 'supervision';

/**
 * The lanes that a service reads itself; a service that needs one adds its name. Every other lane is a task's, by the
 * task's id, and a sweep empties it when there is no such task.
 */
export const SERVICE_RECIPIENTS: ReadonlySet<string> = new Set([
  STEERWRIGHT_RECIPIENT,
  SUPERVISION_RECIPIENT,
]);
