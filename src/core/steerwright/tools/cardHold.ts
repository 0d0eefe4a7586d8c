import type { Card } from '../../../shared/cards/card.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { asksAbout } from '../../cards/steerwrightQuestion.ts';
import type { SteerwrightTurn } from '../turn.ts';

/** What a turn without the captain's words may not do while a card of the steerwright's still asks them about the task. */
const HELD = {
  start: 'Not started',
  'when-ready': 'Not set to start when ready',
  'last-wait': 'Wait not removed',
} as const;

/**
 * Why the task must wait for the captain's choice, in words; nothing when no card holds it or the captain spoke in the
 * turn. A choice on another card is no word about this one.
 */
export function cardHold(
  act: keyof typeof HELD,
  { id }: Pick<TaskRecord, 'id'>,
  turn: Pick<SteerwrightTurn, 'typedByNow'>,
  cards: { snapshot(): readonly Card[] },
): string | undefined {
  if (turn.typedByNow.length > 0) return undefined;
  const card = cards.snapshot().find((one) => asksAbout(one, id));
  return (
    card &&
    `${HELD[act]}: your open card "${card.title}" (${card.id}) still asks the captain about this task. Soft hold card-question: it passes with their choice on that card, or on a turn in which they ask for it themselves.`
  );
}
