/*
 * Connects the service to the agent's turns and to the app's end, then starts it. Each finished
 * turn becomes an event that tells only whether the captain triggered it and whether it failed.
 */
import type { Listeners } from '../common/listeners.ts';
import type { SteerwrightTurnOutcome } from '../steerwright/agent.ts';
import type { SharingService } from './sharingService.ts';

/** An event that is on its way holds up the app's end for no longer. */
const LAST_EVENTS_MS = 1_000;

export interface StartedSharing {
  readonly sharing: SharingService;
  readonly steerwrightTurns: Pick<Listeners<[outcome: SteerwrightTurnOutcome]>, 'subscribe'>;
  readonly closing: AsyncDisposableStack;
}

export function startSharing({ sharing, steerwrightTurns, closing }: StartedSharing): void {
  closing.defer(() => sharing.close(LAST_EVENTS_MS));
  // The stack unwinds in reverse, so the subscription's cleanup runs before the service closes.
  closing.defer(
    steerwrightTurns.subscribe(({ trigger, failed }) =>
      sharing.record('main_agent_turn_end', {
        trigger: trigger === 'captain' ? 'captain' : 'operational',
        failed,
      }),
    ),
  );
  sharing.start();
}
