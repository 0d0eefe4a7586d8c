import { z } from 'zod';
import { TASK_STATUSES } from '../../shared/records/task.ts';
import { ANSWER_WHOLE_MAX_CHARACTERS } from './answerFiles.ts';
import { crewmateTool } from './crewmateTool.ts';

/** The most characters of a read that one answer carries. */
export const TASK_QUERY_PAGE_CHARACTERS = ANSWER_WHOLE_MAX_CHARACTERS;

const taskQuerySchema = z.object({
  key: z.string().trim().optional().describe("One task's key or id: answers all that is kept of it."),
  text: z.string().optional().describe("Words to find in the tasks' titles and goals."),
  status: z.enum(TASK_STATUSES).optional().describe('Only tasks of this status; "open" has not started.'),
  limit: z.int().min(1).optional().describe('At most this many tasks.'),
  field: z
    .string()
    .optional()
    .describe('With a key: a field that was too long for one answer, such as "timeline", page by page.'),
  offset: z.int().min(0).optional().describe('With a field: where its next page begins.'),
  projects: z.boolean().optional().describe('True lists the projects as well.'),
});
export type TaskQuery = z.infer<typeof taskQuerySchema>;

/** A part of a field's JSON, which is too long for one answer. */
export interface FieldPage {
  readonly field: string;
  readonly offset: number;
  /** Null for the last page. */
  readonly nextOffset: number | null;
  /** Of the whole field. Offsets and lengths count UTF-16 units. */
  readonly length: number;
  readonly text: string;
}

export interface QueriedProject {
  readonly key: string;
  readonly name: string;
  readonly folder?: string;
  /** Of a project with several repositories, where each lies. */
  readonly repos?: readonly { readonly name: string; readonly folder: string }[];
}

export interface TaskQueryResult {
  readonly rows: readonly Readonly<Record<string, unknown>>[];
  /** How many tasks match, those beyond the rows included. */
  readonly total: number;
  /** The page that was asked for, in place of the task that it is of. */
  readonly page?: FieldPage;
  /** The projects, where they were asked for. */
  readonly projects?: readonly QueriedProject[];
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
    onQueryTasks && (async (query, call) => renderTasksQueryResult(await onQueryTasks(query, call))),
});

/**
 * The answer in words. What fits into one answer stands there whole. Of more tasks than that, as many stand there as fit;
 * of one task, every field that fits, and how the others are read.
 */
export function renderTasksQueryResult({ rows, total, projects, page }: TaskQueryResult): string {
  if (page) return pageWords(page);
  const listed = projects && `Projects, with their folders on the home computer:\n${indented(projects)}`;
  if (rows.length === 0) return listed ?? 'No tasks match.';
  const wordsOf = (shown: TaskQueryResult['rows']) => {
    const head = `${shown.length} of ${total} matching ${total === 1 ? 'task' : 'tasks'}:`;
    return [`${head}\n${indented(shown)}`, listed].filter(Boolean).join('\n\n');
  };
  const fits = (shown: TaskQueryResult['rows']) => wordsOf(shown).length <= TASK_QUERY_PAGE_CHARACTERS;
  let shown = rows;
  while (shown.length > 1 && !fits(shown)) shown = shown.slice(0, Math.floor(shown.length / 2));
  const [row = {}] = shown;
  const byLength = Object.keys(row).toSorted((one, other) => lengthOf(row[other]) - lengthOf(row[one]));
  for (const field of byLength) {
    if (fits(shown)) break;
    shown = [{ ...shown[0], [field]: apartWords(field, lengthOf(row[field])) }];
  }
  return wordsOf(shown);
}

function pageWords({ field, offset, nextOffset, length, text }: FieldPage): string {
  const next = nextOffset ?? 'none';
  return `field ${field} as json, offset ${offset}, nextOffset ${next}, length ${length}\n${text}`;
}

function apartWords(field: string, length: number): string {
  return `${length} characters of JSON, too long to stand here: read them with this key and field "${field}"`;
}

function lengthOf(value: unknown): number {
  return JSON.stringify(value)?.length ?? 0;
}

function indented(value: unknown): string {
  return JSON.stringify(value, null, 2);
}
