/*
 * Lets the steerwright put up, revise, answer under and close cards, and records for the current
 * message what came of it. A card comes in as checked input, has its task references turned into
 * ids, and goes through raise, which either stores it or throws a refusal. The outcome then goes
 * to the call's steps: took for a card or line that was written, cardRefused for one that wasn't.
 * Closing takes another path and reports which messages lost their answering card.
 */
import { randomUUID } from 'node:crypto';
import { mergeEffectOf } from '../../../shared/cards/actions.ts';
import { type Card, STEERWRIGHT_CARD_META } from '../../../shared/cards/card.ts';
import { resolveSteerwrightCardId } from '../../../shared/cards/ids.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { givenFields } from '../../../shared/common/givenFields.ts';
import { type AskRecord, ownWordsOf } from '../../../shared/records/ask.ts';
import { isClosedTask, type TaskRecord } from '../../../shared/records/task.ts';
import {
  agentCard,
  closeAgentCard,
  refuseIdleActions,
  refuseStaleRevision,
  reviseOthersCard,
} from '../../cards/agentCard.ts';
import type { CardActions } from '../../cards/cardActions.ts';
import type { CardService } from '../../cards/cardService.ts';
import { STEERWRIGHT_WRITER } from '../../cards/cardWriter.ts';
import { cardMutationText } from '../../cards/writerWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { createCloseCardTool } from '../../tools/cardClose.ts';
import { type CardLine, createEmitCardTool } from '../../tools/cardEmitSteerwright.ts';
import { cardRefused } from '../../tools/cardFields.ts';
import type { EmittedCardInput } from '../../tools/crewmateToolDelegate.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

/** How much of a message is quoted to tell which one it is. */
const QUOTED_LIMIT = 120;

export interface CardToolOwners {
  readonly cards: Pick<CardService, 'cardRead' | 'close' | 'get' | 'put' | 'shared' | 'stored' | 'threads'>;
  readonly cardActions: Pick<CardActions, 'isCarriedOut'>;
  readonly tasks: Pick<TaskService, 'resolve'>;
}

/** The steerwright's own cards, and its lines under any. */
export function cardTools(owners: CardToolOwners): readonly SteerwrightTool[] {
  const { tasks } = owners;
  const find = (reference: string) => tasks.resolve(reference);
  return [
    createEmitCardTool<SteerwrightCall>({
      lint: {
        taskExists: (reference) => find(reference) !== undefined,
        // An unknown reference counts as open here, so that taskExists alone reports it and the
        // caller isn't told that a missing task is closed.
        taskClosed: (reference) => isClosedTask(find(reference) ?? { status: 'open' }),
      },
      onCard(given, { asks, turn, tie, took }) {
        // Without the mark, the captain's close of a note would not accept the answer that it holds.
        const isAsked = asks.current() !== undefined || turn.owed.length > 0;
        // A card with actions asks for a choice and so is no answer, even while a message waits
        // for one.
        const isAnswer = isAsked && given.actions.length === 0;
        const card = { ...given, ...tasksOf(given, find), ...(isAnswer && { answering: true as const }) };
        const { taskId } = card;
        // The tie comes before raise, which may throw: the message is about this task even when
        // its card is refused.
        if (taskId !== undefined) tie(taskId);
        const cardId = raise(card, taskId, owners);
        turn.showsCard({ id: cardId, title: card.title });
        // Counts the task as work only when the call named it. A revision that inherits its task
        // inside raise leaves this list empty.
        took({ kind: 'card', ref: cardId, work: taskId === undefined ? [] : [taskId] });
        return cardId;
      },
      onCardRefused(cardId, { cardRefused: noteRefusal }) {
        // The author decides the reason: a crewmate's card is noted with its task as the
        // reference, while anything else, also a refusal without a card id, is a plain card
        // refusal.
        const owner = cardId === undefined ? undefined : owners.cards.get(cardId);
        if (owner?.author === 'crewmate') noteRefusal('crewmate-owns', owner.taskId);
        else noteRefusal('card-refused');
      },
      onReply(line, { took, cardRefused: noteRefusal }) {
        const { text, cardId, isWritten } = reply(line, owners);
        if (isWritten) took({ kind: 'card', ref: cardId });
        else noteRefusal('card-refused');
        return text;
      },
    }),
    createCloseCardTool<SteerwrightCall>((end, { answeredOn }) => {
      // The answered messages have to be read before the close, since they are found through the
      // card. Reading them again afterwards shows which ones are still answered: with a1 and a2
      // before and a2 after, only a1 gets a line in the result.
      const answered = answeredOn(end.cardId);
      const closed = closeAgentCard(owners.cards, end, STEERWRIGHT_WRITER);
      const stillUp = new Set(answeredOn(end.cardId).map(({ id }) => id));
      const left = answered.filter(({ id }) => !stillUp.has(id));
      return [closed, ...left.map(noAnswerUp)].join('\n');
    }),
  ];
}

