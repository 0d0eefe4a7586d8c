import { escapeCardText } from '../../../shared/cards/text.ts';
import { excerpt } from '../../../shared/common/cutText.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { type AskRecord, askReceipt, ownWordsOf } from '../../../shared/records/ask.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import type { HostCards } from '../../cards/hostCards.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { ANSWER_MISSING_REF, answerMissingWake } from '../../wakes/answers.ts';
import { factsOf } from '../../wakes/wakeWords.ts';
import type { SteerwrightTurn } from '../turn.ts';
import type { AskEnding } from './askEnding.ts';
import { entriesSinceDue, judgeDelivery } from './delivery.ts';

/** How much of a message its retry quotes: after a crash the conversation may not hold it. */
const RETRY_WORDS_LIMIT = 1_000;

export const ANSWER_NOTICE_PREFIX = 'card-ask-';
export const ANSWER_NOTICE_TITLE = said('steerwrightNoAnswer');

export interface AnswerCheckHost {
  readonly tasks: Pick<TaskService, 'atomic' | 'capture'>;
  readonly inbox: Pick<InboxStore, 'ack' | 'enqueue' | 'allFor' | 'inFlight'>;
  readonly ending: AskEnding;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  /** Nobody answers the message any more, so the card that it was written under waits for it no longer. */
  readonly giveUp: (typedUnder: NonNullable<AskRecord['typedUnder']>) => void;
  /** Whether the steerwright has cards to answer on; without them its words are the answer. */
  readonly showsCards: () => boolean;
  /** Serves the message once more, as it was sent. */
  readonly askAgain: (askId: string) => void;
}

/**
 * Sees to it that no message ends unanswered in silence. What a turn did after it had read a message answers it; a message
 * that nothing answered gets one turn that may only show the answer, and after that a card tells the captain.
 */
export class AnswerDeliveryCheck {
  readonly #host: AnswerCheckHost;

  constructor(host: AnswerCheckHost) {
    this.#host = host;
  }

  /** A turn begins: messages that it is to answer beside those that it reads are judged at its end as well. */
  beginTurn(turn: SteerwrightTurn): void {
    const { capture } = this.#host.tasks;
    for (const row of turn.rows) {
      const retried = factsOf(row, 'answer-missing')?.askId;
      const ask = retried === undefined ? undefined : capture.getAsk(retried);
      if (ask) {
        turn.retryOf = ask.id;
        if (ask.delivery !== 'retrying') capture.setAskDelivery(ask.id, 'retrying');
      }
      const request = factsOf(row, 'requested-response')?.request.id;
      if (request === undefined) continue;
      for (const { id, delivery } of capture
        .listUnendedAsks()
        .filter(({ requestId }) => requestId === request)) {
        if (delivery === 'covered') capture.fallsDue(id, 'pending');
        turn.answered.push(id);
      }
    }
  }

  /** The turn's closing words stand under a card as the answer to what was written there. */
  creditReply(cardId: string, askIds: readonly string[], at: number): void {
    const { capture } = this.#host.tasks;
    const under = askIds.filter((askId) => capture.getAsk(askId)?.typedUnder?.cardId === cardId);
    capture.noteDelivery(under, { outcome: 'action', kind: 'reply', tool: 'reply', ref: cardId, at });
  }

  /** Judges what the turn read, within the write of its end; answers the messages that the captain must hear of. */
  endTurn(turn: SteerwrightTurn): readonly string[] {
    const { capture } = this.#host.tasks;
    if (turn.failure) {
      for (const askId of turn.askIds) {
        if (capture.getAsk(askId)?.delivery === 'pending') capture.setAskDelivery(askId, 'held');
      }
      for (const askId of turn.answered) capture.setAskDelivery(askId, 'covered');
      return [];
    }
    const said = !this.#host.showsCards() && turn.closing !== '';
    // The last words of a turn stand beside what it read, and not beside the message that a crewmate's answer is for.
    const unheard = turn.answered.filter((askId) => !turn.askIds.includes(askId));
    const heard = turn.owed.filter((askId) => !unheard.includes(askId));
    return [...this.#judge(heard, { said }), ...this.#judge(unheard, { said, isHeard: false })];
  }

  /**
   * Takes up what the app was closed in: the messages that a turn had read, and those whose one retry was served. What
   * still waits on the lane is judged by the turn that serves it.
   */
  reconcile(askIds: readonly string[]): void {
    const retries = this.#retried();
    const owed = this.#host.tasks.capture
      .listUnendedAsks()
      .filter(({ id, delivery }) => delivery === 'retrying' && !retries.has(id));
    this.tell(
      this.#host.tasks.atomic(() =>
        this.#judge([...new Set([...askIds, ...owed.map(({ id }) => id)])], { isHeard: false }),
      ),
    );
  }

  /** Messages ended by the captain's choice on a card: nobody asks any more for the answers that some of them waited for. */
  captainResponded(): void {
    const { tasks, inbox } = this.#host;
    const ended = inbox.allFor(STEERWRIGHT_RECIPIENT).filter((row) => {
      const ask = tasks.capture.getAsk(factsOf(row, 'answer-missing')?.askId ?? '');
      return ask !== undefined && ask.acceptedAt !== null;
    });
    inbox.ack(ended.map(({ id }) => id));
  }

