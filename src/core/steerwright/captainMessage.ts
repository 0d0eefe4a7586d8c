import type { Card } from '../../shared/cards/card.ts';
import type { CardNote } from '../../shared/cards/notes.ts';
import type { TurnImage } from '../../shared/records/attachment.ts';
import type { Through } from '../../shared/records/through.ts';
import type { MessageFile } from '../attachments/composerTurn.ts';
import type { MessagePlace } from './context/facts.ts';

/** A message of the captain, as it is accepted. */
export interface CaptainMessage extends MessagePlace {
  /** The words with pasted files folded in. */
  readonly text: string;
  /** The typed words alone. */
  readonly captainText?: string;
  readonly images?: readonly TurnImage[] | undefined;
  readonly messageFiles?: readonly MessageFile[];
  /** The parts of the card on screen that the captain pointed at. */
  readonly notes?: readonly CardNote[] | undefined;
  /** The captain's newest message, which this one is to take the place of. */
  readonly replaces?: string | undefined;
  readonly through?: Through;
  /** The line of a card's thread that the message is. */
  readonly under?: { readonly cardId: string; readonly line: number };
}

/** The captain's words under a card, which the steerwright answers. */
export interface CardReply
  extends Required<Pick<CaptainMessage, 'text' | 'captainText' | 'messageFiles'>>,
    Pick<CaptainMessage, 'images' | 'notes' | 'through'> {
  readonly card: Pick<Card, 'id' | 'taskId'>;
}
