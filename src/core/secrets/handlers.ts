/*
 * Answers the app's messages about secrets by handing each one to the service that owns the
 * matter. What concerns a paired device is tied to the connection that the message came over,
 * which is read from the current actor and not from the message.
 */
import { currentActor } from '../actor.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { SecretsArea } from './createSecrets.ts';

export function secretHandlers({ secrets }: Pick<SecretsArea, 'secrets'>) {
  const { settings, asks, brings, approvers } = secrets;
  return handlers({
    'amx:secrets:view': () => settings.view(),
    'amx:secrets:action': (action) => settings.act(action),
    'amx:secrets:put': (input) => settings.put(input),
    'amx:secrets:history': () => settings.exportHistory(),
    'amx:secrets:approvals': async (device) =>
      device === askingDevice() ? approvers.approvals(device) : { waiting: [] },
    'amx:secrets:decide': async (decision) => {
      // An offer carries no device to compare. A decision on a use goes on only where it names the
      // asking device; otherwise nothing is decided, and the answer is the same.
      if ('offer' in decision) asks.decide(decision.offer);
      else if (decision.device === askingDevice())
        await approvers.decideRemotely(decision.device, decision.request, decision.decision);
      return { ok: true };
    },
    'amx:secrets:enroll': (offer) => approvers.enroll(offer, askingDevice()),
    'amx:secrets:keep': (keep) => asks.keep(keep),
    'amx:secrets:bring': async (picks) => {
      await brings.bringInto(picks);
      return { ok: true };
    },
  });
}

/** The paired device that asks, by the connection that it asks over: what it says of itself counts for nothing. */
function askingDevice(): string | undefined {
  const actor = currentActor();
  return actor?.kind === 'captain' && 'view' in actor ? actor.view : undefined;
}
