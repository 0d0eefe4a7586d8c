/*
 * Puts a check's state into words, where waiting for a person comes before being allowed to fail,
 * and that before the plain state.
 */
import type { ChangeCheck } from '../../shared/records/changeChecks.ts';

/** A check's state in a tool's words. */
export function describeCheckState(
  check: Pick<ChangeCheck, 'state' | 'manual' | 'failureAllowed' | 'status'>,
): string {
  if (check.manual) return 'manual / waiting for a person to start it';
  if (check.failureAllowed) {
    return `completed / ${check.status ? `${check.status}, ` : ''}allowed to fail, so it holds nothing`;
  }
  return check.state === 'pending' ? 'in_progress / -' : `completed / ${check.state}`;
}
