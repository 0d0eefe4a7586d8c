import { readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import {
  conversationOf,
  type TaskSession,
  type TaskSessionObservationRecord,
} from '../../shared/records/taskSession.ts';
import type { SavedRow } from '../storage/tasks/taskRows.ts';
import type { TaskRetentionFields } from '../storage/tasks/taskStore.ts';
import type { TaskExportBundle } from './taskExport.ts';
import type { TaskWriter } from './taskWriter.ts';

/** A conversation of a task's, and whether the task goes on with it now. */
export interface HeldConversation extends TaskSession {
  readonly current: boolean;
}

/** What is kept of tasks for good, and how it is removed for good. */
export class TaskArchive {
  readonly #writer: TaskWriter;

  constructor(writer: TaskWriter) {
    this.#writer = writer;
  }

  /** Removes every task with all that belongs to it, the captain's messages included; answers how many there were. */
  purge(): number {
    return this.#writer.removeAll();
  }

  /** Removes a task whose start failed before anybody heard of it. */
  discardFailedSpawn(taskId: string): void {
    this.#writer.remove(taskId);
  }

  /** What decides for how long the files of closed tasks are kept. */
  listClosedRetentionFields(): readonly TaskRetentionFields[] {
    return this.#writer.tasks.listClosedRetentionFields();
  }

  recordedSessions(taskId: string): readonly TaskSession[] {
    return this.#writer.sessions.list(taskId);
  }

  /**
   * The conversations that a task had. With the folder in which an earlier release kept its files, those count too that no
   * record names.
   */
  sessions(
    taskId: string,
    olderFolder?: string,
    computer: string | null = null,
  ): readonly HeldConversation[] {
    const recorded = this.recordedSessions(taskId);
    const known = new Set(recorded.map(({ conversation }) => conversation));
    const found = olderFolder === undefined ? [] : conversationFiles(olderFolder, computer);
    const token = this.#writer.tasks.get(taskId)?.sessionFile ?? null;
    const current = token === null ? undefined : conversationOf(token);
    return [...recorded, ...found.filter(({ conversation }) => !known.has(conversation))].map((session) => ({
      ...session,
      current: session.conversation === current,
    }));
  }

  /** Every record of tasks, by its table. */
  rows(): ReadonlyMap<string, readonly SavedRow[]> {
    return this.#writer.savedRows();
  }

  /** Takes in what another record exported, all of it or nothing. It never writes over anything. */
  // Waits for the captain's own copies of their task records.
  importRecords({ rows }: TaskExportBundle): void {
    this.#writer.takeIn(rows);
  }

  // Waits for the captain's own copies of their task records.
  sessionObservations(taskId: string): readonly TaskSessionObservationRecord[] {
    return this.#writer.sessions.observations(taskId);
  }
}

function conversationFiles(folder: string, computer: string | null): readonly TaskSession[] {
  const files = readdirSync(folder).filter((name) => name.endsWith('.jsonl'));
  return files.map((name) => {
    const file = join(folder, name);
    const { birthtimeMs, mtimeMs } = statSync(file);
    return {
      ...{ conversation: conversationOf(name), resume_token: file, file, computer, device_id: null },
      ...{ provider: null, model: null, account_id: null, began: null },
      ...{ opened_at: Math.min(birthtimeMs, mtimeMs), last_at: mtimeMs },
    };
  });
}
