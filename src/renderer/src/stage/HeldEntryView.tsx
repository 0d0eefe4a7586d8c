import { useEffect } from 'react';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import { cardViewNotBuilt, cardViewView } from '../../../shared/i18n/messages.ts';
import { CardCorner } from '../cards/frame/CardCorner.tsx';
import { ResponseCard } from '../cards/frame/ResponseCard.tsx';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { PastCardView } from '../cards/PastCardView.tsx';
import { ConversationPage } from '../conversation/ConversationPage.tsx';
import { CrewmateView } from '../crewmate/CrewmateView.tsx';
import { RecordCard } from '../records/RecordCard.tsx';
import { shellStore } from '../state/shell.ts';

/** Draws an entry by its kind. Whoever builds a view adds its line here; it draws itself in a `ResponseCard`. */
export function HeldEntryView({ entry, ...rest }: HeldEntryViewProps) {
  switch (entry.held) {
    case 'past-card':
      return <PastCardView entry={entry} {...rest} />;
    case 'conversation':
      return <ConversationPage entry={entry} {...rest} />;
    case 'record':
      return <RecordCard entry={entry} {...rest} />;
    case 'crewmate':
      return <CrewmateView entry={entry} {...rest} />;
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
