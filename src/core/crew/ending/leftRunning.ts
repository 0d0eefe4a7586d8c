import { homedir } from 'node:os';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { namesAnything } from '../../../shared/records/leftBehind.ts';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { ComputersArea } from '../../computers/createComputers.ts';
import { keepsAtClose } from '../../computers/keptJobs.ts';
import type { EndedProcess } from '../../processes/endProcesses.ts';
import type { LeftBehind, LeftoversReport } from '../../running/leftBehind.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import { leftRunningWake } from '../../wakes/computers.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { attempt } from '../starting/attempt.ts';

export interface LeftRunningHost {
  readonly tasks: Pick<TaskService, 'get' | 'listLive' | 'note' | 'resolve'>;
  readonly leftBehind: Pick<LeftBehind, 'cutShort' | 'declaredBy' | 'declares' | 'list' | 'sweep' | 'swept'>;
  readonly keepJobs: ComputersArea['keepJobs'];
  /** Tells the steerwright. */
  readonly notify: (wake: TypedWake, taskId: string) => void;
}

/** Has what a task's crewmate left running end with its task, and puts on the record what came of it. */
export class LeftRunning {
  readonly #host: LeftRunningHost;

  constructor(host: LeftRunningHost) {
    this.#host = host;
  }

  /** For a task whose record has closed and whose conversation has ended; its folders go only after that. */
  async sweep(taskId: string): Promise<void> {
    const { tasks, leftBehind } = this.#host;
    try {
      const report = await leftBehind.sweep(taskId, {
        keepsJobs: keepsAtClose(tasks.get(taskId)?.closedReason ?? null),
        carriedTo: this.#successor(taskId),
      });
      // The next run goes on with it.
      if (!report) return;
      const isListed = this.#list(taskId, report);
      const task = tasks.get(taskId);
      if (task) this.#tell(task, report, isListed);
      leftBehind.swept(taskId);
    } catch (error) {
      console.error(`[crew] could not stop what ${taskId} left running:`, error);
      this.#tellFailure(taskId, error);
    }
  }

  #tell(task: TaskRecord, report: LeftoversReport, isListed: boolean): void {
    const { tasks, leftBehind, notify } = this.#host;
    const { id: taskId } = task;
    const all = leftBehind.list();
    const own = {
      ...{ stops: all.stops.filter((one) => one.task === taskId), kept: [] },
      ...{ programs: all.programs.filter((one) => one.task === taskId), runs: [] },
    };
    // An earlier run of the app may have left some of it without a word.
    const isLeft = namesAnything(own) || report.unread !== undefined;
    const line = leftoversLine(report, isListed);
    if (line !== '') tasks.note(taskId, line, { news: isLeft || !isListed, data: { ...report } });
    if (isLeft) notify(leftRunningWake(task, own, report.unread), taskId);
  }

  #tellFailure(taskId: string, error: unknown): void {
    const why = redactSecretWords(errorWords(error));
    attempt(`the word of what task ${taskId} left running`, () =>
      this.#host.tasks.note(taskId, `could not stop what its crewmate had left running: ${why}`, {
        news: true,
      }),
    );
  }

  /** Whether the jobs that stay stand in the captain's list. */
  #list(taskId: string, { jobs }: LeftoversReport): boolean {
    try {
      this.#host.keepJobs(taskId, jobs);
      return true;
    } catch (error) {
      console.error(`[crew] what ${taskId} leaves running could not be listed:`, error);
      return false;
    }
  }

  /** For one that never started: it may have taken up what an earlier attempt had set up. */
  async sweepTakenOver(taskId: string): Promise<void> {
    if (this.#host.leftBehind.declares(taskId)) await this.sweep(taskId);
  }

  /** What the last run of the app could not finish. */
  async goOn(): Promise<void> {
    for (const taskId of this.#host.leftBehind.cutShort()) await this.sweep(taskId);
  }

  /** The open attempt on a stronger model that goes on with a task's work. */
  #successor(taskId: string): string | undefined {
    const { tasks } = this.#host;
    const isNext = ({ shape }: TaskRecord) =>
      shape?.escalate_from !== undefined && tasks.resolve(shape.escalate_from)?.id === taskId;
    return tasks.listLive().find(isNext)?.id;
  }

  /** How the crewmate says what it sets up. One on another computer can't: its commands would run on this one. */
  toolsFor({ id, deviceId }: TaskRecord): Partial<CrewmateToolDelegate> {
    if (deviceId !== null) return {};
    return {
      onDeclareRunning: async (running) => {
        const declared = this.#host.leftBehind.declaredBy(id);
        if ('stop' in running) {
          const { label, stop: command } = running;
          declared.declareStop({ label, command, cwd: this.#host.tasks.get(id)?.worktreeDir ?? homedir() });
          return 'Noted: that command runs once your task is closed.';
        }
        const { folder } = declared.declareJob(running);
        return `Kept. Its own folder is ${folder}: put the files that the job needs there, since your working copy goes with your task.`;
      },
    };
  }
}

/** Such as "stopped: disk image; ended what its crewmate had left running: node; could not end: qemu". */
function leftoversLine({ stops, programs, jobs, unread }: LeftoversReport, isListed: boolean): string {
  const stopsOf = (isRun: boolean) =>
    stops.filter(({ outcome }) => (outcome === 'ran') === isRun).map(({ label }) => label);
  const programsOf = (outcome: EndedProcess['outcome']) =>
    programs.filter((program) => program.outcome === outcome).map(({ name }) => name);
  const parts: readonly (readonly [words: string, names: readonly string[]])[] = [
    ['stopped', stopsOf(true)],
    ['could not stop', stopsOf(false)],
    ['could not read what its crewmate had set up, and stopped none of it', unread ? [unread] : []],
    ['ended what its crewmate had left running', programsOf('ended')],
    ['ended by force', programsOf('killed')],
    ['could not end', programsOf('survived')],
    [
      isListed ? 'runs on, under Kept running' : 'runs on, and could not be listed under Kept running',
      jobs.map(({ label }) => label),
    ],
  ];
  return parts
    .filter(([, names]) => names.length > 0)
    .map(([words, names]) => `${words}: ${[...new Set(names)].join(', ')}`)
    .join('; ');
}
