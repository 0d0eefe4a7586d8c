import type { TaskGate } from '../../shared/records/task.ts';
import type { TaskService } from './taskService.ts';

const PREFIX = 'forge-sign-in:';

/** What holds a task until the captain signs in to a code host. */
export function signInGate({ host, place }: { readonly host: string; readonly place: string }): TaskGate {
  return { kind: 'captain', ref: PREFIX + host, reason: `waiting for ${place} sign-in` };
}

/** Whether a task waits until the captain signs in to a code host. */
function isSignInGate(gate: TaskGate | null): boolean {
  return gate?.kind === 'captain' && gate.ref?.startsWith(PREFIX) === true;
}

/** Lets go of every task that waits for the sign-in to this host. */
export function liftSignInGates(tasks: Pick<TaskService, 'listLive' | 'placement'>, host: string): void {
  const waiting = tasks
    .listLive()
    .filter(({ hold }) => isSignInGate(hold) && hold?.ref?.toLowerCase() === PREFIX + host);
  for (const { id } of waiting) tasks.placement.setHold(id, null);
}
