// Waits for the captain's own copies of their task records.

import { z } from 'zod';
import { type SavedRow, TASK_TABLES } from '../storage/tasks/taskRows.ts';
import type { TaskArchive } from './archive.ts';

/** Rises when the rows of an export change in a way that an earlier reader would get wrong. */
export const TASK_EXPORT_FORMAT = 1;

/** What the header counts, each with the kind of its rows. */
const COUNTED = {
  projects: 'projects',
  tasks: 'task',
  events: 'task_events',
  links: 'task_links',
  asks: 'captain_asks',
} as const;

const headerSchema = z.object({
  kind: z.literal('header'),
  format: z.literal(TASK_EXPORT_FORMAT),
  exportedAt: z.number(),
  counts: z.object({
    ...{ projects: z.int(), tasks: z.int(), events: z.int(), links: z.int(), asks: z.int() },
  }),
});
export type TaskExportHeader = z.infer<typeof headerSchema>;

const rowSchema = z.record(z.string(), z.union([z.string(), z.number(), z.null()]));
const kinds: ReadonlySet<string> = new Set(TASK_TABLES.map(kindOf));

export interface TaskExportBundle {
  readonly header: TaskExportHeader;
  /** By their table. */
  readonly rows: ReadonlyMap<string, readonly SavedRow[]>;
}

/** All records of tasks as lines of JSON: the same records at the same time make the same lines. */
export function exportTaskRecords(
  { archive }: { readonly archive: Pick<TaskArchive, 'rows'> },
  exportedAt: number,
): string {
  const rows = archive.rows();
  const count = (name: keyof typeof COUNTED) => rows.get(tableOf(COUNTED[name]))?.length ?? 0;
  const header: TaskExportHeader = {
    ...{ kind: 'header', format: TASK_EXPORT_FORMAT, exportedAt },
    counts: {
      ...{ projects: count('projects'), tasks: count('tasks'), events: count('events') },
      ...{ links: count('links'), asks: count('asks') },
    },
  };
  const lines = [...rows].flatMap(([table, own]) => own.map((row) => ({ kind: kindOf(table), row })));
  return [header, ...lines].map((line) => JSON.stringify(line)).join('\n');
}

/** Reads an export whole, or throws what is wrong with it and where. */
export function parseTaskExport(text: string): TaskExportBundle {
  const lines = text.split('\n');
  if (lines.at(-1)?.trim() === '') lines.pop();
  let header: TaskExportHeader | undefined;
  const rows = new Map<string, SavedRow[]>();
  for (const [place, line] of lines.entries()) {
    const at = `Line ${place + 1}`;
    const read = jsonOf(line, at);
    const { kind } = z.object({ kind: z.string() }).catch({ kind: '' }).parse(read);
    if (kind === 'header') {
      if (header) throw new Error(`${at}: a second header`);
      const parsed = headerSchema.safeParse(read);
      if (!parsed.success) throw new Error(`${at}: not a header that this version reads`);
      header = parsed.data;
      continue;
    }
    if (!header) throw new Error(`${at}: a row before the header`);
    const row = z.object({ row: rowSchema }).safeParse(read).data?.row;
    if (!row || !kinds.has(kind)) throw new Error(`${at}: not a row of task records`);
    const table = tableOf(kind);
    const own = rows.get(table);
    if (own) own.push(row);
    else rows.set(table, [row]);
  }
  if (!header) throw new Error('No header line');
  for (const name of Object.keys(COUNTED) as (keyof typeof COUNTED)[]) {
    const held = rows.get(tableOf(COUNTED[name]))?.length ?? 0;
    const declared = header.counts[name];
    if (held !== declared) throw new Error(`The header declares ${declared} ${name}, the file holds ${held}`);
  }
  return { header, rows };
}

function jsonOf(line: string, at: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    throw new Error(`${at}: not JSON`);
  }
}

function kindOf(table: string): string {
  return table === 'tasks' ? 'task' : table;
}

function tableOf(kind: string): string {
  return kind === 'task' ? 'tasks' : kind;
}
