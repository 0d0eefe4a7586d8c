import type { Card } from '../../shared/cards/card.ts';
import { endedView } from '../../shared/cards/ended.ts';
import { cardPresentation } from '../../shared/cards/stack.ts';
import type { CardObservationActor } from '../storage/cards/observation.ts';
import { isAnswerTask } from './answerTasks.ts';
import type { CardExitReason } from './cardEvidence.ts';
import type { CardServiceHost } from './cardHost.ts';
import type { CardStack } from './cardStack.ts';
import { heldMergeOf } from './heldMerge.ts';

export interface AuthorsClose {
  readonly note?: string | undefined;
  /** What the captain reads of it on a card that stays; the note, unless it says otherwise. */
  readonly shownReason?: string;
  /** Gets within the write whether the card stays on their screen. */
  readonly alongside?: ((stays: boolean) => void) | undefined;
}

/** Every way for a card to leave without a choice. */
export class CardExits {
  readonly #host: CardServiceHost;
  readonly #stack: CardStack;

  constructor(host: CardServiceHost, stack: CardStack) {
    this.#host = host;
    this.#stack = stack;
  }

  /** The app or a card's author takes it down; what the captain had seen of it goes with it. */
  withdraw(
    card: Card,
    actor: CardObservationActor,
    reason: CardExitReason,
    note?: string,
    alongside: () => void = () => {},
  ): void {
    const chosen = reason === 'host-withdrawal' ? undefined : note;
    this.#stack.leave(card, chosen, () => {
      this.#stack.evidence.noteExit(card, actor, 'host', { reason, note });
      this.#dropFiled(card);
      alongside();
    });
  }

  /**
   * A card's author closes it. One that the captain had seen stays on their screen, marked ended, until they close it as
   * well; answers whether it does.
   */
  closeByAuthor(card: Card, actor: CardObservationActor, close: AuthorsClose): boolean {
    const { note, shownReason = note, alongside = () => {} } = close;
    if (!card.seen && card.sentBackAt === undefined) {
      this.withdraw(card, actor, 'author-withdrawal', note, () => alongside(false));
      return false;
    }
    const ended = { at: this.#host.now(), by: card.author, ...(shownReason && { reason: shownReason }) };
    this.#stack.end(card, endedView(this.#stack.stage.shown(card), ended), () => {
      this.#stack.evidence.noteExit(card, actor, 'host', { reason: 'author-withdrawal', note });
      this.#dropFiled(card);
      alongside(true);
    });
    return true;
  }

  /** The captain closes a card without choosing. What still needs them is only put aside. */
  dismiss(card: Card): void {
    if (card.ended) this.#leaveEnded(card);
    else if (this.#staysOpen(card)) this.putAside(card, true);
    else this.#closedByCaptain(card, 'closed');
  }

  /** The captain presses a note's one button; `alongside` is written with that. */
  acknowledge(card: Card, alongside: () => void): void {
    if (card.ended) this.#leaveEnded(card, alongside);
    // It will offer its merge again, so it can't be done with.
    else if (heldMergeOf(card)) this.#stack.save({ ...card, minimized: true }, alongside);
    else this.#closedByCaptain(card, 'done', alongside);
  }

  /** Puts a card aside, where it stays until it changes, or brings it back. */
  putAside(card: Card, aside: boolean): void {
    const { minimized: _, ...shown } = card;
    this.#stack.save(aside ? { ...shown, minimized: true } : shown, () => {});
  }

  #closedByCaptain(card: Card, reason: CardExitReason, alongside: () => void = () => {}): void {
    this.#stack.leave(card, undefined, () => {
      this.#stack.evidence.noteExit(card, 'captain', 'stage', { reason });
      this.#dropFiled(card);
      if (card.author === 'crewmate') this.#host.crewmateCardClosed?.(card, reason === 'done');
      this.#host.captainResponded?.(card, 'close');
      alongside();
    });
  }

  /** What closed the card stands as its author gave it: the captain only clears their screen. */
  #leaveEnded(card: Card, alongside: () => void = () => {}): void {
    this.#stack.leave(card, this.#stack.evidence.lastExitNote(card), alongside);
  }

  #staysOpen(card: Card): boolean {
    if (cardPresentation(card) === 'attention' || heldMergeOf(card)) return true;
    return card.answering === true && isAnswerTask(this.#host.tasks, card.taskId);
  }

  /** The row that stood in the task graph for a card without a task goes with the card. */
  #dropFiled({ id, title }: Card): void {
    const filed = this.#host.tasks.capture.openCardTaskFor(id);
    if (filed === undefined) return;
    this.#host.tasks.close(filed.id, { status: 'dropped', reason: 'superseded', actor: 'host', text: title });
  }
}
