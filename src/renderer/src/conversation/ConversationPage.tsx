/*
 * Draws the conversation entry of the card stack: a heading, two pills and a corner to leave by,
 * above either the cards or every round. One useConversation result feeds both views and its hook
 * stays mounted while they swap. The chosen view and the round to open at come in with the entry,
 * and changes go back through the shell store's actions.
 */
import { useEffect, useId } from 'react';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import {
  conversationCards,
  conversationEverything,
  conversationHeading,
  conversationWhatToShow,
} from '../../../shared/i18n/messages.ts';
import { CardCorner } from '../cards/frame/CardCorner.tsx';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { ChoicePills } from '../design/index.ts';
import { shellStore } from '../state/shell.ts';
import { ConversationCards } from './ConversationCards.tsx';
import { ConversationRounds } from './ConversationRounds.tsx';
import { useConversation } from './useConversation.ts';
import '../cards/frame/ResponseCard.css';
import './ConversationPage.css';

/** The whole conversation with the steerwright, as an entry of the card stack. */
export function ConversationPage({
  entry: { conversation: place },
  onReady,
}: Pick<HeldEntryViewProps<'conversation'>, 'entry' | 'onReady'>) {
  const heading = useId();
  const conversation = useConversation();
  const { isRead } = conversation;
  // Held back until the conversation is read. A new onReady function runs the effect again, so the
  // caller must bear repeated calls or pass a stable one.
  useEffect(() => {
    if (isRead) onReady();
  }, [isRead, onReady]);
  const { setConversationView, closeConversation } = shellStore.getState();
  // Whatever is not 'cards', a missing view included, shows everything.
  const view = place.view === 'cards' ? 'cards' : 'everything';
  return (
    <section className="response-card conversation" aria-labelledby={heading} data-conversation={view}>
      <header className="conversation-head">
        <h2 id={heading}>{conversationHeading()}</h2>
        <ChoicePills
          label={conversationWhatToShow()}
          options={[
            { id: 'everything', label: conversationEverything() },
            { id: 'cards', label: conversationCards() },
          ]}
          value={view}
          onChange={setConversationView}
        />
        <CardCorner leave={CARD_LEAVE['window-panel']} onLeave={closeConversation} />
      </header>
      {view === 'cards' ? (
        <ConversationCards conversation={conversation} />
      ) : (
        <ConversationRounds conversation={conversation} at={place.at} />
      )}
    </section>
  );
}
