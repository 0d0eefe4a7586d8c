// Waits for whoever reads a change's checks.

import type { ForgeCheckState } from '../../shared/forge/forgeKinds.ts';
import type { ForgeCheck } from './forge.ts';

/** A check's state in a tool's words. */
export function describeCheckState(
  check: Pick<ForgeCheck, 'state' | 'manual' | 'failureAllowed' | 'status'>,
): string {
  if (check.manual) return 'manual / waiting for a person to start it';
  if (check.failureAllowed) {
    return `completed / ${check.status ? `${check.status}, ` : ''}allowed to fail, so it holds nothing`;
  }
  return check.state === 'pending' ? 'in_progress / -' : `completed / ${check.state}`;
}

/** Whether the state counts against the change. One that was cancelled said nothing about it, but let nothing pass. */
export function isRedCheckState(state: ForgeCheckState): boolean {
  return state === 'failure' || state === 'cancelled';
}
