/*
 * Defines what a check_change call may carry and adds the crew's claims about checks to the task's
 * `ciRepair` ledger. `declareCheckAction` first judges the claims by themselves, then, inside one
 * atomic step, checks the task and its dependency, builds the new ledger with `withAction` and
 * stores it. Refusals come back as text with `read` false and leave the record as it was.
 * `observeCheckRepair` stands apart from that path and compares a repair with a later reading.
 */
import { z } from 'zod';
import {
  type CheckReading,
  type CiRepair,
  isOpenCheck,
  isRedCheck,
} from '../../../shared/records/changeChecks.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { isFullCommitId } from '../../forge/commitId.ts';
import { TaskGraphRefusal } from '../../tasks/refusals.ts';
import { refuseCircularWait } from '../../tasks/standingWaits.ts';
import type { TaskService } from '../../tasks/taskService.ts';

/**
 * Any string passes the schema. Whether it is a full commit id is asked in `refusalOf`, so a short
 * one gets a worded refusal and not a parse error.
 */
const headSha = z.string();
const evidence = z.string();
const check = z.string();
/**
 * Keeps whatever fields it is given, while the plain `z.object` shapes drop those they don't name.
 */
const rest = z.looseObject({});

/** What a call of `check_change` may carry; without anything it reads. */
export const checkChangeInputSchema = z.object({
  absentChecks: z
    .object({ headSha, evidence, localGate: z.string(), project: z.literal(true).optional() })
    .optional(),
  declaration: z
    .object({
      headSha,
      verdict: z.string(),
      check: check.optional(),
      evidence,
      repairId: z.string().optional(),
      outcome: z.string().optional(),
    })
    .optional(),
  diagnosis: z
    .object({ headSha, check, classification: z.string(), evidence, dependencyTask: z.string().optional() })
    .optional(),
  repair: z.object({ headSha, check, evidence }).optional(),
  rerun: z.object({ headSha, check, evidence }).optional(),
  conflictRepair: rest.optional(),
  captainGuidance: rest.optional(),
  batch: rest.optional(),
  pull: z.int().optional(),
  skipRules: z.object({ headSha, method: z.string() }).optional(),
});
export type CheckChangeInput = z.infer<typeof checkChangeInputSchema>;

export type CheckAction = Pick<CheckChangeInput, 'declaration' | 'diagnosis' | 'repair' | 'rerun'>;

/** A run that the crewmate has read, with its jobs. */
export interface ReadRun {
  readonly runId: number;
  readonly jobs: readonly number[];
}

export interface CheckActionAnswer {
  /** It is on the record. */
  readonly read: boolean;
  readonly text: string;
}

const DIAGNOSED = 'Diagnosis recorded with evidence.';
const DECLARED = 'Crew check declaration recorded with evidence. No merge was authorized.';
/** Judged whole versions once, which the merge card does now. */
const RETIRED_VERDICTS: readonly string[] = ['ready', 'red'];

/** Records what the crew made of checks. The ledger only grows, and nothing on it lets a merge go. */
export function declareCheckAction(
  tasks: Pick<TaskService, 'atomic' | 'delivery' | 'get' | 'graph' | 'resolve'>,
  taskId: string,
  action: CheckAction,
  now: number,
  readRun?: ReadRun,
): CheckActionAnswer {
  // Needs no task, so it runs before the atomic step is opened.
  const refusal = refusalOf(action);
  if (refusal !== undefined) return { read: false, text: `Check declaration refused: ${refusal}` };
  return tasks.atomic(() => {
    const task = tasks.get(taskId);
    if (task === undefined)
      return { read: false, text: `Check declaration refused: task ${taskId} is gone.` };
    // Judged in the same atomic step as the write, so the task graph that allows the wait is the
    // one the diagnosis is recorded against.
    const wait = dependencyRefusal(tasks, task, action.diagnosis?.dependencyTask);
    if (wait !== undefined) return { read: false, text: `Check declaration refused: ${wait}` };
    const ciRepair = withAction(task.delivery?.ciRepair ?? {}, action, now, readRun);
    tasks.delivery.recordCheckFacts(taskId, { ciRepair });
    // Declaration, repair and rerun share one sentence, however many of them were sent. A
    // diagnosis with a repair gives two lines, a declaration with a rerun gives one.
    const isDeclared = action.declaration ?? action.repair ?? action.rerun;
    const texts = [...(action.diagnosis ? [DIAGNOSED] : []), ...(isDeclared ? [DECLARED] : [])];
    return { read: true, text: texts.join('\n') };
  });
}

