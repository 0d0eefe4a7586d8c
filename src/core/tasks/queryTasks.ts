import { type TaskRecord, taskHandle } from '../../shared/records/task.ts';
import type { RecordReader } from '../recordReads/recordReader.ts';
import type { TaskQuery, TaskQueryResult } from '../tools/tasksQuery.ts';
import type { TaskService } from './taskService.ts';

/** More rows than this don't fit into one answer. */
const MOST_ROWS = 200;

export interface QueriedTasks {
  readonly tasks: Pick<TaskService, 'archive' | 'get' | 'graph' | 'projects' | 'resolve' | 'turns'>;
  readonly recordReader: Pick<RecordReader, 'tasks'>;
}

/** The tasks as an agent reads them: an index of those that match, or one by its key with what to build on. */
export async function queryTasks(over: QueriedTasks, query: TaskQuery): Promise<TaskQueryResult> {
  const { tasks, recordReader } = over;
  const projects = query.projects && {
    projects: tasks.projects
      .list()
      .filter(({ archivedAt }) => archivedAt === null)
      .map(({ key, name }) => ({ key, name })),
  };
  if (query.key) {
    const task = tasks.resolve(query.key);
    return { rows: task ? [wholeRow(task, over)] : [], total: task ? 1 : 0, ...projects };
  }
  const { text, status, limit = MOST_ROWS } = query;
  const { ids, total } = await recordReader.tasks({ text, status, limit: Math.min(limit, MOST_ROWS) });
  const rows = ids.flatMap((id) => {
    const task = tasks.get(id);
    return task ? [indexRow(task, over)] : [];
  });
  return { rows, total, ...projects };
}

function indexRow(task: TaskRecord, { tasks }: QueriedTasks) {
  const { closedReason, shape } = task;
  const origins = tasks.graph.discoveredOrigins(task.id).map(taskHandle);
  return {
    task_id: task.id,
    key: task.key,
    title: task.title,
    kind: task.kind,
    status: task.status,
    start_policy: task.startPolicy,
    ...(closedReason && { closed_as: closedReason }),
    ...(origins.length > 0 && { discovered_from: origins }),
    ...(shape?.override_reasoning && { reasoning: shape.override_reasoning }),
    updated: new Date(task.updatedAt).toISOString(),
  };
}

function wholeRow(task: TaskRecord, over: QueriedTasks) {
  const { goal, outcome, parentId, shape } = task;
  const { tasks } = over;
  const parent = parentId === null ? undefined : tasks.get(parentId);
  const waits = tasks.graph.waitingOn(task.id).map(taskHandle);
  const result = tasks.turns.latestResult(task.id);
  return {
    ...indexRow(task, over),
    created: new Date(task.createdAt).toISOString(),
    ...(goal && { goal }),
    ...(parent && { parent: taskHandle(parent) }),
    ...(waits.length > 0 && { blocked_by: waits }),
    ...(outcome && { outcome }),
    ...(result && { result: result.value, result_schema: shape?.result_schema }),
    sessions: tasks.archive.recordedSessions(task.id),
  };
}
