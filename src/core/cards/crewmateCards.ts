import { randomUUID } from 'node:crypto';
import { type CardAction, mergeEffectOf, settleEffectOf } from '../../shared/cards/actions.ts';
import type { Card } from '../../shared/cards/card.ts';
import { crewmateCardId } from '../../shared/cards/ids.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { LiveValidation } from '../../shared/records/liveValidation.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { type AppPaths, crewmateCardBodiesDir, crewmateCardPicturesDir } from '../common/paths.ts';
import type { MediaProbe } from '../media/mediaProbe.ts';
import { marksFor } from '../tasks/readerWords.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { recordValidation } from '../tasks/validation/recordValidation.ts';
import { cardRefused } from '../tools/cardFields.ts';
import type { CrewCall } from '../tools/crewCall.ts';
import type { CrewmateToolDelegate, EmittedCardInput } from '../tools/crewmateToolDelegate.ts';
import {
  agentCard,
  closeAgentCard,
  refuseIdleActions,
  refuseStaleRevision,
  reviseOthersCard,
} from './agentCard.ts';
import { isAnswerTask } from './answerTasks.ts';
import { type BrowsersOfCards, withBrowser } from './cardBrowserActions.ts';
import type { CaptainResolution, CardService } from './cardService.ts';
import { refuseAnsweredQuestions } from './crewmateQuestions.ts';

export interface CrewmateCardsHost {
  /** Hears of each card that its crewmate takes down. */
  readonly closed?: (card: Card) => void;
  /** Absent where tasks have no browsers. */
  readonly browsers: BrowsersOfCards | undefined;
  readonly completions: () => CompletionCards;
  readonly cards: CardService;
  readonly tasks: Pick<TaskService, 'delivery' | 'get' | 'list' | 'resolve'>;
  /** Whether somebody carries out what a click on the action asks for. */
  readonly isCarriedOut: (action: CardAction) => boolean;
  readonly paths: AppPaths;
  /** Plays a recording before a card shows it; absent where nothing can. */
  readonly mediaProbe: MediaProbe | undefined;
  readonly now: () => number;
}

/** Decides when a crewmate's card may offer a merge. */
export interface CompletionCards {
  /**
   * The card as it goes up, with the version that its merge is for. Throws why it can't go up now, in words for the
   * crewmate.
   */
  readonly admit: (taskId: string, card: EmittedCardInput) => Promise<CompletionCard>;
  /** Writes what the card offers; within the write of the card. */
  readonly offers: (taskId: string, cardId: string, card: CompletionCard) => void;
  /** The card is up. */
  readonly shown: (taskId: string, card: CompletionCard) => void;
}

export interface CompletionCard {
  readonly card: EmittedCardInput;
  readonly headSha?: string | undefined;
}

type CrewmateReply = Parameters<NonNullable<CrewmateToolDelegate['onReply']>>[0];

/** The cards that crewmates write about their tasks. They reach the captain at the end of their author's turn. */
export class CrewmateCards {
  readonly #host: CrewmateCardsHost;

  constructor(host: CrewmateCardsHost) {
    this.#host = host;
  }

  /**
   * What a task's crewmate does with its cards; `label` is how people know it, such as "crewmate 1", and `shown` hears of
   * each card that it puts up or revises.
   */
  toolsOf(
    taskId: string,
    label: () => string,
    shown: (cardId: string) => void = () => {},
  ): CrewmateToolDelegate {
    const { cards, tasks, paths, mediaProbe, now } = this.#host;
    return {
      picturesDir: crewmateCardPicturesDir(paths, taskId),
      cardBodiesDir: crewmateCardBodiesDir(paths, taskId),
      mediaProbe,
      onCard: async (card, { alongside }) => {
        const cardId = card.actions.some(mergeEffectOf)
          ? await this.#emitCompletion(taskId, card, label, alongside)
          : this.emitCrewmateCard(taskId, card, label(), undefined, alongside);
        shown(cardId);
        return cardId;
      },
      onCloseCard: async ({ cardId: given, reason }, { alongside }) => {
        const cardId = this.#idOf(taskId, given);
        const card = cards.get(cardId);
        const answer = closeAgentCard(cards, { cardId, reason }, { actor: 'crewmate', taskId }, alongside);
        if (card) this.#host.closed?.(card);
        return answer;
      },
      onReply: async (reply, { alongside }) => this.#reply(taskId, reply, alongside),
      onCardRefused: (refused) =>
        void tasks.delivery.recordPermissionRecords(taskId, { cardRefusal: { at: now(), ...refused } }),
    };
  }