/** The tasks that the card names, by their ids: whatever a card holds or answers is found by those. */
function tasksOf(
  { taskId, reviewTaskId, relatedTaskIds }: EmittedCardInput,
  find: (reference: string) => TaskRecord | undefined,
) {
  // A reference that finds no task is passed on unchanged, so later checks can still name what was
  // given.
  const idOf = (reference: string) => find(reference)?.id ?? reference;
  return givenFields({
    taskId: taskId && idOf(taskId),
    reviewTaskId: reviewTaskId && idOf(reviewTaskId),
    relatedTaskIds: relatedTaskIds?.map(idOf),
  });
}

function noAnswerUp(ask: AskRecord): string {
  const words = excerpt(ownWordsOf(ask).trim(), QUOTED_LIMIT);
  return `The captain's message ${ask.id} ("${words}") now has no answering card up.`;
}

/**
 * Stores a card and gives its id. Everything that can refuse runs before put, so a refused
 * revision leaves the earlier card as it was.
 */
function raise(
  card: EmittedCardInput,
  given: string | undefined,
  { cards, cardActions, tasks }: CardToolOwners,
): string {
  const { expectedRevision, title } = card;
  const named = card.id === undefined ? undefined : cards.shared.targetOf(STEERWRIGHT_WRITER, card.id);
  // A card of another writer leaves here, because the id, author and task rules below are for the
  // steerwright's own cards.
  if (named?.kind === 'other') return reviseOthersCard(cards, named.card, card, STEERWRIGHT_WRITER);
  // Without an id a random one makes this a new card. A given one is brought into the
  // steerwright's own form, as "pick" becomes "card-zw-pick", so a repeated id revises the same
  // card.
  const id = resolveSteerwrightCardId(card.id ?? randomUUID());
  const open = cards.get(id);
  refuseStaleRevision({ id, title: open?.title ?? title }, cards.cardRead(id), expectedRevision);
  const taskId = given ?? openTaskOf(open, tasks);
  refuseIdleActions(
    card.actions,
    (action) => cardActions.isCarriedOut(action),
    taskId === undefined ? undefined : tasks.resolve(taskId),
  );
  const { prNumber, headSha } = tasks.resolve(taskId ?? '')?.delivery ?? {};
  // The head commit goes on the card only when an action merges and the task's delivery has both a
  // pull request number and a head. That ties the choice to the state for which it was offered.
  const isVersioned = card.actions.some(mergeEffectOf) && prNumber !== undefined && headSha !== undefined;
  // The input is spread first, so that id, author and meta are set here whatever it holds.
  const raised = cards.put({
    ...agentCard(card),
    ...(isVersioned && { headSha }),
    id,
    author: 'steerwright',
    meta: STEERWRIGHT_CARD_META,
    ...(taskId !== undefined && { taskId }),
  });
  // When put stores nothing, throwing keeps onCard from noting a card that isn't up.
  if (raised === undefined) {
    throw cardRefused(`the captain closed the note "${title}" (${id}), and this says nothing new.`);
  }
  return id;
}

/** A revision that names no task is about the one that the card was about, as long as that is open. */
function openTaskOf(card: Card | undefined, tasks: CardToolOwners['tasks']): string | undefined {
  const task = card?.taskId === undefined ? undefined : tasks.resolve(card.taskId);
  return task && !isClosedTask(task) ? task.id : undefined;
}

interface WrittenReply {
  readonly text: string;
  readonly cardId: string;
  readonly isWritten: boolean;
}

function reply(
  { cardId: given, words: text, answersMessage, signsOff }: CardLine,
  { cards }: CardToolOwners,
): WrittenReply {
  // The id is tried as given first, which lets a line go under a crewmate's card. Only when no
  // card is read by it is it taken as a short name of the steerwright's own.
  const cardId = cards.cardRead(given) === undefined ? resolveSteerwrightCardId(given) : given;
  if (signsOff) {
    const signed = cards.threads.signOffFromSteerwright(cardId, text);
    // A sign-off counts as written only if it brought a mutation; otherwise its text still goes
    // back, and the call is noted as refused.
    return { text: signed.text, cardId, isWritten: signed.mutation !== undefined };
  }
  const written = cards.shared.replyAs(STEERWRIGHT_WRITER, { cardId, text, answersMessage });
  return { text: cardMutationText(cardId, written), cardId, isWritten: written.effect !== 'refused' };
}
