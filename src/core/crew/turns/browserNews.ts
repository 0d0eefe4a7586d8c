/*
 * Turns what happened to a crewmate's browser into wakes for that crewmate and settles the cards
 * that asked for it. News is first kept through steer.keep, which gives back a function, and
 * calling that function hands the wake over. A return can also carry the captain's own words,
 * which are kept as a second wake behind the news. Returned and unanswered news is dropped when
 * the task is closed or unknown, while a withdrawal only closes cards.
 */
import { randomUUID } from 'node:crypto';
import { isClosedTask } from '../../../shared/records/task.ts';
import type { BrowserReturned } from '../../browser/captain/captainHands.ts';
import type { PageUnanswered } from '../../browser/captain/captainOpens.ts';
import type { HearsCaptain } from '../../cards/captainWords.ts';
import type { CardService } from '../../cards/cardService.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { type CrewSteering, SUPERVISOR_STEER } from '../crewCore.ts';

export interface BrowserNewsHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'get'>;
  readonly steer: Pick<CrewSteering, 'keep'>;
  readonly cards: Pick<CardService, 'about' | 'close' | 'resolve'>;
  readonly captainWrote: HearsCaptain;
}

/** Brings a crewmate what became of its browser in the captain's hands, once for each time. */
export class BrowserNews {
  readonly #host: BrowserNewsHost;

  constructor(host: BrowserNewsHost) {
    this.#host = host;
  }

  readonly returned = (taskId: string, { once, words, browser, ...facts }: BrowserReturned): void => {
    const { tasks, steer, cards, captainWrote } = this.#host;
    if (!this.#isOpen(taskId)) return;
    // Both wakes and the record of the captain's words are written in one atomic step, and only
    // the hand-over functions leave it.
    const handOvers = tasks.atomic(() => {
      const news = { facts: { kind: 'browser-returned', ...facts }, once } as const;
      const kept = [steer.keep(taskId, news, SUPERVISOR_STEER)];
      // Empty words count as none, so then only the news is kept.
      if (words) {
        // The random id gives each message a source of its own, even when the same words are said
        // twice.
        captainWrote({ source: `tab:${randomUUID()}`, kind: 'crewmate-tab', words, taskId });
        const line = { facts: { kind: 'crewmate-tab-line', words } } as const;
        const source = { actor: 'captain', via: 'card', decision: null, cardId: null } as const;
        kept.push(steer.keep(taskId, line, source));
      }
      return kept;
    });
    // Begins only after the atomic write has returned, in the order kept: the news first, then the
    // captain's words. Nothing here waits for the outcome.
    for (const handOver of handOvers) void handOver(true);
    // A sign-in that was lent answers its card itself, so answering it here would do so twice.
    if (facts.saved) return;
    // The request is answered by what the captain did. One about another browser says so when it is pressed.
    for (const card of cards.about(taskId)) {
      const { attachment: of, ended, actions } = card;
      const isOfIt =
        of?.kind === 'browser' &&
        of.handoff &&
        of.session === browser.session &&
        of.generation === browser.generation;
      // The action is found by its effect, not by its id or label; a card without one that opens
      // the browser is left alone.
      const taking = actions.find(({ effect }) => effect?.kind === 'open' && effect.target === 'browser');
      if (isOfIt && !ended && taking) cards.resolve(card, { actionId: taking.id });
    }
  };

  /** The crewmate took its request back, so nobody is asked any more. */
  readonly withdrawn = (taskId: string): void => {
    // Unlike a return, this compares neither session nor generation: each hand-over request of the
    // task that has not ended is closed.
    const { cards } = this.#host;
    for (const { id, attachment, ended } of cards.about(taskId)) {
      const isRequest = attachment?.kind === 'browser' && attachment.handoff;
      if (isRequest && !ended) cards.close(id, { actor: 'crewmate', taskId });
    }
  };

  readonly unanswered = (taskId: string, { once, ...facts }: PageUnanswered): void => {
    if (!this.#isOpen(taskId)) return;
    const news = { facts: { kind: 'page-unanswered', ...facts }, once } as const;
    void this.#host.steer.keep(taskId, news, SUPERVISOR_STEER)(true);
  };

  /**
   * A task that can't be found counts as closed.
   */
  #isOpen(taskId: string): boolean {
    const task = this.#host.tasks.get(taskId);
    return task !== undefined && !isClosedTask(task);
  }
}