  /** Raises or revises a crewmate's card and answers its id, or throws why not, in words for the crewmate. `alongside` gets the id within the write. */
  emitCrewmateCard(
    taskId: string,
    card: EmittedCardInput,
    label: string,
    completion?: CompletionCard,
    alongside: CrewCall['alongside'] = () => {},
  ): string {
    const { cards, tasks, isCarriedOut } = this.#host;
    if (isClosedTask(tasks.get(taskId) ?? { status: 'dropped' })) {
      throw cardRefused('your task is closed, so nobody would be shown this card.');
    }
    const author = { actor: 'crewmate', taskId } as const;
    const named =
      card.id === undefined ? undefined : cards.shared.targetOf(author, this.#idOf(taskId, card.id));
    if (named?.kind === 'other') {
      if (named.card.taskId !== taskId || named.card.author === 'host')
        throw cardRefused(notYours(named.card));
      return reviseOthersCard(cards, named.card, card, author, alongside);
    }
    const id = crewmateCardId(taskId, card.id ?? randomUUID());
    const title = (cards.get(id) ?? cards.stored(id))?.title ?? card.title;
    refuseStaleRevision({ id, title }, cards.cardRead(id), card.expectedRevision);
    this.#refuseMerges(taskId, card.actions);
    refuseIdleActions(card.actions, isCarriedOut, tasks.get(taskId));
    const asked = card.validationDecision && this.#askingOf(taskId, id, card.validationDecision);
    refuseAnsweredQuestions(
      card,
      () => this.#askers(taskId).flatMap((asker) => answersFrom(cards, asker)),
      ({ card: past, at }) => marksFor(tasks.get(past.taskId ?? ''), at),
    );
    const written = {
      ...agentCard(withBrowser(taskId, card, this.#host.browsers)),
      ...(completion?.headSha !== undefined && { headSha: completion.headSha }),
      ...({ id, taskId, author: 'crewmate', meta: label } as const),
    };
    const raised = cards.put(written, () => {
      if (completion) this.#host.completions().offers(taskId, id, completion);
      if (asked) tasks.delivery.recordCheckFacts(taskId, { liveValidation: asked });
      alongside(id);
    });
    if (raised === undefined) {
      throw cardRefused(`the captain closed the note "${title}" (${id}), and this says nothing new.`);
    }
    return id;
  }

  /** What can be refused at once is, before anything is read of the change. */
  async #emitCompletion(
    taskId: string,
    card: EmittedCardInput,
    label: () => string,
    alongside: CrewCall['alongside'],
  ): Promise<string> {
    this.#refuseMerges(taskId, card.actions);
    refuseIdleActions(card.actions, this.#host.isCarriedOut, this.#host.tasks.get(taskId));
    const admitted = await this.#host.completions().admit(taskId, card);
    const cardId = this.emitCrewmateCard(taskId, admitted?.card ?? card, label(), admitted, alongside);
    if (admitted) this.#host.completions().shown(taskId, admitted);
    return cardId;
  }

  /** The record of the change's live validation with a request of it asked on the card; throws where none waits. */
  #askingOf(
    taskId: string,
    card: string,
    { request, action }: NonNullable<Card['validationDecision']>,
  ): LiveValidation {
    const { tasks, now } = this.#host;
    const { liveValidation, headSha: head = '' } = tasks.get(taskId)?.delivery ?? {};
    try {
      return recordValidation(
        liveValidation,
        { kind: 'decision', request, card, action },
        { head, now: now() },
      );
    } catch (error) {
      throw cardRefused(errorWords(error));
    }
  }

  /** A crewmate's line under one of its cards. What it gets wrong is answered in words. */
  #reply(
    taskId: string,
    { cardId: given, words: text, answersMessage }: CrewmateReply,
    alongside: CrewCall['alongside'],
  ): string {
    const { cards } = this.#host;
    const cardId = this.#idOf(taskId, given);
    const card = cards.stored(cardId);
    if (card && card.taskId !== taskId) return notYours(card);
    return cards.threads.replyFromCrewmate(taskId, { cardId, text, answersMessage }, alongside);
  }

  /** A crewmate may name a card as it did when it raised it. */
  #idOf(taskId: string, given: string): string {
    const own = crewmateCardId(taskId, given.trim());
    return this.#host.cards.stored(own) ? own : given.trim();
  }

  /** The task, with the others that review the same work: the captain answers their questions once. */
  #askers(taskId: string): readonly string[] {
    const { tasks } = this.#host;
    /** Some reviews name it by its id, others by its key. */
    const reviewedBy = (task: TaskRecord | undefined) => tasks.resolve(task?.shape?.review_of ?? '')?.id;
    const reviewed = reviewedBy(tasks.get(taskId));
    if (reviewed === undefined) return [taskId];
    return tasks.list().flatMap((task) => (reviewedBy(task) === reviewed ? task.id : []));
  }

  #refuseMerges(taskId: string, actions: readonly CardAction[]): void {
    if (isAnswerTask(this.#host.tasks, taskId)) {
      if (!actions.some(endsWork)) return;
      throw cardRefused("this task's deliverable is an answer, so there is no change to merge or to settle.");
    }
    const named = actions.find((action) => !endsWork(action) && readsLikeMerge(action));
    if (named) {
      throw cardRefused(
        `the action "${named.id}" reads like a merge but carries no merge effect, so a click on it would merge nothing. Name it for what its click does.`,
      );
    }
    if (actions.filter(mergeEffectOf).length > 1) throw cardRefused('a merge card offers one merge.');
  }
}

function notYours({ id, title }: Card): string {
  return `"${title}" (${id}) is not yours to write on. Write on your own cards, and tell the rest in your report.`;
}

function answersFrom(cards: CardService, taskId: string): readonly CaptainResolution[] {
  return cards.captainResolutionsSince(0, Number.POSITIVE_INFINITY, taskId);
}

/** Whether a click merges the work or settles it in another way. */
function endsWork(action: CardAction): boolean {
  return (mergeEffectOf(action) ?? settleEffectOf(action)) !== undefined;
}

function readsLikeMerge({ id, label }: CardAction): boolean {
  return /^merge(?:-|$)/i.test(id) || /^merge\b/i.test(label);
}
