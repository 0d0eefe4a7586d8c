import { boundTool, type Tool } from './boundTool.ts';
import { renderTasksQueryResult, TASKS_QUERY, type TaskQuery, type TaskQueryResult } from './tasksQuery.ts';

/** What the steerwright's task tools reach. Each is told the call that it runs for. */
export interface TaskToolDelegate<Call> {
  readonly query?: (query: TaskQuery, call: Call) => Promise<TaskQueryResult>;
}

/** The task tools whose operations are there. */
export function createTaskTools<Call>({ query }: TaskToolDelegate<Call>): readonly Tool<Call>[] {
  return [
    query &&
      boundTool({
        ...TASKS_QUERY,
        run: async (asked, call: Call) => renderTasksQueryResult(await query(asked, call)),
      }),
  ].filter((tool) => tool !== undefined);
}
