import { z } from 'zod';
import { formatDurationShort } from '../../shared/common/duration.ts';
import { kindWords, OPERATIONAL } from './kindWords.ts';
import { aboutCrewmate, aboutTask, type WakeKeyedTask, wakeTask } from './tasks.ts';
import type { HoldWay, OnceWake, TypedWake } from './wake.ts';

const note = z.object({ id: z.string(), title: z.string() });
type Note = z.infer<typeof note>;

const nudge = {
  /** The captain's words under a card wait for the crewmate. */
  thread: z.boolean(),
  /** A card of the task that asks the captain nothing. */
  note: note.optional(),
  /** The work is one step of a larger run, which goes on with its report. */
  step: z.boolean().optional(),
  /** The task delivers an answer, and no change. */
  answer: z.boolean().optional(),
};
export type IdleNudge = z.infer<z.ZodObject<typeof nudge>>;

/** What the crewmate reported last, or why its last turn failed. */
const last = z.object({ what: z.enum(['report', 'problem']), text: z.string() });
export type LastWords = z.infer<typeof last>;

const stall = {
  task: wakeTask,
  /** Absent while no conversation of the crewmate is open. */
  crewmate: z.string().optional(),
  key: z.string(),
  idleMs: z.number(),
  thread: z.boolean(),
  /** The crewmate was nudged, and is idle all the same. */
  nudged: z.boolean(),
  /** How many of these the steerwright has had, with this one. */
  wakes: z.number(),
  note: note.optional(),
  last: last.optional(),
  /** What the crewmate asked of the steerwright, which has not acted on it. */
  asked: z.string().optional(),
};
type Stall = z.infer<z.ZodObject<typeof stall>>;

const owed = {
  held: z.string(),
  task: wakeTask,
  /** What the crewmate waits on the captain to do. */
  reason: z.string().optional(),
  idleMs: z.number(),
  wakes: z.number(),
};
type Owed = z.infer<z.ZodObject<typeof owed>>;

const finishedOpen = {
  key: z.string(),
  task: wakeTask,
  finishedMs: z.number(),
  /** The words that still wait for the crewmate. */
  waiting: z.array(z.string()).readonly(),
};

/** How a task is held that waits on the captain. */
export const CAPTAIN_GATE_HOLD = 'captain-gate';
const SECOND_TIME = ' This is the second time you are told, and nothing has moved since the first.';

export const IDLE_THREAD_NUDGE_TEXT =
  'The captain wrote to you under one of your cards, and your answer is still missing. Answer there with reply_in_thread first, then go on with your work or report what keeps you from it.';
export const IDLE_STEP_NUDGE_TEXT =
  'Your turn has ended and nothing of your step runs. What comes after it waits for your report: finish the step and report its result, or report what keeps you from it.';
export const IDLE_ANSWER_NUDGE_TEXT =
  'Your turn has ended, and nothing of your task runs or waits. Carry on with what is left. If your answer is complete, report with finished true.';
export const IDLE_NUDGE_TEXT =
  'Your turn has ended, and nothing of your task runs or waits. Carry on with what is left. If the work is complete, report with finished true; if something keeps you from going on, report what it is and who can help.';

/** What moves work on whose crewmate sits idle. */
export const IDLE_WORDS = {
  'idle-nudge': kindWords(nudge, nudgeWords),
  'idle-stall': kindWords(stall, stallWords),
  'idle-owed': kindWords(owed, owedWords),
  'finished-open': kindWords(
    finishedOpen,
    ({ key, task, finishedMs, waiting }) =>
      `${OPERATIONAL} task ${key} "${task.title}" declared its work finished ${formatDurationShort(finishedMs)} ago and is still open, ` +
      'with nothing up for the captain to decide and no reminder about it left to come. ' +
      'Close it with settle_task done if the record bears that out, or steer its crewmate with what is still missing. You are told this once.' +
      (waiting.length === 0
        ? ''
        : ` A message still waits for its crewmate, which holds your close. ${waiting.map((words) => `"${words}"`).join(' ')}`),
  ),
};

/** Sets an idle crewmate going. It never asks for an outcome that was shown already. */
export function idleNudge(facts: IdleNudge): TypedWake {
  return { facts: { kind: 'idle-nudge', ...facts } };
}

export function idleStallWake(facts: Stall): TypedWake {
  return { facts: { kind: 'idle-stall', ...facts }, ways: idleStallWays(facts.task.id) };
}

