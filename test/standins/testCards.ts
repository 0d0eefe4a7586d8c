import { closeAnsweredTask } from '../../src/core/cards/answerTasks.ts';
import type { CardServiceHost } from '../../src/core/cards/cardHost.ts';
import { CardService } from '../../src/core/cards/cardService.ts';
import type { WrittenCard } from '../../src/core/cards/cardStack.ts';
import { CardStore } from '../../src/core/storage/cards/cardStore.ts';
import type { Card } from '../../src/shared/cards/card.ts';
import type { CardThread } from '../../src/shared/cards/thread.ts';
import type { ZwEvent } from '../../src/shared/records/event.ts';
import { TestTasks } from './testTasks.ts';

/** A card service on a record of its own, with everything that it told and asked. */
export class TestCards {
  readonly tasks = new TestTasks();
  readonly store = new CardStore(this.tasks.db, () => this.tasks.now);
  readonly pushes: (readonly Card[])[] = [];
  readonly threads: CardThread[] = [];
  readonly events: ZwEvent[] = [];
  readonly responded: string[] = [];
  /** Hears what the captain chose and closed. */
  hears: NonNullable<CardServiceHost['captainResponded']> = () => {};
  /** The tasks whose gate was looked at again. */
  readonly gated: string[] = [];
  readonly host: CardServiceHost;
  cards: CardService;

  constructor(t: { readonly after: (end: () => void) => void }, instead: Partial<CardServiceHost> = {}) {
    const { service } = this.tasks;
    this.host = {
      now: () => this.tasks.now,
      tasks: service,
      cardStore: this.store,
      syncCaptainGate: (taskId) => {
        this.gated.push(taskId);
        service.placement.settleGate(taskId);
      },
      closeAnsweredTask: (...choice) => closeAnsweredTask(service, ...choice),
      isServed: () => true,
      broadcastEvent: (event) => this.events.push(event),
      broadcastCards: (cards) => this.pushes.push(cards),
      broadcastThread: (thread) => this.threads.push(thread),
      captainResponded: (card, how) => {
        this.responded.push(`${card.id} ${how}`);
        this.hears(card, how);
      },
      ...instead,
    };
    this.cards = new CardService(this.host);
    service.placement.readCards((taskId) => this.cards.gatesOf(taskId));
    t.after(() => this.cards.dispose());
  }

  /** What the app's next start finds. */
  restart(): CardService {
    this.cards.dispose();
    this.cards = new CardService(this.host);
    return this.cards;
  }

  /** Raises or revises a card of the task's crewmate, as it does in the middle of its turn. */
  emit(fields: Partial<WrittenCard> = {}): void {
    this.cards.put({
      id: 'card-t1-1',
      taskId: 't1',
      author: 'crewmate',
      priority: 30,
      title: 'Pick one',
      meta: 'crewmate 1',
      body: '<p>One or two?</p>',
      actions: [{ id: 'one', label: 'One', default: true }],
      ...fields,
    });
  }

  /** The crewmate's turn ends. */
  closeOut(taskId = 't1'): void {
    this.cards.closeOut({ actor: 'crewmate', taskId });
  }

  /** The captain looks at the card as it is shown. */
  look(cardId = 'card-t1-1'): void {
    this.cards.seen(cardId, this.cards.shown(cardId)?.offerId ?? '');
  }

  /** What was recorded of the card, each by its kind and what tells it from others. */
  recorded(cardId: string): readonly string[] {
    return this.store
      .observations(cardId)
      .map(({ kind, payload }) =>
        [kind, payload.basis ?? payload.reason ?? payload.actionId].join(' ').trim(),
      );
  }
}
