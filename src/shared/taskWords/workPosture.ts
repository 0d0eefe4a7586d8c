/*
 * Picks one translated sentence for a task's posture, testing a few special cases before it falls
 * back on a table keyed by reason.
 */
import {
  taskPostureAccess,
  taskPostureBatch,
  taskPostureCaptain,
  taskPostureChecks,
  taskPostureDependency,
  taskPostureGuidance,
  taskPostureInactive,
  taskPostureJob,
  taskPostureMaintainers,
  taskPostureRetrying,
  taskPostureSettlement,
  taskPostureStuck,
  taskPostureTimedWait,
  taskPostureUnobserved,
  taskStatusWorking,
} from '../i18n/messages.ts';
import type { WorkPosture } from '../records/workPosture.ts';

/**
 * The Record type demands an entry for each reason, so the final lookup can't miss one that the
 * type knows.
 */
const REASONS: Readonly<Record<WorkPosture['reason'], () => string>> = {
  turn: taskStatusWorking,
  job: taskPostureJob,
  checks: taskPostureChecks,
  guidance: taskPostureGuidance,
  settlement: taskPostureSettlement,
  'timed-wait': taskPostureTimedWait,
  captain: taskPostureCaptain,
  inactive: taskPostureInactive,
  access: taskPostureAccess,
  dependency: taskPostureDependency,
  unobserved: taskPostureUnobserved,
};

/** What moves on a task, or what it waits for, in a sentence. */
export function workPostureLabel({ reason, batch, maintainers, atProvider }: WorkPosture): string {
  // The order of these tests is their rank: maintainers hides a batch, and a batch under 'checks'
  // hides atProvider.
  if (maintainers) return taskPostureMaintainers();
  if (reason === 'checks' && batch) return taskPostureBatch();
  if (atProvider) return atProvider === 'stuck' ? taskPostureStuck() : taskPostureRetrying();
  return REASONS[reason]();
}
