import { splitSettleFacts } from '../../shared/cardMarkup/settleFacts.ts';
import type { CardAction } from '../../shared/cards/actions.ts';
import { type Card, DECISION_CARD_PRIORITY, NOTE_CARD_PRIORITY } from '../../shared/cards/card.ts';
import { ENDED_STAYS } from '../../shared/cards/ended.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import type { TaskRecord } from '../../shared/records/task.ts';
import type { ClosedCard } from '../tools/cardClose.ts';
import { cardRefused } from '../tools/cardFields.ts';
import { decidedCardWidth } from '../tools/cardWidth.ts';
import type { EmittedCardInput } from '../tools/crewmateToolDelegate.ts';
import type { CardRead, CardService } from './cardService.ts';
import type { WrittenCard } from './cardStack.ts';
import { authorKey, authorOf, type CardWriter } from './cardWriter.ts';
import { withoutHeldMarks } from './heldMerge.ts';

type AgentFields = Omit<WrittenCard, 'id' | 'taskId' | 'author' | 'meta'>;

/** What an agent gave of its card, as the stack keeps it. */
export function agentCard(card: EmittedCardInput): AgentFields {
  const { title, actions, pictures = [], width } = card;
  const body = withoutAppParts(card.body);
  return {
    title,
    body,
    actions: [...actions],
    priority: actions.length > 0 ? DECISION_CARD_PRIORITY : NOTE_CARD_PRIORITY,
    width: decidedCardWidth(body, pictures, width),
    ...(pictures.length > 0 && { pictures: [...pictures] }),
    ...givenFields({
      answering: card.answering,
      holdsPlace: card.holdsPlace,
      reviewTaskId: card.reviewTaskId,
      relatedTaskIds: card.relatedTaskIds && [...card.relatedTaskIds],
      presentationRevision: card.presentationRevision,
      sinceSeen: card.sinceSeen,
      risk: card.riskDeclaration,
      attachment: card.attachment,
      allows: card.allows,
      validationDecision: card.validationDecision,
    }),
    // Its answer lets the work go on, and is no result.
    ...((card.allows ?? card.validationDecision) && { continues: true }),
  };
}

/** An agent may have copied what the app wrote or drew on a card, and can't write it itself. */
function withoutAppParts(body: string): string {
  let own = withoutHeldMarks(body);
  for (let split = splitSettleFacts(own); split; split = splitSettleFacts(own)) own = split.body;
  return own;
}

/** Refuses a card with a button that would do nothing when the captain presses it. `task` is the one that it is about. */
export function refuseIdleActions(
  actions: readonly CardAction[],
  isCarriedOut: (action: CardAction) => boolean,
  task: Pick<TaskRecord, 'delivery'> | undefined,
): void {
  for (const { id, effect } of actions) {
    if (effect?.kind !== 'request_write') continue;
    const ask = task?.delivery?.writeAsks?.find((one) => one.id === effect.ask);
    if (ask && ask.outcome === undefined && ask.takenAt === undefined) continue;
    throw cardRefused(
      `no write "${effect.ask}" waits for the captain, so the action "${id}" would send nothing. Give the id that the refused write was answered with.`,
    );
  }
  const idle = actions.find((action) => !isCarriedOut(action));
  if (idle === undefined) return;
  throw cardRefused(
    `the app can't carry out a "${idle.effect?.kind}" effect yet, so the action "${idle.id}" would do nothing. Offer a plain choice, which comes back to you in words.`,
  );
}

/** Refuses a revision whose author read another version of the card than the one there now. */
export function refuseStaleRevision(
  { id, title }: { readonly id: string; readonly title: string },
  read: CardRead | undefined,
  expected: string | undefined,
): void {
  const current = read?.revision;
  if (expected === undefined || current === expected) return;
  throw new Error(
    `Nothing changed on card "${title}" (${id}): you read revision ${expected}, and it is at ${current ?? 'none'} now. Read it again before revising it.`,
  );
}

/**
 * An agent revises the open card of another author. Answers the card's id, also within the write; throws why not, in words for
 * the agent.
 */
export function reviseOthersCard(
  cards: Pick<CardService, 'shared'>,
  { id }: Pick<Card, 'id'>,
  given: EmittedCardInput,
  writer: CardWriter,
  alongside?: (id: string) => void,
): string {
  const { title, actions, expectedRevision } = given;
  const { body, width, pictures } = agentCard(given);
  const change = { id, title, body, actions: [...actions], ...givenFields({ width, pictures }) };
  const written = cards.shared.contribute(writer, change, {
    expectedRevision,
    alongside: alongside && (() => alongside(id)),
  });
  if (written.effect === 'refused') throw cardRefused(written.refusal);
  return id;
}

/**
 * An author takes down a card of its own. Answers its tool's words, also within the write; throws why not, in words for whoever
 * asked.
 */
export function closeAgentCard(
  cards: Pick<CardService, 'close' | 'get' | 'stored'>,
  { cardId, reason }: ClosedCard,
  author: CardWriter,
  alongside: (answer: string) => void = () => {},
): string {
  const open = cards.get(cardId);
  const card = open ?? cards.stored(cardId);
  if (card === undefined) throw new Error(`Unknown card "${cardId}". Read the card's id again.`);
  const name = `"${card.title}" (${cardId})`;
  if (open === undefined) throw new Error(`Card ${name} is already closed.`);
  if (authorOf(card) !== authorKey(author)) {
    throw new Error(`Card ${name} is not yours to close. ${howItCloses(card)}`);
  }
  const closed = (stays: boolean | undefined) => `Closed card ${name}.${stays ? ` ${ENDED_STAYS}` : ''}`;
  return closed(cards.close(cardId, author, reason, (stays) => alongside(closed(stays))));
}

function howItCloses({ author, taskId }: Card): string {
  if (author === 'crewmate') {
    return `Its crewmate closes it: tell the one of task ${taskId} why it no longer applies.`;
  }
  return author === 'steerwright' ? 'The steerwright closes it.' : 'The app takes it down by itself.';
}
