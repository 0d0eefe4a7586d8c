/*
 * Turns each read into a message with its name and input for a child process, and hands over the
 * schema that the answer has to fit. The operations share one child and go through one private
 * method, which keeps name, input and answer together. The child has no pid until the first read,
 * and disposing the reader disposes it.
 */
import { z } from 'zod';
import {
  type UsageQuery,
  type UsageSummary,
  type UsageTaskCosts,
  type UsageTasks,
  type UsageTasksQuery,
  usageSummarySchema,
  usageTaskCostsSchema,
  usageTasksSchema,
} from '../../shared/records/usageSummary.ts';
import { ReadingChild, type ReadingTimeouts } from '../common/readingChild.ts';
import type { HostChildSpawner } from '../host.ts';
import type { PlacedWorkFacts, PlacedWorkQuery } from '../storage/usage/placedWork.ts';
import type { RecordInput, RecordRead, RecordReads } from './reads.ts';
import type {
  ClosedTaskSearch,
  ClosedTaskSearchInput,
  TaskSelection,
  TaskSelectionInput,
} from './taskSearch.ts';

/**
 * In milliseconds: ten seconds to open and ten for an answer, unless the constructor is given
 * others.
 */
export const RECORD_READER_TIMEOUTS: ReadingTimeouts = { openMs: 10_000, answerMs: 10_000 };

/**
 * The answer crosses from another process, so its shape is checked and not assumed. `total` can be
 * larger than the number of ids, which are one page.
 */
const taskSelectionSchema = z.object({ ids: z.array(z.string()), total: z.int() });
const closedTaskSearchSchema = z.object({ ids: z.array(z.string()) });
const placedWorkSchema = z.object({
  work: z.array(z.object({ taskId: z.string(), accountId: z.string() })),
  samples: z.array(z.object({ accountId: z.string(), used: z.number() })),
});

/**
 * The reads that go through the whole history, answered in a process of their own. One that fails or takes too long
 * rejects, and its caller goes on without it: it is never run on the core's own thread instead.
 */
export class RecordReader {
  readonly #child: ReadingChild;

  /**
   * A host may offer no spawner. The child is then made with undefined, and there is no second way
   * to read.
   */
  constructor(spawner: HostChildSpawner | undefined, path: string, timeouts = RECORD_READER_TIMEOUTS) {
    this.#child = new ReadingChild({ spawner, path, name: 'The record reader', timeouts });
  }

  /** Nothing before the first read. */
  get pid(): number | undefined {
    return this.#child.pid;
  }

  tasks(input: TaskSelectionInput): Promise<TaskSelection> {
    return this.#ask('tasks', input, taskSelectionSchema);
  }

  /**
   * Ids alone come back, the last closed first, so their order has to be kept when the tasks are
   * looked up.
   */
  closedTasks(input: ClosedTaskSearchInput): Promise<ClosedTaskSearch> {
    return this.#ask('closedTasks', input, closedTaskSearchSchema);
  }

  usageSummary(query: UsageQuery): Promise<UsageSummary> {
    return this.#ask('usageSummary', query, usageSummarySchema);
  }

  usageTasks(query: UsageTasksQuery): Promise<UsageTasks> {
    return this.#ask('usageTasks', query, usageTasksSchema);
  }

  usageTaskCosts(query: UsageQuery): Promise<UsageTaskCosts> {
    return this.#ask('usageTaskCosts', query, usageTaskCostsSchema);
  }

  placedWork(query: PlacedWorkQuery): Promise<PlacedWorkFacts> {
    return this.#ask('placedWork', query, placedWorkSchema);
  }

  /**
   * A read that is still pending may reject as shut down, and one that is asked afterwards rejects
   * as unavailable.
   */
  dispose(): void {
    this.#child.dispose();
  }

  /**
   * The name fixes the types of input and answer, so an operation that passes a schema of another
   * shape does not compile. The answer is the read's plain return value, because the reads
   * themselves are synchronous and the promise comes from the way to the process and back.
   */
  #ask<Name extends keyof RecordReads>(
    read: Name,
    input: RecordInput<Name>,
    answer: z.ZodType<ReturnType<RecordReads[Name]>>,
  ): Promise<ReturnType<RecordReads[Name]>> {
    return this.#child.ask({ read, input } satisfies RecordRead<Name>, answer);
  }
}
