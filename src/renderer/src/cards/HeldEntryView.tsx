import { useEffect } from 'react';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import { cardViewNotBuilt, cardViewView } from '../../../shared/i18n/messages.ts';
import { ConversationPage } from '../app/conversation/ConversationPage.tsx';
import { shellStore } from '../app/shell.ts';
import type { HeldEntryOf, HeldKind } from '../app/stack/heldEntry.ts';
import { CardCorner } from './frame/CardCorner.tsx';
import { ResponseCard } from './frame/ResponseCard.tsx';
import { PastCardView } from './PastCardView.tsx';

/** What draws an entry that the window itself put on the stack. */
export interface HeldEntryViewProps<Kind extends HeldKind = HeldKind> {
  readonly entry: HeldEntryOf<Kind>;
  readonly isShown: boolean;
  /** To be called once the entry is as it will look; until then the one before it stands. */
  readonly onReady: () => void;
  /** Escape was pressed in a frame of the entry's. */
  readonly onEscape: () => void;
}

/** Draws an entry by its kind. Whoever builds a view adds its line here; it draws itself in a `ResponseCard`. */
export function HeldEntryView({ entry, ...rest }: HeldEntryViewProps) {
  switch (entry.held) {
    case 'past-card':
      return <PastCardView entry={entry} {...rest} />;
    case 'conversation':
      return <ConversationPage entry={entry} {...rest} />;
    default:
      return <MissingView {...rest} />;
  }
}

function MissingView({ onReady }: Pick<HeldEntryViewProps, 'onReady'>) {
  useEffect(onReady, [onReady]);
  return (
    <ResponseCard
      kind="task"
      title={cardViewView()}
      corner={
        <CardCorner leave={CARD_LEAVE['window-panel']} onLeave={() => shellStore.getState().closeRecord()} />
      }
    >
      <p className="card-words">{cardViewNotBuilt()}</p>
    </ResponseCard>
  );
}
