import { shellStore } from '../state/shell.ts';
import { CardGlyph } from './CardGlyph.tsx';

export interface CardTileProps {
  readonly card: { readonly id: string; readonly title: string };
  /** A quiet line about the card. */
  readonly fact?: string | undefined;
}

/** A card of the conversation; a press brings it forward. */
export function CardTile({ card, fact }: CardTileProps) {
  return (
    <button
      type="button"
      className="conversation-card"
      onClick={() => shellStore.getState().openCardFromConversation(card.id)}
    >
      <CardGlyph />
      <span className="conversation-card-title" dir="auto">
        {card.title}
      </span>
      {fact && <span className="conversation-card-fact">{fact}</span>}
    </button>
  );
}
