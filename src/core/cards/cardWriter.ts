import type { Card } from '../../shared/cards/card.ts';
import type { CardMessage } from '../../shared/cards/thread.ts';
import { cardWriterCrewmate, cardWriterSteerwright } from '../../shared/i18n/messages.ts';

/** An agent that writes on cards: the steerwright, or the crewmate of a task. */
export type CardWriter =
  { readonly actor: 'steerwright' } | { readonly actor: 'crewmate'; readonly taskId: string };

export const STEERWRIGHT_WRITER: CardWriter = { actor: 'steerwright' };

/** The writer that something on a card belongs to: the turn that it waits for is theirs. */
export function authorKey(writer: {
  readonly actor: Card['author'];
  readonly taskId?: string | undefined;
}): string {
  return writer.actor === 'crewmate' ? `crewmate:${writer.taskId}` : writer.actor;
}

export function authorOf({ author, taskId }: Pick<Card, 'author' | 'taskId'>): string {
  return authorKey({ actor: author, taskId });
}

/** Who answers what the captain writes under the card. The app's own cards are answered by the steerwright. */
export function respondentOf(card: Pick<Card, 'author' | 'answeredBy' | 'taskId'>): CardWriter {
  const byCrewmate = card.author === 'crewmate' || card.answeredBy === 'crewmate';
  return byCrewmate && card.taskId !== undefined
    ? { actor: 'crewmate', taskId: card.taskId }
    : STEERWRIGHT_WRITER;
}

/** How a card's thread names a writer other than the card's author. */
export function contributorOf(card: Card, writer: CardWriter): CardMessage['contributor'] {
  if (authorKey(writer) === authorOf(card)) return undefined;
  return writer.actor === 'steerwright'
    ? { actor: 'steerwright', label: cardWriterSteerwright() }
    : { actor: 'crewmate', taskId: writer.taskId, label: cardWriterCrewmate() };
}
