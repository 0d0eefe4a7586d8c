import { z } from 'zod';
import { cutText } from '../../shared/common/cutText.ts';
import { TASK_STATUSES } from '../../shared/records/task.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS } from './answerFiles.ts';
import { crewmateTool } from './crewmateTool.ts';

const taskQuerySchema = z.object({
  key: z.string().trim().optional().describe("One task's key or id: answers all that is kept of it."),
  text: z.string().optional().describe("Words to find in the tasks' titles and goals."),
  status: z.enum(TASK_STATUSES).optional().describe('Only tasks of this status; "open" has not started.'),
  limit: z.int().min(1).optional().describe('At most this many tasks.'),
  projects: z.boolean().optional().describe('True lists the projects as well.'),
});
export type TaskQuery = z.infer<typeof taskQuerySchema>;

export interface TaskQueryResult {
  readonly rows: readonly Readonly<Record<string, unknown>>[];
  /** How many tasks match, those beyond the rows included. */
  readonly total: number;
  /** The projects, where they were asked for. */
  readonly projects?: readonly { readonly key: string; readonly name: string; readonly folder?: string }[];
}

/** The tool in words, the same for the steerwright and the crew. */
export const TASKS_QUERY = {
  name: 'tasks',
  label: 'Tasks',
  description:
    'Reads the record of tasks: what was asked, how it stands and what it came to. Without a key it answers an index, the newest task first; read one task by its key for the whole of it.',
  parameters: taskQuerySchema,
};

export const TASKS_QUERY_TOOL = crewmateTool({
  ...TASKS_QUERY,
  bind: ({ onQueryTasks }) =>
    onQueryTasks && (async (query, signal) => renderTasksQueryResult(await onQueryTasks(query, signal))),
});

/** The answer in words. What fits into one answer stands there whole; of more, as many tasks as fit. */
export function renderTasksQueryResult({ rows, total, projects }: TaskQueryResult): string {
  const listed = projects && `Projects, with their folders on the home computer:\n${indented(projects)}`;
  if (rows.length === 0) return listed ?? 'No tasks match.';
  for (let count = rows.length; count > 0; count = Math.floor(count / 2)) {
    const head = `${count} of ${total} matching ${total === 1 ? 'task' : 'tasks'}:`;
    const text = [`${head}\n${indented(rows.slice(0, count))}`, listed].filter(Boolean).join('\n\n');
    if (text.length <= ANSWER_WHOLE_MAX_CHARACTERS) return text;
  }
  const cut = '\n[cut here: this task has more on record than one answer holds]';
  return `${cutText(indented(rows.slice(0, 1)), ANSWER_WHOLE_MAX_CHARACTERS - cut.length)}${cut}`;
}

function indented(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
