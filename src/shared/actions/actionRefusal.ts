import type { ActionLine } from './actionLine.ts';
import type { ActionActor } from './actor.ts';

/**
 * Why an actor may not apply a line, or nothing when it may. The captain always may. The steerwright may when it was
 * asked, or on its own judgment where the line allows that, and never where the change takes the captain's own hand.
 */
export function actionRefusal(
  line: Pick<ActionLine, 'tier' | 'offer'>,
  actor: ActionActor,
): string | undefined {
  if (actor.kind === 'captain') return undefined;
  if (actor.evidence === undefined) {
    return "This change needs the captain's asking. Pass the words it rests on as evidence, or ask first.";
  }
  if (line.tier === 'hands' || line.tier === 'yours') {
    return line.offer
      ? "Only the captain's own click can make this change. Offer it as its card."
      : 'This change stays with the captain in Settings. Say where to find it.';
  }
  if (actor.evidence === 'asked' || line.tier === 'judgment') return undefined;
  return "This change isn't yours to judge. Make it once the captain asks, and pass the words as evidence.";
}
