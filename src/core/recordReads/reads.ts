/*
 * Maps the name of each read to the function that runs it on the open database. The types derived
 * from the map tie a name to its input, so the side that asks and the process that answers can't
 * drift apart without a type error.
 */
import type { UsageQuery, UsageTasksQuery } from '../../shared/records/usageSummary.ts';
import type { StatementSource } from '../storage/statements.ts';
import { placedWork } from '../storage/usage/placedWork.ts';
import { usageSummary, usageTaskCosts, usageTasks } from '../storage/usage/usageReads.ts';
import { selectClosedTasks, selectTasks } from './taskSearch.ts';

/** Every read that the reader's process answers. A further one is a line here and an operation of `RecordReader`. */
export const RECORD_READS = {
  tasks: selectTasks,
  closedTasks: selectClosedTasks,
  placedWork,
  usageSummary: (db: StatementSource, query: UsageQuery) => usageSummary(db, query),
  usageTasks: (db: StatementSource, query: UsageTasksQuery) => usageTasks(db, query),
  usageTaskCosts: (db: StatementSource, query: UsageQuery) => usageTaskCosts(db, query),
} as const;

export type RecordReads = typeof RECORD_READS;
/**
 * The parameter after the database: the process calls a read with its own connection and this
 * input.
 */
export type RecordInput<Name extends keyof RecordReads> = Parameters<RecordReads[Name]>[1];

export interface RecordRead<Name extends keyof RecordReads = keyof RecordReads> {
  readonly read: Name;
  readonly input: RecordInput<Name>;
}
