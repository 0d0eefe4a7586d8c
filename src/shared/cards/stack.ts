import type { Card } from './card.ts';

export type CardKind = 'decision' | 'attention' | 'note';

/** Higher bands first, and within a band the older card first: a reply under a card never moves it. */
export function compareStack(
  left: Pick<Card, 'priority' | 'createdAt'>,
  right: Pick<Card, 'priority' | 'createdAt'>,
): number {
  return right.priority - left.priority || left.createdAt - right.createdAt;
}

/**
 * Whether an open card is shown: one that its writer has yet to close out is not on the stage. One that was put aside
 * meanwhile can be looked at where it lies.
 */
export function onStage({ awaiting, minimized }: Pick<Card, 'awaiting' | 'minimized'>): boolean {
  return awaiting !== 'close-out' || minimized === true;
}

/** What a card is to the captain, from its buttons and its author and never from what the author calls it. */
export function cardPresentation(card: Pick<Card, 'actions' | 'author'>): CardKind {
  return cardWord(card);
}

/** The same of any record with actions. */
export function cardWord(record: {
  readonly actions: readonly unknown[];
  readonly author?: string | undefined;
}): CardKind {
  if (record.actions.length === 0) return 'note';
  return record.author === 'host' ? 'attention' : 'decision';
}
