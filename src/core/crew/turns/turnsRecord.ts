import type { TaskService } from '../../tasks/taskService.ts';
import type { TaskRuntime } from '../crewCore.ts';
import { tokenOf } from './sessions.ts';

/** Keeps what reopens the conversation. One that was never answered can begin again under another name. */
export function keepConversation(
  tasks: Pick<TaskService, 'get' | 'turns'>,
  { taskId, session, accountId }: TaskRuntime,
): void {
  const token = tokenOf(session);
  if (token === null || tasks.get(taskId)?.sessionFile === token) return;
  const model = session.modelRef();
  tasks.turns.setSessionFile(taskId, token, {
    file: session.recordPath() ?? null,
    provider: model?.provider ?? null,
    model: model?.id ?? null,
    account_id: accountId ?? null,
  });
}

/** The brief that the task's first turn was served. */
export function servedBrief(tasks: Pick<TaskService, 'timeline'>, taskId: string): string | undefined {
  return tasks.timeline(taskId).findLast(({ kind }) => kind === 'briefed')?.text;
}
