import { z } from 'zod';
import { excerpt } from '../../shared/common/cutText.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { singleFlight } from '../common/singleFlight.ts';
import { SoonOnce } from '../common/soonOnce.ts';
import type { TaskEnding } from '../crew/crewCore.ts';
import type { ReportRule } from '../crew/reports/sortReport.ts';
import type { WorkPostures } from '../crew/standing/posture.ts';
import { deliverableOf } from '../crew/starting/workShape.ts';
import type { HostChildSpawner } from '../host.ts';
import type { DecisionStore } from '../storage/decisionStore.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { keyedTask } from '../wakes/tasks.ts';
import { keptRefFor } from '../workspace/workspace.ts';
import { type ProgramCrew, programHost, programParts } from './programHost.ts';
import { type ProgramEnd, ProgramRun } from './programRun.ts';
import { scriptRefusal } from './readScript.ts';

export interface ProgramsHost extends Omit<ProgramCrew, 'tasks' | 'inbox'> {
  readonly tasks: TaskService;
  readonly inbox: Pick<InboxStore, 'enqueueWake' | 'isPaused'>;
  readonly decisions: Pick<DecisionStore, 'lastRule'>;
  readonly postures: Pick<WorkPostures, 'workPosture'>;
  readonly ending: TaskEnding;
  /** Answers what starts the process of a task's script. */
  readonly runner: (taskId: string) => Promise<HostChildSpawner>;
}

/**
 * How the report of a part is sorted that has answered its program. Of tasks that its crewmate filed beside, the steerwright
 * hears, and the part is finished all the same.
 */
const ANSWERED: readonly (string | undefined)[] = [
  'program-part',
  'filed-followups',
] satisfies readonly ReportRule[];
/** How often in a row the process of a script may end by itself before the script is to blame. */
const CRASHES_MAX = 3;
const RETURNED_LIMIT = 2_000;

/**
 * Runs the tasks whose work a script does. What should run is read from the record alone, so that a start of the app, a
 * task that is put aside and one that goes on again all come to the same.
 */
export class Programs {
  readonly #host: ProgramsHost;
  readonly #runs = new Map<string, ProgramRun>();
  /** With what each script had been told by then: one that has come further since is not to blame. */
  readonly #crashes = new Map<string, { readonly told: number; readonly times: number }>();
  readonly #looking = new SoonOnce(() => this.look());
  readonly #run = singleFlight((taskId: string) => this.#runOnce(taskId));
  #isClosing = false;

  constructor(host: ProgramsHost) {
    this.#host = host;
  }

  /** Follows the record from now on; answers what ends that, and every script with it. */
  watch(): () => Promise<void> {
    const { tasks } = this.#host;
    const unfollow = tasks.onChange(({ taskIds }) => {
      if (taskIds.some((id) => isOfProgram(tasks.get(id)))) this.#looking.ask();
    });
    this.#looking.ask();
    return async () => {
      this.#isClosing = true;
      unfollow();
      this.#looking.cancel();
      await Promise.all([...this.#runs.values()].map((run) => run.stop()));
    };
  }

  /** Sets scripts going and stops them as the record says by now, and takes what their parts have reported. */
  look(): void {
    const { tasks } = this.#host;
    // A long backlog of ideas costs nothing: no part of a program lies there.
    const open = [...tasks.graph.listQueued(), ...tasks.graph.listSetAside()];
    for (const task of [...tasks.listActive(), ...open]) {
      try {
        if (task.shape?.program_part) this.#lookAtPart(task);
        if (this.#goesOn(task)) void this.#run(task.id);
      } catch (error) {
        console.error(`[programs] The look at task ${task.id} failed:`, error);
      }
    }
    for (const [taskId, run] of this.#runs) {
      if (this.#goesOn(tasks.get(taskId))) run.look();
      else void run.stop();
    }
  }

  #goesOn(task: TaskRecord | undefined): boolean {
    return (
      task?.shape?.program !== undefined &&
      task.status === 'active' &&
      task.backlogSince === null &&
      !this.#host.inbox.isPaused(task.id)
    );
  }

  /** A part ends with its program. Until then its report ends it, which the program goes on with. */
  #lookAtPart(part: TaskRecord): void {
    const { tasks, ending } = this.#host;
    const program = part.parentId === null ? undefined : tasks.get(part.parentId);
    if (program?.shape?.program === undefined) return;
    if (isClosedTask(program)) this.#dropPart(part);
    else if (this.#hasAnswered(part)) {
      ending
        .end(part.id, { status: 'done', reason: 'answered', actor: 'host' })
        .catch((error: unknown) => console.error(`[programs] Part ${part.id} did not end:`, error));
    }
  }

  #dropPart({ id }: TaskRecord): void {
    this.#host.tasks.dropWithChildren(id, 'Its program ended without it.', 'host');
  }

  /** Its report was left to the program, and nothing of it goes on. */
  #hasAnswered(part: TaskRecord): boolean {
    const { tasks, decisions, postures } = this.#host;
    if (part.activity !== 'idle' || !ANSWERED.includes(decisions.lastRule(part.id))) return false;
    if (tasks.graph.liveParts(part.id).length > 0) return false;
    return postures.workPosture(part).reason === 'inactive';
  }

