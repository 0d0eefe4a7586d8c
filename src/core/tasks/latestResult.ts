import { z } from 'zod';
import type { TaskRecord } from '../../shared/records/task.ts';

/** The newest report of a task that carried a typed result, if any did. */
export interface ReportEntry {
  readonly at: number;
  readonly result?: unknown;
}

export interface TaskResult {
  readonly at: number;
  readonly value: unknown;
}

/** A task's latest typed result. Older releases kept a copy with the delivery, which holds unless a later report came. */
export function latestResultOf(
  report: ReportEntry | undefined,
  legacy: TaskResult | undefined,
): TaskResult | undefined {
  if (report?.result === undefined) return legacy;
  return legacy && legacy.at >= report.at ? legacy : { at: report.at, value: report.result };
}

const legacySchema = z.object({ at: z.number(), value: z.unknown() });

/** The copy that an older release kept. */
export function legacyResult({ delivery }: Pick<TaskRecord, 'delivery'>): TaskResult | undefined {
  return legacySchema.safeParse(delivery?.result).data;
}
