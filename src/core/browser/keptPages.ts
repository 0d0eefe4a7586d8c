import { z } from 'zod';
import { type TaskBrowserFact, taskBrowserFactSchema } from '../../shared/browser/taskBrowser.ts';
import { RecordFile } from '../common/recordFile.ts';

const keptPageSchema = z.object({
  fact: taskBrowserFactSchema,
  /** The project's folder that was served for the page. */
  folder: z.string().optional(),
  /** The captain had held it. */
  wasHeld: z.boolean().default(false),
  /** How many books of refs the task has had. */
  books: z.int().default(0),
  /** The kept sign-ins that the task was given, by site. */
  signIns: z.array(z.string()).default([]),
});
export type KeptPage = z.infer<typeof keptPageSchema>;

/** What the next run of the app knows of the browsers that were open when this one quit. */
export interface KeptPages {
  of(taskId: string): KeptPage | undefined;
  drop(taskId: string): void;
  /** Takes the place of all that was kept before. */
  keep(pages: ReadonlyMap<string, KeptPage>): void;
}

export function keptPagesIn(path: string): KeptPages {
  const file = new RecordFile(path, z.record(z.string(), keptPageSchema), {});
  const kept = new Map(Object.entries(file.read()));
  const save = () => file.write(Object.fromEntries(kept));
  return {
    of: (taskId) => kept.get(taskId),
    drop: (taskId) => {
      if (kept.delete(taskId)) save();
    },
    keep: (pages) => {
      if (kept.size === 0 && pages.size === 0) return;
      kept.clear();
      for (const [taskId, page] of pages) kept.set(taskId, page);
      save();
    },
  };
}

export type StoppedFact = Extract<TaskBrowserFact, { state: 'stopped' }>;
