/*
 * Builds the sentences that an agent gets back for a write on a card, whether it went through or
 * was refused. Refusals are worded where the write is turned down and travel inside the mutation;
 * `cardMutationText` then passes them on as they are, and words the successful outcomes itself.
 */
import type { CardMutation } from './cardMutation.ts';

/** What agents' models are told of what they write on cards. */

export const REPLY_NEEDS_CARD = 'reply needs card_id: the id of the card whose thread you write in.';
export const NO_WORDS = 'The reply needs some words: nothing was written.';
export const CLOSED_CARD_ANSWERS_NOTHING =
  'the card is closed, so a line on it answers no question; drop answers_message to add a dated clarification.';

export function unknownCard(cardId: string): string {
  // The tests compare this sentence word for word.
  return `Unknown card "${cardId}". Read the card's id again; a reply names a card on the record.`;
}

export function noCaptainMessage(message: number, cardId: string): string {
  return `Message ${message} is none of the captain's under card ${cardId}. Read the card's thread again.`;
}

/**
 * Used for a contributor's revision when the card has buttons or a held merge.
 */
export function notYoursToRevise(cardId: string): string {
  return `Card ${cardId} asks the captain something, so only its author revises it. Write in its thread instead.`;
}

export function staleRevision(cardId: string, revision: string | undefined): string {
  return `Nothing changed on card ${cardId}: it was revised after you read it. Its current revision is ${revision}.`;
}

/**
 * Takes the card that the operation first wrote on, not the one that the writer names now.
 */
export function identityOfAnotherCard(cardId: string): string {
  return `This operation identity already wrote on card ${cardId}, so it can't write on another one.`;
}

/** What a write on a card came to, as the result of its writer's tool. */
export function cardMutationText(cardId: string, mutation: CardMutation): string {
  if (mutation.effect === 'refused') return mutation.refusal;
  const done =
    mutation.effect === 'revised'
      ? `Revised card ${cardId}; its revision is now ${mutation.revision}.`
      : `Replied in the thread of card ${cardId}.`;
  // The first outcome is told again after the notice, so an agent that sends a call twice still
  // learns the revision its write led to.
  return mutation.repeated
    ? `This operation identity already ran, and nothing was written again. ${done}`
    : done;
}

/** What a sign-off of a thread came to. */
export function signedOff(cardId: string, staysUp: boolean): string {
  const signed = `Signed off card ${cardId} with your reply.`;
  return staysUp ? `${signed} It stays on the captain's screen marked ended until they close it.` : signed;
}

export function notOpen(cardId: string): string {
  return `Card ${cardId} is not open, so there is nothing to sign off.`;
}

export function notYoursToSignOff(cardId: string): string {
  return `Card ${cardId} is not yours to sign off: its author closes it.`;
}
