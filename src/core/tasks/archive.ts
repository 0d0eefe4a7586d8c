import type { TaskSession, TaskSessionObservationRecord } from '../../shared/records/taskSession.ts';
import type { TaskRetentionFields } from '../storage/tasks/taskStore.ts';
import type { TaskWriter } from './taskWriter.ts';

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

  // Waits for the export of tasks.
  sessionObservations(taskId: string): readonly TaskSessionObservationRecord[] {
    return this.#writer.sessions.observations(taskId);
  }
}
