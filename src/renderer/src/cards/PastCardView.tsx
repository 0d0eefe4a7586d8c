/*
 * Shows a card that has left the stack, read by its id, with a footer that words how it ended.
 * Until the read comes back an empty note stands in its place, and a read that fails or finds
 * nothing puts a line of words there. A card that turns out to be still on the stack isn't read:
 * it is brought back and focused, and this view closes.
 */
import { useEffect, useState } from 'react';
import { ANYTHING_ELSE_ANSWER } from '../../../shared/cards/answers.ts';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import { cardPresentation } from '../../../shared/cards/stack.ts';
import type { PastCard } from '../../../shared/cards/thread.ts';
import { labelOf, titleOf } from '../../../shared/cards/words.ts';
import {
  cardViewAnOption,
  cardViewClosed,
  cardViewClosedDuplicate,
  cardViewClosedWithoutChoosing,
  cardViewCrewmateChose,
  cardViewPast,
  cardViewPastCard,
  cardViewSentWithChoice,
  cardViewSignedOff,
  cardViewSteerwrightChose,
  cardViewTakenDown,
  cardViewTakenDownWithTask,
  cardViewUnreadable,
  cardViewWithdrawn,
  cardViewYouChose,
} from '../../../shared/i18n/messages.ts';
import { Badge } from '../design/index.ts';
import { shellStore } from '../state/shell.ts';
import { HtmlCardBody } from './body/HtmlCardBody.tsx';
import { AskedLine } from './frame/AskedLine.tsx';
import { CardCorner } from './frame/CardCorner.tsx';
import { ResponseCard } from './frame/ResponseCard.tsx';
import type { HeldEntryViewProps } from './heldEntryViewProps.ts';

/** A card that has left the stack, opened again: as it last stood, with how it ended. */
export function PastCardView({ entry, isShown, onReady, onEscape }: HeldEntryViewProps<'past-card'>) {
  const { pastCardId } = entry;
  // Undefined while the read is out, null when there is nothing to show. The two must stay apart,
  // since only null is told to the person.
  const [card, setCard] = useState<PastCard | null>();
  useEffect(() => {
    let isGone = false;
    const take = (read: PastCard | null) => {
      // A read that comes back after the view has closed or moved on to another id must not
      // replace what stands there now.
      if (!isGone) setCard(read);
    };
    if (shellStore.getState().cards.some(({ id }) => id === pastCardId)) void bringBack(pastCardId);
    else ambrovex.cards.showPast(pastCardId).then(take, () => take(null));
    return () => {
      isGone = true;
    };
  }, [pastCardId]);
  useEffect(() => {
    // No body is drawn for an unreadable card, so nothing else would report it ready, and the
    // entry before it would go on standing.
    if (card === null) onReady();
  }, [card, onReady]);

  const corner = (
    <CardCorner
      leave={CARD_LEAVE['window-panel']}
      onLeave={() => shellStore.getState().closePastCard(pastCardId)}
    />
  );
  if (!card) {
    return (
      <ResponseCard kind="note" title={cardViewPastCard()} corner={corner}>
        {card === null && <p className="card-words">{cardViewUnreadable()}</p>}
      </ResponseCard>
    );
  }
  // What the person wrote beside the choice is kept among the answers under a name of its own; the
  // footer quotes it only when there is some.
  const words = card.ending.answers?.find(({ name }) => name === ANYTHING_ELSE_ANSWER)?.written;
  return (
    <ResponseCard
      kind={cardPresentation(card)}
      title={titleOf(card)}
      meta={
        <>
          <Badge outline>{cardViewPast()}</Badge>
          {card.meta}
        </>
      }
      corner={corner}
      footer={
        <div className="card-ending" data-card-ending={card.ending.how}>
          <p>{endingWords(card)}</p>
          {words && (
            <p>
              {cardViewSentWithChoice()} <q dir="auto">{words}</q>
            </p>
          )}
        </div>
      }
    >
      {card.taskId !== undefined && <AskedLine taskId={card.taskId} />}
      <HtmlCardBody card={card} isAdmitted={isShown} onEscape={onEscape} onDrawn={onReady} />
    </ResponseCard>
  );
}

/** A card that was only put aside is still open, and takes the place of what was to show how it ended. */
async function bringBack(cardId: string): Promise<void> {
  const { bringBackCard, closePastCard, focusCard } = shellStore.getState();
  // Awaited first, so that the card is back before this view closes and the focus moves to it.
  await bringBackCard(cardId);
  closePastCard(cardId);
  focusCard(cardId);
}

/**
 * Words an ending from the card's own actions and author; a way of ending that isn't listed reads
 * as plainly closed.
 */
export function endingWords({
  actions,
  author,
  ending,
}: Pick<PastCard, 'actions' | 'author' | 'ending'>): string {
  const { how, by, actionId } = ending;
  switch (how) {
    case 'chose': {
      // The chosen id may match none of the card's actions; general words for an option then stand
      // in for the label.
      const chosen = actions.find(({ id }) => id === actionId);
      const label = chosen ? labelOf(chosen) : cardViewAnOption();
      // What the body's own script chose, its author chose.
      const who = by === 'frame' ? author : by;
      // A choice by 'frame' on a card whose author is 'crewmate' reads as the crewmate's. Whoever
      // is neither captain nor crewmate is worded as Steerwright.
      if (who === 'captain') return cardViewYouChose({ label });
      return who === 'crewmate' ? cardViewCrewmateChose({ label }) : cardViewSteerwrightChose({ label });
    }
    case 'closed':
      // A card with two actions was closed without choosing; one with none had nothing to choose,
      // so it was just closed.
      return actions.length > 0 ? cardViewClosedWithoutChoosing() : cardViewClosed();
    case 'duplicate':
      return cardViewClosedDuplicate();
    case 'signed-off':
      return cardViewSignedOff();
    case 'author-withdrawal':
      return cardViewWithdrawn();
    case 'host-withdrawal':
      return cardViewTakenDown();
    case 'task-retired':
      return cardViewTakenDownWithTask();
    default:
      return cardViewClosed();
  }
}
