import type { CardAction } from '../../shared/cards/actions.ts';
import type { SecretForm } from '../../shared/cards/secretForm.ts';
import type { CardWords } from '../../shared/cards/words.ts';
import type { ClickOwner } from './cardClick.ts';

/** A button of a card of the app's. */
export interface HostCardAction extends Omit<CardAction, 'label' | 'labelSaid'> {
  readonly label: CardWords;
  /** What a click does, where no `effect` says it. */
  readonly press?: ClickOwner;
}

/**
 * A card of the app's, declared whole beside whoever raises it with `hostCards.raiseHostCard`. `cardActions.serves` has
 * it at each start, so that the buttons also work on a card that an earlier run raised.
 */
export interface HostCard {
  readonly id: string;
  readonly taskId?: string;
  readonly title: CardWords;
  /** The author line. */
  readonly meta: string;
  /** Markup: the app's words as `saidMark` makes them, and everybody else's escaped. */
  readonly body: string;
  readonly actions: readonly HostCardAction[];
  /** The task's crewmate answers what the captain writes under it. */
  readonly answeredBy?: 'crewmate';
  readonly secretForm?: SecretForm;
}
