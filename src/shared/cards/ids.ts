import type { CardAuthor } from './card.ts';

/** How the ids of the steerwright's cards begin, and of the app's cards about its session. */
export const STEERWRIGHT_CARD_PREFIX = 'card-zw-';

/** How the ids of the cards begin that offer to keep a correction; the rest is the correction's own. */
export const CORRECTION_CARD = 'card-correction-';

/** Those that ask for what a reader of strangers' words would send or have done; the rest is the task's id. */
export const READER_CARD = 'card-outside-asks-';

/**
 * Those that ask for calls of the captain's integrations; the rest names who asks: a task by its id, the steerwright, or
 * one ask of a panel.
 */
export const INTEGRATION_CARD = 'card-integration-';

/** Those that show a piece of feedback on the app; the rest is the held call's id. */
export const FEEDBACK_CARD = 'card-feedback-';

const KEBAB_CASE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** Who raised a card, read off its id. */
export function cardEmitter(cardId: string, taskId: string | undefined): CardAuthor {
  if (cardId.startsWith(STEERWRIGHT_CARD_PREFIX)) return 'steerwright';
  return taskId !== undefined && cardId.startsWith(crewmateCardPrefix(taskId)) ? 'crewmate' : 'host';
}

/**
 * The id that an author gives a card so that it can revise it, trimmed; none when it gives none. The refusal is
 * served to the author's model.
 */
export function parseStableCardId(given: string | undefined): string | undefined {
  const id = given?.trim() ?? '';
  if (id === '') return undefined;
  if (KEBAB_CASE.test(id)) return id;
  throw new Error(
    `The card id ${JSON.stringify(id)} is not kebab-case: use lower-case words of letters and digits joined by ` +
      'single hyphens, such as "pick-a-colour".',
  );
}

/** The full id of a card that the steerwright names by a stable id. */
export function resolveSteerwrightCardId(stableId: string): string {
  if (stableId.startsWith(STEERWRIGHT_CARD_PREFIX)) return stableId;
  return stableId.startsWith('zw-') ? `card-${stableId}` : `${STEERWRIGHT_CARD_PREFIX}${stableId}`;
}

/** The full id of a card that a crewmate names by a stable id, or by the full one that its tool answered. */
export function crewmateCardId(taskId: string, stableId: string): string {
  const prefix = crewmateCardPrefix(taskId);
  return stableId.startsWith(prefix) ? stableId : prefix + stableId;
}

export function crewmateCardPrefix(taskId: string): string {
  return `card-${taskId}-`;
}

/** How the ids of the cards begin that ask about begun work which nothing starts, and about a stopped part left last. */
export const NEXT_MOVE_CARD = 'card-next-move-';
export const LAST_PART_CARD = 'card-last-part-';

export function nextMoveCardId(taskId: string): string {
  return NEXT_MOVE_CARD + taskId;
}

export function lastPartCardId(taskId: string): string {
  return LAST_PART_CARD + taskId;
}

/** Whether the card only asks if work should begin: such a card holds nothing itself. */
export function asksForStart(cardId: string): boolean {
  return cardId.startsWith(NEXT_MOVE_CARD) || cardId.startsWith(LAST_PART_CARD);
}
