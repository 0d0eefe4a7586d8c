/*
 * Turns the captain's open messages into short rows of facts, keyed by message id, so that a turn
 * can be told what is still owed. AskEnding decides which messages are open, where they stand and
 * which work to list; the code here only words it, and leaves out fields that have nothing to say.
 */
import { excerpt } from '../../../shared/common/cutText.ts';
import { taskHandle } from '../../../shared/records/task.ts';
import type { FactRow } from '../context/facts.ts';
import type { AskEnding, AskThread } from './askEnding.ts';

/** How much of a message's words each turn is told while it is open. */
const WORDS_LIMIT = 120;

/** The captain's open messages with their work, as each turn is told of them. */
export function openThreadRows(ending: AskEnding): ReadonlyMap<string, FactRow> {
  return new Map(ending.openThreads(true).map((thread) => [thread.ask.id, rowOf(thread, ending)]));
}

function rowOf(thread: AskThread, ending: AskEnding): FactRow {
  const { id, at, text, attachments, hintTaskId, turnState } = thread.ask;
  // Whitespace is collapsed before the length is measured, so line breaks do not use up the limit:
  // 120 characters fit, and 121 add the `whole` pointer.
  const words = text.replace(/\s+/g, ' ').trim();
  const state = ending.state(thread);
  const work = ending.listedWork(thread).map((task) => {
    const { id: taskId, status, closedReason, title } = task;
    return `${taskHandle(task)} "${title}" (${closedReason ?? status}, task_id ${taskId})`;
  });
  return {
    ask_id: id,
    sent: new Date(at).toISOString(),
    words: excerpt(words, WORDS_LIMIT),
    ...(words.length > WORDS_LIMIT && { whole: `ask ${id}` }),
    ...(attachments.length > 0 && { pictures: attachments.length }),
    ...(hintTaskId !== null && { pointed_at: hintTaskId }),
    state:
      turnState === 'open'
        ? 'read now'
        : state.kind === 'waiting'
          ? `waiting on card ${state.cardId}`
          : state.kind,
    ...(work.length > 0 && { work: work.join('; ') }),
  };
}