  async #runOnce(taskId: string): Promise<void> {
    const { tasks, runner } = this.#host;
    try {
      const { script = '' } = tasks.get(taskId)?.shape?.program ?? {};
      // The record can come from elsewhere, and nothing else keeps a script from loading code.
      const misfit = await scriptRefusal(script);
      if (misfit !== undefined) {
        this.#close(taskId, { problem: `its script can't run: ${misfit}` });
        return;
      }
      const spawner = await runner(taskId);
      if (this.#isClosing || !this.#goesOn(tasks.get(taskId))) return;
      tasks.turns.setActivity(taskId, 'running');
      const run = new ProgramRun(programHost(taskId, this.#host), spawner.spawn());
      this.#runs.set(taskId, run);
      const end = await run.ended;
      // What is being filed would be filed again by the next run.
      await run.stop();
      this.#runs.delete(taskId);
      if (!this.#isClosing) this.#ended(taskId, end);
    } catch (error) {
      this.#runs.delete(taskId);
      // The next look begins anew.
      console.error(`[programs] The script of task ${taskId} could not be run:`, error);
    }
  }

  #ended(taskId: string, end: ProgramEnd): void {
    if (!('cut' in end)) {
      this.#close(taskId, end);
      return;
    }
    if (end.cut === 'stopped') {
      this.#host.tasks.turns.markIdle(taskId);
      // It may go on by now.
      this.#looking.ask();
    }
    if (end.cut !== 'crashed') return;
    const told = this.#host.tasks.get(taskId)?.shape?.program?.heard?.length ?? 0;
    const before = this.#crashes.get(taskId);
    const times = before?.told === told ? before.times + 1 : 1;
    this.#crashes.set(taskId, { told, times });
    if (times < CRASHES_MAX) this.#looking.ask();
    else this.#close(taskId, { problem: end.why });
  }

  /** The program ends with all that it never waited for, and the steerwright hears of it, in one write. */
  #close(taskId: string, end: Exclude<ProgramEnd, { readonly cut: unknown }>): void {
    const { tasks, inbox } = this.#host;
    const task = tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return;
    const branch = 'value' in end ? returnedBranch(end.value) : undefined;
    const named = programParts(tasks, taskId).findLast(
      ({ label, task: part }) => label !== undefined && label === branch && part.status === 'done',
    )?.task;
    const problem =
      'problem' in end
        ? end.problem
        : branch !== undefined && named === undefined
          ? `its script returned branch ${JSON.stringify(branch)}, which names no part's label that finished done`
          : undefined;
    const isScattered = programParts(tasks, taskId).some(
      ({ task: part }) => part.closedReason === 'answered' && deliverableOf(part) === 'change',
    );
    const work = named
      ? { branch: keyedTask(named) }
      : isScattered && { kept: keptRefFor("<the part's task id>") };
    const result = z.json().parse('value' in end ? end.value : null);
    tasks.atomic(() => {
      for (const { task: part } of programParts(tasks, taskId)) if (!isClosedTask(part)) this.#dropPart(part);
      // What else was filed under it goes on by itself.
      const close = { actor: 'host', leavesParts: true } as const;
      if (problem === undefined) {
        const words = excerpt(JSON.stringify(result), RETURNED_LIMIT);
        tasks.turns.recordReport(taskId, words, { result, finished: true });
        tasks.close(taskId, { ...close, status: 'done', reason: 'finished' });
      } else tasks.close(taskId, { ...close, status: 'dropped', reason: 'failed', error: problem });
      const told = problem === undefined ? { result, ...work } : { problem };
      const facts = { kind: 'program-ended', task: keyedTask(task), ...told } as const;
      inbox.enqueueWake(STEERWRIGHT_RECIPIENT, { facts }, 'agent', taskId);
    });
    this.#crashes.delete(taskId);
  }
}

function isOfProgram(task: TaskRecord | undefined): boolean {
  return (task?.shape?.program ?? task?.shape?.program_part) !== undefined;
}

/** What the script says is the branch of its work. */
function returnedBranch(value: unknown): unknown {
  const isObject = typeof value === 'object' && value !== null && !Array.isArray(value);
  return isObject && 'branch' in value ? (value.branch ?? undefined) : undefined;
}
