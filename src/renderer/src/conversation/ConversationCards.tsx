/*
 * Lists cards in two sections, drawn from two sources: waiting cards come from the store, answered
 * ones from the rounds of the conversation read so far. The waiting list is worked out first,
 * because a card found there is left out of the answered ones. Older rounds are fetched as the end
 * of the list comes near, which lengthens the second section.
 */
import { useEffect, useMemo, useRef } from 'react';
import type { Card } from '../../../shared/cards/card.ts';
import { onStage } from '../../../shared/cards/stack.ts';
import { titleOf } from '../../../shared/cards/words.ts';
import {
  conversationAnswered,
  conversationChose,
  conversationNoCards,
  conversationReplied,
  conversationWaiting,
} from '../../../shared/i18n/messages.ts';
import type { DrawnRound } from '../../../shared/stripRounds.ts';
import { useShellStore } from '../state/shell.ts';
import { CardTile, type CardTileProps } from './CardTile.tsx';
import { type Conversation, READ_AHEAD_PX } from './useConversation.ts';

/** The cards of the conversation: those that wait for the captain, and those that the captain has answered. */
export function ConversationCards({ conversation }: { readonly conversation: Conversation }) {
  const { rounds, more, isRead, readOlder } = conversation;
  const cards = useShellStore((state) => state.cards);
  const waiting = useMemo(() => cards.filter(isWaiting), [cards]);
  const answered = useMemo(() => answeredCards(rounds, waiting), [rounds, waiting]);
  const list = useRef<HTMLDivElement>(null);
  const readAhead = () => {
    // What is left below the view: with a height of 1000, a view of 400 and a scroll of 500, that
    // is 100 pixels.
    const { scrollHeight = 0, clientHeight = 0, scrollTop = 0 } = list.current ?? {};
    if (more && scrollHeight - clientHeight - scrollTop < READ_AHEAD_PX) readOlder();
  };
  // Runs after each drawing, without a dependency list: a list too short to scroll fires no scroll
  // event and would otherwise stop reading.
  useEffect(readAhead);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by the keyboard.
    <div ref={list} className="conversation-cards" tabIndex={0} data-card-body onScroll={readAhead}>
      {isRead && waiting.length + answered.length === 0 && (
        <p className="conversation-notice">{conversationNoCards()}</p>
      )}
      <Section
        title={conversationWaiting()}
        tiles={waiting.map((card) => ({ card: { id: card.id, title: titleOf(card) } }))}
      />
      <Section title={conversationAnswered()} tiles={answered} />
    </div>
  );
}

function Section({ title, tiles }: { readonly title: string; readonly tiles: readonly CardTileProps[] }) {
  if (tiles.length === 0) return null;
  return (
    <section>
      <h3>{title}</h3>
      {tiles.map((tile) => (
        <CardTile key={tile.card.id} {...tile} />
      ))}
    </section>
  );
}

function isWaiting(card: Card): boolean {
  // A note waits for nobody, but one that was put aside is found here.
  const isOpen = card.actions.length > 0 || card.minimized === true;
  // Actions alone are not enough: a card that has ended, has `awaiting` set or is off the stage
  // does not count as waiting.
  return isOpen && !card.ended && card.awaiting === undefined && onStage(card);
}

/** The newest act on each card, the newest card first. */
function answeredCards(rounds: readonly DrawnRound[], waiting: readonly Card[]): readonly CardTileProps[] {
  const tiles = new Map<string, CardTileProps>();
  // Going backwards, the first round met for a card wins, and the map keeps that order: rounds on
  // A, B, A give the later A, then B. Rounds without a card are passed over.
  for (const { round } of rounds.toReversed()) {
    const { card } = round;
    if (!card || tiles.has(card.id) || waiting.some(({ id }) => id === card.id)) continue;
    const fact =
      round.kind === 'choice'
        ? conversationChose({ label: round.label })
        : conversationReplied({ words: round.you });
    tiles.set(card.id, { card, fact });
  }
  return [...tiles.values()];
}
