import { ignored } from '../common/ignored.ts';
import { TaskKey, TaskKeyWords } from '../design/index.ts';
import { shellStore, useShellStore } from '../state/shell.ts';

/** Opens the record of the task that a key names. */
export async function openTask(key: string): Promise<void> {
  const { board, openRecord } = shellStore.getState();
  const known = board?.tasks.find((task) => task.key === key)?.id;
  const id = known ?? (await ambrovex.tasks.keys([key])).find((task) => task.key === key)?.id;
  if (id !== undefined) openRecord(id);
}

export function TaskLink({ taskKey }: { readonly taskKey: string }) {
  return <TaskKey taskKey={taskKey} onOpen={() => void openTask(taskKey).catch(ignored)} />;
}

/** Running text in which the keys of the board's tasks open them. */
export function LinkedWords({ text }: { readonly text: string }) {
  const board = useShellStore((state) => state.board);
  const isTask = (key: string) => board?.tasks.some((task) => task.key === key) === true;
  return <TaskKeyWords text={text} linkFor={(key) => (isTask(key) ? <TaskLink taskKey={key} /> : null)} />;
}

export function openPage(url: string): void {
  ambrovex.app.openExternal(url).catch(ignored);
}