  /** Asks for the answers that work or a question to a crewmate still owed when it ended. */
  sweep(): void {
    const { tasks, ending } = this.#host;
    for (const thread of ending.openThreads()) {
      const { ask, work } = thread;
      if (ask.delivery !== 'covered' || (ask.requestId === null && work.length === 0)) continue;
      if (wasAnsweredLate(ask)) continue;
      if (
        ending.state(thread).kind !== 'missing' ||
        this.#isUnderWay(
          thread.ask,
          work.map(({ id }) => id),
        )
      )
        continue;
      tasks.atomic(() => {
        if (work.length > 0 && work.every(({ status }) => status === 'dropped')) {
          tasks.capture.markAnswered(ask.id, null);
        } else this.#retry(ask);
      });
    }
  }

  /** Tells the captain of messages without an answer; each is over with its card, or neither is kept. */
  tell(askIds: readonly string[]): void {
    const { tasks, hostCards, giveUp } = this.#host;
    for (const askId of askIds) {
      const ask = tasks.capture.getAsk(askId);
      if (ask === undefined) continue;
      const card = this.notice(ask);
      hostCards.raiseHostCard(card, () => tasks.capture.setAskDelivery(askId, 'unresolved', card.id));
      if (ask.typedUnder) giveUp(ask.typedUnder);
    }
  }

  /** The card of a message that got no answer, as the start declares it too. */
  notice(ask: AskRecord): HostCard {
    const sent = saidMark(said('steerwrightYourMessageAt', { time: { time: ask.at } }), 'figcaption');
    return {
      id: ANSWER_NOTICE_PREFIX + ask.id,
      title: ANSWER_NOTICE_TITLE,
      meta: '',
      body: `<p>${saidMark(said('steerwrightNoAnswerTold'))}</p><figure>${sent}<blockquote>${escapeCardText(askReceipt(ask))}</blockquote></figure>`,
      actions: [
        {
          id: 'ask-again',
          label: said('steerwrightAskAgain'),
          default: true,
          press: () => ({ alongside: () => this.#host.askAgain(ask.id) }),
        },
        { id: 'leave-it', label: said('steerwrightLeaveIt'), declines: true, press: () => ({}) },
      ],
    };
  }

  /** Where words are all that the steerwright can answer with, what it `said` counts like an action. */
  #judge(askIds: readonly string[], { isHeard = true, said = false } = {}): readonly string[] {
    const { tasks, ending } = this.#host;
    return askIds.flatMap((askId) => {
      const thread = ending.thread(askId);
      if (thread === undefined || thread.ask.acceptedAt !== null) return [];
      const { ask } = thread;
      const since = entriesSinceDue(ask);
      const verdict = judgeDelivery(ask.delivery, since, isHeard);
      if (verdict === undefined) return [];
      const asks = ask.requestId !== null && ending.isCovered(thread);
      if (verdict === 'covered' || asks || said) {
        tasks.capture.setAskDelivery(askId, 'covered');
        const hasMore =
          asks || since.some((entry) => entry.outcome === 'action' && ['card', 'work'].includes(entry.kind));
        // A nod, a record or a line under a card leaves nothing that the captain could accept later.
        if (!hasMore) tasks.capture.markAnswered(askId, null);
        return [];
      }
      if (verdict === 'notice') return [askId];
      this.#retry(ask);
      return [];
    });
  }

  #retry(ask: AskRecord): void {
    const { tasks, inbox } = this.#host;
    tasks.capture.fallsDue(ask.id, 'retrying');
    if (this.#retried().has(ask.id)) return;
    inbox.enqueue(
      STEERWRIGHT_RECIPIENT,
      answerMissingWake(ask.id, excerpt(ownWordsOf(ask).trim(), RETRY_WORDS_LIMIT)),
      ANSWER_MISSING_REF,
      'agent',
    );
  }

  /** The messages whose retry waits on the lane or is being served. */
  #retried(): ReadonlySet<string> {
    return new Set(this.#rows().flatMap((row) => factsOf(row, 'answer-missing')?.askId ?? []));
  }

  /** Whether something about the message's work still has to be read by the steerwright, which may answer it then. */
  #isUnderWay({ requestId }: AskRecord, work: readonly string[]): boolean {
    const about = new Set([...work, ...(requestId === null ? [] : [requestId])]);
    return this.#rows().some(({ ref }) => ref !== undefined && about.has(ref));
  }

  #rows(): readonly InboxRow[] {
    const { inbox } = this.#host;
    return [...inbox.allFor(STEERWRIGHT_RECIPIENT), ...inbox.inFlight(STEERWRIGHT_RECIPIENT)];
  }
}

/** Once a message that fell due was answered with a card, nothing more is asked for it, whatever that card asks. */
function wasAnsweredLate(ask: AskRecord): boolean {
  const isDueSince = ask.deliveryFacts.retryOf !== undefined;
  return (
    isDueSince && entriesSinceDue(ask).some((entry) => entry.outcome === 'action' && entry.kind === 'card')
  );
}
