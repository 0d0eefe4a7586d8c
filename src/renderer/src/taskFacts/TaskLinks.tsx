/*
 * Turns task keys into links that peek at a task on rest and open its record on press. Both look
 * the key up on the board in the shell store, and only opening goes on to ask the home.
 */
import { ignored } from '../common/ignored.ts';
import { TaskKey, type TaskKeyBox, TaskKeyWords } from '../design/index.ts';
import { tasksByKey } from '../state/home/tasksByKey.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { shownEntry } from '../state/stack/stack.ts';

/** Opens the record of the task that a key names. */
export async function openTask(key: string): Promise<void> {
  // A key on the board needs no request. Otherwise the answer is searched for exactly this key.
  const id = onBoard(key) ?? (await ambrovex.tasks.keys([key])).find((task) => task.key === key)?.id;
  const state = shellStore.getState();
  // The peek closes even when no task was found.
  state.peekTask(null);
  if (id !== undefined) state.openRecord(id, shownEntry(state)?.id);
}

export function TaskLink({ taskKey }: { readonly taskKey: string }) {
  const peek = (box: TaskKeyBox | null) => {
    // Looked up at each rest, so a task that has left the board clears the peek.
    const taskId = onBoard(taskKey);
    shellStore.getState().peekTask(box && taskId !== undefined ? { taskId, box } : null);
  };
  return <TaskKey taskKey={taskKey} onRest={peek} onOpen={() => void openTask(taskKey).catch(ignored)} />;
}

/** Running text in which the keys of the board's tasks open them. */
export function LinkedWords({ text }: { readonly text: string }) {
  const board = useShellStore((state) => state.board);
  const isTask = (key: string) => board !== null && tasksByKey(board).has(key);
  return <TaskKeyWords text={text} linkFor={(key) => (isTask(key) ? <TaskLink taskKey={key} /> : null)} />;
}

function onBoard(key: string): string | undefined {
  const { board } = shellStore.getState();
  return board ? tasksByKey(board).get(key)?.id : undefined;
}

export function openPage(url: string): void {
  ambrovex.app.openExternal(url).catch(ignored);
}
