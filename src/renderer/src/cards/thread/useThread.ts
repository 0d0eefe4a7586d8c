import type { Card } from '../../../../shared/cards/card.ts';
import type { CardNote } from '../../../../shared/cards/notes.ts';
import type { CardMessage } from '../../../../shared/cards/thread.ts';
import { type ThreadWait, threadWait } from '../../../../shared/cards/threadWait.ts';
import { useShellStore } from '../../state/shell.ts';

const NO_MESSAGES: readonly CardMessage[] = [];
const NO_NOTES: readonly CardNote[] = [];

export interface ShownThread {
  readonly messages: readonly CardMessage[];
  /** Notes that go with the next reply. */
  readonly notes: readonly CardNote[];
  /** What the captain's reply waits for. */
  readonly wait: ThreadWait | undefined;
  /** Whoever is to answer is at work. */
  readonly isWorking: boolean;
}

/** The conversation under a card, and how it stands. */
export function useThread(card: Card): ShownThread {
  const messages = useShellStore(({ threads }) => threads[card.id] ?? NO_MESSAGES);
  const notes = useShellStore(({ replyNotes }) => replyNotes[card.id] ?? NO_NOTES);
  const task = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === card.taskId));
  const isSteerwrightBusy = useShellStore((state) => state.steerwrightBusy);
  const wait = threadWait(card, task);
  const isWorking = wait?.on === 'steerwright' ? isSteerwrightBusy : task?.activity === 'running';
  return { messages, notes, wait, isWorking: wait !== undefined && isWorking };
}