function refusalOf({ declaration, diagnosis, repair, rerun }: CheckAction): string | undefined {
  if (declaration && RETIRED_VERDICTS.includes(declaration.verdict)) {
    return `"${declaration.verdict}" is no verdict any more. Whether a version can be merged is asked on its merge card: call show_merge_card.`;
  }
  // The first bad entry refuses the whole call. A sound diagnosis beside a rerun with blank
  // evidence is not recorded.
  for (const one of [declaration, diagnosis, repair, rerun]) {
    if (one === undefined) continue;
    if (!isFullCommitId(one.headSha)) return `headSha must be the full id of a commit, not "${one.headSha}".`;
    if (one.evidence.trim() === '') return 'it needs evidence: say what you saw that shows it.';
  }
  return undefined;
}

/** Why the task can't wait for the one that is said to own the failure. */
function dependencyRefusal(
  tasks: Parameters<typeof refuseCircularWait>[0],
  task: TaskRecord,
  reference: string | undefined,
): string | undefined {
  if (reference === undefined) return undefined;
  const on = tasks.resolve(reference);
  if (on === undefined) return `there is no task ${reference} to wait for.`;
  // Compared by id after resolving, so another way of naming the own task is caught as well.
  if (on.id === task.id) return 'your own task can not be what it waits for.';
  try {
    refuseCircularWait(tasks, task, on);
    return undefined;
  } catch (error) {
    // `refuseCircularWait` says no by throwing. Only that refusal becomes text for the crewmate;
    // other errors go on to the caller.
    if (error instanceof TaskGraphRefusal) return error.message;
    throw error;
  }
}

/**
 * Builds a new ledger and leaves the old one unchanged. Fields that the action doesn't touch are
 * carried over by the spread.
 */
function withAction(
  ledger: CiRepair,
  { declaration, diagnosis, repair, rerun }: CheckAction,
  at: number,
  readRun: ReadRun | undefined,
): CiRepair {
  const { diagnoses = [], repairs = [], declarations = [] } = ledger;
  // A rerun is also kept as a declaration with the verdict `rerun`, after the declaration sent
  // with it. Two entries on the ledger plus both of these make four.
  const declared = [
    ...(declaration ? [{ ...declaration, at }] : []),
    ...(rerun ? [{ ...rerun, verdict: 'rerun', at }] : []),
  ];
  // The run's id and jobs are added only if a run was found. Unlike the lists, `rerun` is a single
  // slot, so a later request replaces the earlier one.
  const reserved = rerun && {
    ...rerun,
    at,
    ...(readRun && { runId: readRun.runId, jobs: [...readRun.jobs] }),
  };
  // A repair's id comes from the length of the list: after two repairs the next is `repair-3`. Ids
  // stay unique only as long as repairs are never removed.
  return {
    ...ledger,
    ...(diagnosis && { diagnoses: [...diagnoses, { ...diagnosis, at }] }),
    ...(repair && { repairs: [...repairs, { ...repair, id: `repair-${repairs.length + 1}`, at }] }),
    ...(declared.length > 0 && { declarations: [...declarations, ...declared] }),
    ...(reserved && { rerun: reserved }),
  };
}

/** Whether the check that a repair was to mend passes at its version; nothing while it hasn't said. */
export function observeCheckRepair(
  repair: { readonly headSha: string; readonly check?: string | undefined },
  reading: Pick<CheckReading, 'headSha' | 'items'>,
): 'failed' | 'mended' | undefined {
  // A repair that names no check finds none here and so stays unanswered, as does one whose check
  // is still open or whose version isn't the one that was read.
  const check = reading.items.find(({ name }) => name === repair.check);
  if (reading.headSha !== repair.headSha || !check || isOpenCheck(check)) return undefined;
  return isRedCheck(check) ? 'failed' : 'mended';
}
