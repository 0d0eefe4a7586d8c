/*
 * Reads a card's messages and replaces the targets of each revision with where they lie now. The
 * `line` of an offer ties it to its message, and the offers from there on supply the versions to
 * follow.
 */
import type { CardMessage } from '../../shared/cards/thread.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { CardEvidence } from './cardEvidence.ts';
import { resolveRevisionTargets } from './revisionLinks.ts';

/** A card's thread in the order written, with each revision's places as they lie in the newest version. */
export function threadMessages(
  store: CardStore,
  evidence: CardEvidence,
  cardId: string,
): readonly CardMessage[] {
  const messages = store.messages(cardId);
  if (!messages.some(({ revision }) => revision)) return messages;
  const offers = evidence.offers(cardId);
  return messages.map((message) => {
    const { revision, ...line } = message;
    const offered = offers.findIndex((offer) => offer.line === line.id);
    // A message without a matching offer is returned without its revision.
    if (!revision || offered < 0) return line;
    const versions = offers.slice(offered).map(({ version }) => version);
    return {
      ...line,
      revision: { ...revision, targets: [...resolveRevisionTargets(revision.targets, versions)] },
    };
  });
}
