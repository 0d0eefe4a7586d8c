import type { AskRecord } from '../../shared/records/ask.ts';
import type { SavedOrigin, TaskOriginLine } from '../../shared/records/taskOrigin.ts';
import type { TaskCoverageFields } from '../storage/tasks/taskStore.ts';
import { askOperations } from './asks.ts';
import { AskThreads } from './askThreads.ts';
import { cardOperations } from './cardTasks.ts';
import type { TaskCloses } from './closes.ts';
import type { TaskFiling } from './filing.ts';
import { TaskOrigins } from './origins.ts';
import type { TaskGraph } from './taskGraph.ts';
import type { TaskWriter } from './taskWriter.ts';

/** What the captain said and chose, and the work it led to. */
export type TaskCapture = ReturnType<typeof createCapture>;

export function createCapture(writer: TaskWriter, graph: TaskGraph, filing: TaskFiling, closes: TaskCloses) {
  const origins = new TaskOrigins(writer);
  const threads = new AskThreads(writer, graph, origins);
  return {
    ...askOperations(writer),
    ...cardOperations(writer, filing, closes),

    /** The work that the messages cover; work filed after `until` is left out. */
    askCoverage: (
      askIds: readonly string[],
      until?: number,
    ): { readonly work: readonly TaskCoverageFields[] } => ({
      work: threads.coverage(askIds, until),
    }),

    /** The messages whose thread reaches a task. */
    asksAbove: (taskId: string): readonly AskRecord[] => threads.above(taskId),

    /** Keeps a press on one of the buttons about a task. */
    recordTaskCardClick: (taskId: string, operation: string, cardId: string | null = null): void =>
      writer.write(() => {
        writer.clicks.add({ taskId, operation, cardId, at: writer.now });
        writer.touched(taskId);
      }),

    /** Keeps where a task came from; the first origin saved stands, and a later one answers false. */
    saveOrigin: (taskId: string, origin: SavedOrigin): boolean =>
      writer.write(() => {
        if (!writer.origins.save(taskId, origin, writer.now)) return false;
        writer.touched(taskId);
        return true;
      }),

    originAbout: (taskId: string): TaskOriginLine | undefined => origins.about(taskId),

    /** The automation whose run filed this very task. */
    automationBehind(taskId: string): string | undefined {
      const saved = writer.origins.get(taskId);
      return saved?.kind === 'automation' ? saved.ruleId : undefined;
    },

    /** The message that asked for this very task. */
    messageBehind(taskId: string): AskRecord | undefined {
      const found = origins.find(taskId);
      return found?.origin.kind === 'asked' && found.through === 0 ? found.origin.ask : undefined;
    },
  };
}
