export interface JobRow {
  readonly id: string;
  /** A task's id, or "steerwright". */
  readonly ownerId: string;
  readonly command: string;
  readonly startedAt: number;
}

/** A job that an earlier run of the app left behind. */
export interface InterruptedJob {
  readonly id: string;
  readonly ownerId: string;
  readonly command: string;
  /** False when that run ended without a quit. */
  readonly stoppedByQuit: boolean;
}

/** The durable trace of the background jobs that run: what outlives the process that started them. */
export interface JobRows {
  add(row: JobRow): void;
  remove(jobId: string): void;
  markStoppedByQuit(jobId: string): void;
  /** The rows an earlier run left, oldest first, without the jobs that run now; they are forgotten with the answer. */
  takeInterrupted(running: ReadonlySet<string>): readonly InterruptedJob[];
}
