import { randomUUID } from 'node:crypto';
import { NOTE_CARD_PRIORITY, STEERWRIGHT_CARD_META } from '../../../shared/cards/card.ts';
import { STEERWRIGHT_CARD_PREFIX } from '../../../shared/cards/ids.ts';
import { escapeCardText } from '../../../shared/cards/text.ts';
import {
  closingDropped,
  closingFinished,
  closingMerged,
  closingPull,
  closingReleased,
} from '../../../shared/i18n/messages.ts';
import { type CloseReason, isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';

type Host = Pick<SettleServiceHost, 'cards' | 'tasks'>;

/** Where the answer to a message belongs whose work closes. */
export type AnswerPlace = { readonly kind: 'revise' | 'quiet' | 'note' };

/** Tells the captain, in the steerwright's sentence, what became of work that it closed without them. */
export class ClosingNotes {
  readonly #host: Host;
  /** Where messages of the captain's are answered. */
  readonly #placeOf: (taskId: string) => AnswerPlace;

  constructor(host: Host, placeOf: (taskId: string) => AnswerPlace) {
    this.#host = host;
    this.#placeOf = placeOf;
  }

  place(task: TaskRecord): void {
    const { cards, tasks } = this.#host;
    const sentence = task.closing?.note?.trim();
    // What no crewmate began is told in Activity alone.
    if (!sentence || task.startedAt === null || this.#isTold(task)) return;
    if (this.#closer(task.id) !== 'steerwright') return;
    const answers = tasks.capture.asksAbove(task.id).length > 0;
    const place = this.#placeOf(task.id);
    // Another card has the answer, or the work goes on elsewhere and answers later.
    if (place.kind === 'quiet' || (answers && place.kind === 'revise')) return;
    cards.put({
      id: STEERWRIGHT_CARD_PREFIX + randomUUID(),
      taskId: task.id,
      author: 'steerwright',
      priority: NOTE_CARD_PRIORITY,
      title: titleOf(task),
      meta: STEERWRIGHT_CARD_META,
      body: `<p>${escapeCardText(sentence)}${pullLink(task)}</p>`,
      actions: [],
      ...(answers && task.status === 'done' && { answering: true }),
    });
  }

  #closer(taskId: string): string | undefined {
    return this.#host.tasks.timeline(taskId).findLast(({ kind, data }) => kind === 'status' && data?.reason)
      ?.actor;
  }

  /** The crewmate's own story of the change stays up. */
  #isTold({ id, status, delivery }: TaskRecord): boolean {
    const offered = new Set(delivery?.completionOffers?.map(({ cardId }) => cardId));
    return (
      status === 'done' &&
      this.#host.cards
        .about(id)
        .some((card) => offered.has(card.id) && card.actions.length === 0 && !card.ended)
    );
  }
}

const TITLES: Readonly<Partial<Record<CloseReason, typeof closingMerged>>> = {
  merged: closingMerged,
  landed: closingMerged,
  released: closingReleased,
};

/** What became of a closed task, such as "SCR-3 merged"; nothing for one that is open. */
export function closedTitle(task: TaskRecord): string | undefined {
  return isClosedTask(task) ? titleOf(task) : undefined;
}

function titleOf(task: TaskRecord): string {
  const otherwise = task.status === 'dropped' ? closingDropped : closingFinished;
  return (TITLES[task.closedReason ?? 'finished'] ?? otherwise)({ key: taskHandle(task) });
}

function pullLink({ closedReason, delivery }: TaskRecord): string {
  const { prUrl, prNumber, changeLabel } = delivery ?? {};
  if (closedReason !== 'merged' || prUrl === undefined || prNumber === undefined) return '';
  const words = closingPull({ change: changeLabel ?? `#${prNumber}` });
  return ` <a href="${escapeCardText(prUrl)}">${escapeCardText(words)}</a>`;
}
