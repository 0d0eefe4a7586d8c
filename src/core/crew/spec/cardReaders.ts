import type { Card } from '../../../shared/cards/card.ts';
import { cardCrewmateGone } from '../../../shared/i18n/messages.ts';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { Attachments } from '../../attachments/attachments.ts';
import { isAnswerTask } from '../../cards/answerTasks.ts';
import { type CardClick, type ChoiceTaker, choiceWake } from '../../cards/cardClick.ts';
import type { ReplyReader } from '../../cards/cardReplies.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { withNotes } from '../../wakes/captain.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import type { CrewSteering, SteerSource } from '../crewCore.ts';
import { type ConsentHost, keepConsent } from '../holds/cardConsent.ts';

export interface CardReadersHost extends ConsentHost {
  readonly steer: Pick<CrewSteering, 'keep'>;
  readonly tasks: Pick<TaskService, 'delivery' | 'get' | 'graph' | 'resolve'>;
  readonly attachments: Pick<Attachments, 'keepImages'>;
}

/**
 * Brings a crewmate what the captain chooses on its cards, writes under them and closes. Each lies on its task's lane as
 * soon as it is kept, so that none is lost on the way.
 */
export class CrewCardReaders {
  readonly #host: CardReadersHost;

  constructor(host: CardReadersHost) {
    this.#host = host;
  }

  readonly steer: ChoiceTaker = (click: CardClick) => {
    const { taskId = '' } = click.card;
    // Once a review is closed, its questions are for whoever did the work.
    const reviewed = this.#host.tasks.get(taskId)?.shape?.review_of ?? '';
    const reader = this.#openTask(taskId) ?? this.#openTask(reviewed);
    if (reader === undefined) throw new CardChoiceUnavailableError(cardCrewmateGone());
    let handOver: (() => Promise<void>) | undefined;
    return {
      alongside: () => {
        handOver = this.#keep(reader, click.card, choiceWake(click), click.by);
      },
      afterwards: () => handOver?.(),
    };
  };

  readonly reply: ReplyReader = async ({ card, text, notes, images }) => {
    const reader = this.#openTask(card.taskId);
    if (reader === undefined) throw new Error(cardCrewmateGone());
    const attachments = images.length === 0 ? undefined : await this.#host.attachments.keepImages(images);
    let handOver: (() => Promise<void>) | undefined;
    return {
      alongside: (messageId) => {
        const { id, title } = card;
        const facts = {
          kind: 'thread-reply',
          card: { id, title },
          words: withNotes(text, notes),
          messageId,
        } as const;
        const told = { facts: { ...facts, ...(attachments && { attachments }) } };
        handOver = this.#keep(reader, card, told, 'captain');
      },
      afterwards: () => handOver?.(),
    };
  };

  /** The captain closed the card without choosing, or said with its one button that they read it. */
  readonly closed = (card: Card, isRead: boolean): void => {
    const reader = this.#openTask(card.taskId);
    if (reader === undefined) return;
    // That accepts the answer, which ends the task.
    if (isRead && card.answering && isAnswerTask(this.#host.tasks, card.taskId)) return;
    const { id, title } = card;
    const facts = { kind: 'card-closed', card: { id, title }, ...(isRead && { read: true }) } as const;
    const handOver = this.#keep(reader, card, { facts }, 'captain');
    // The close is kept by then.
    queueMicrotask(() => void handOver());
  };

  readonly chosen = (click: CardClick): void => keepConsent(this.#host, click);

  /** The task's id while it has, or will have, a crewmate. */
  #openTask(reference = ''): string | undefined {
    const task = this.#host.tasks.resolve(reference);
    return task && !isClosedTask(task) ? task.id : undefined;
  }

  #keep(
    taskId: string,
    { id: cardId }: Pick<Card, 'id'>,
    wake: TypedWake,
    by: CardClick['by'],
  ): () => Promise<void> {
    const actor: SteerSource['actor'] = by === 'captain' ? 'captain' : 'supervisor';
    const handOver = this.#host.steer.keep(taskId, wake, { actor, via: 'card', decision: null, cardId });
    return async () => void (await handOver(true));
  }
}