/** A task waits on the captain, who has no card to answer. */
export function idleOwedWake(facts: Omit<Owed, 'held'>): TypedWake {
  const ways = crewHoldWays(facts.task.id);
  return { facts: { kind: 'idle-owed', held: CAPTAIN_GATE_HOLD, ...facts }, ways };
}

/** Told once for each time that the work was declared finished. */
export function finishedOpenWake(
  { key, id, title }: WakeKeyedTask,
  {
    finishedAt,
    now,
    waiting,
  }: { readonly finishedAt: number; readonly now: number; readonly waiting: readonly string[] },
): OnceWake {
  return {
    facts: { kind: 'finished-open', key, task: { id, title }, finishedMs: now - finishedAt, waiting },
    once: `finished-open:${finishedAt}`,
  };
}

/** What the steerwright can do about a crewmate that nothing moves. Each is a whole call. */
export function idleStallWays(taskId: string): readonly HoldWay[] {
  return [
    steerWay(taskId, 'Ask its crewmate what keeps it', IDLE_ASK_TEXT),
    {
      label: 'End the work for good',
      tool: 'interrupt_crewmate',
      args: {
        task_id: taskId,
        mode: 'cancel',
        closing_sentence: 'The work stood still, and was ended as it was.',
      },
    },
  ];
}

/** What the steerwright can do about a crewmate that waits on the captain without a card. */
export function crewHoldWays(taskId: string): readonly HoldWay[] {
  return [
    steerWay(taskId, 'Have its crewmate ask the captain on a card', OWED_CARD_TEXT),
    steerWay(taskId, 'Have it go on without the captain', OWED_GO_ON_TEXT),
  ];
}

const IDLE_ASK_TEXT =
  'Nothing has moved on your task for a while. Take its next step now, or report what keeps you from it and what would help.';
const OWED_CARD_TEXT =
  'The captain has no card from you, so nobody knows that you wait. Put your question on a card, and report with waiting_on_captain naming it.';
const OWED_GO_ON_TEXT =
  'The captain has no card from you. Go on with whatever does not need them, take the choice that is easiest to undo, and say in your report which one you took.';

function steerWay(taskId: string, label: string, message: string): HoldWay {
  return { label, tool: 'steer_crewmate', args: { task_id: taskId, message } };
}

function nudgeWords({ thread, note, step, answer }: IdleNudge): string {
  if (thread) return IDLE_THREAD_NUDGE_TEXT;
  if (step) return IDLE_STEP_NUDGE_TEXT;
  const words = answer ? IDLE_ANSWER_NUDGE_TEXT : IDLE_NUDGE_TEXT;
  if (note === undefined) return words;
  return `${words} Besides, ${noteWords(note)} is up. If you wait for the captain to answer it, report with waiting_on_captain naming it; do not post it again.`;
}

function stallWords(facts: Stall): string {
  const { task, crewmate, key, idleMs, thread, nudged, wakes, note, last, asked } = facts;
  const up = thread
    ? "the captain's words under its card unanswered"
    : note === undefined
      ? 'no card up'
      : `only ${noteWords(note)} up, which asks the captain nothing`;
  return [
    `${aboutCrewmate(crewmate ?? `the crewmate on ${key}`, task)} has been idle for ${formatDurationShort(idleMs)}`,
    ` with nothing running, nothing queued and ${up}`,
    nudged ? "; the host's nudge did not move it." : '.',
    note && !thread ? ' If you steer it, tell it what comes next and never to post it again.' : '',
    wakes > 1 ? SECOND_TIME : '',
    asked === undefined ? '' : ` It waits for you to act on what it asked: ${asked}`,
    last === undefined || asked !== undefined ? '' : lastWords(last),
  ].join('');
}

function lastWords({ what, text }: LastWords): string {
  return what === 'report' ? ` Its last report: ${text}` : ` Its last turn hit a problem: ${text}`;
}

function owedWords({ held, task, reason, idleMs, wakes }: Owed): string {
  if (held !== CAPTAIN_GATE_HOLD) {
    return `${aboutTask(task)} was held for a count that an earlier version kept. Holds by count are retired, so nothing holds it for that now.`;
  }
  const waits = reason === undefined ? '' : ` (its crewmate waits on them to ${reason})`;
  return (
    `${aboutTask(task)} is held for the captain${waits} and has had no card up for ${formatDurationShort(idleMs)}: ` +
    `its crewmate cannot move until the captain answers one.${wakes > 1 ? SECOND_TIME : ''}`
  );
}

function noteWords({ id, title }: Note): string {
  return `the note "${title}" (${id})`;
}
