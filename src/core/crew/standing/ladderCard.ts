/*
 * Builds the stall card out of a task's record, the time and the crewmate's last words. It changes
 * nothing itself: the effects of both buttons are handed in, and each is wrapped so that a closed
 * task refuses the press. The card's id follows from the task's alone, which lets other code find
 * the card without keeping a reference to it.
 */
import { escapeCardText } from '../../../shared/cards/text.ts';
import { formatDurationShort } from '../../../shared/common/duration.ts';
import { cardCrewmateGone } from '../../../shared/i18n/messages.ts';
import { said, saidMark } from '../../../shared/i18n/said.ts';
import { isClosedTask, type TaskRecord, taskHandle } from '../../../shared/records/task.ts';
import type { ClickOwner } from '../../cards/cardClick.ts';
import type { HostCard } from '../../cards/hostCard.ts';
import { CardChoiceUnavailableError } from '../../cards/press.ts';
import type { LastWords } from '../../wakes/idle.ts';

/** How the ids of stall cards begin; the rest is the task's. */
export const STALL_CARD = 'card-stall-';

/**
 * Gives each task one stall card at most: 'two' gives 'card-stall-two', whichever run raised it.
 */
export function stallCardId(taskId: string): string {
  return STALL_CARD + taskId;
}

export function stallCardTitle(title: string, stuckMs: number) {
  return said('crewStalledTitle', { title, time: formatDurationShort(stuckMs) });
}

/** What the buttons of a stall card do. */
export interface StallChoices {
  readonly nudge: ClickOwner;
  readonly stop: ClickOwner;
}

/** Tells the captain of work that nothing moves. */
export function stallCard(
  task: TaskRecord,
  { now, last }: { readonly now: number; readonly last?: LastWords | undefined },
  { nudge, stop }: StallChoices,
): HostCard {
  const { id, title, idleSince, gate } = task;
  // Only a gate that waits on the captain has its reason quoted; a gate of another kind adds no
  // paragraph.
  const waits = gate?.kind === 'captain' ? gate.reason : undefined;
  return {
    id: stallCardId(id),
    taskId: id,
    title: stallCardTitle(title, now - (idleSince ?? now)),
    meta: taskHandle(task),
    body: [
      saidMark(said('crewStalledWords'), 'p'),
      ...(waits === undefined ? [] : [quoted(said('crewStalledWaits'), waits)]),
      ...(last === undefined
        ? []
        : [quoted(said(last.what === 'report' ? 'crewStalledLast' : 'crewStalledProblem'), last.text)]),
    ].join(''),
    actions: [
      { id: 'nudge', label: said('crewStalledNudge'), default: true, press: whileLive(task, nudge) },
      { id: 'stop', label: said('taskBarDrop'), press: whileLive(task, stop) },
    ],
  };
}

/**
 * The check runs at the press and not when the card is built. It throws before the wrapped owner
 * is called, so neither a steer nor a discard begins.
 */
function whileLive(task: TaskRecord, press: ClickOwner): ClickOwner {
  return (click) => {
    if (isClosedTask(task)) throw new CardChoiceUnavailableError(cardCrewmateGone());
    return press(click);
  };
}

/**
 * The body is markup, so the quoted words are escaped: a "<" in a crewmate's report shows as text
 * and can't open a tag.
 */
function quoted(lead: ReturnType<typeof said>, words: string): string {
  return `${saidMark(lead, 'p')}<blockquote>${escapeCardText(words)}</blockquote>`;
}
