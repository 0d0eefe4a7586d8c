import { errorWords } from '../../shared/common/errorWords.ts';
import { isClosedTask, type TaskRecord, taskHandle, titleAndKey } from '../../shared/records/task.ts';
import type { CrewIntake, FiledFrom } from '../crew/starting/intake.ts';
import type { Runbooks } from '../runbooks/runbooks.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { isPanelWork } from '../tasks/workInPlace.ts';
import type { CrewCall } from '../tools/crewCall.ts';
import type { CrewmateToolDelegate, StartProgramInput } from '../tools/crewmateToolDelegate.ts';
import type { PlannedWork } from '../tools/taskToolDelegate.ts';
import { scriptRefusal } from './readScript.ts';

/** The runbook that serves programs, to crewmates as to the steerwright. */
export const PROGRAMS_RUNBOOK_ID = 'programs';

export interface ProgramStartsHost {
  readonly tasks: Pick<TaskService, 'get' | 'graph' | 'resolve' | 'updateFields'>;
  readonly intake: Pick<CrewIntake, 'plan'>;
  readonly runbooks: Pick<Runbooks, 'isOn'>;
}

/** A program as somebody wants it, with what its task is filed with beside. */
export interface NewProgram extends Partial<Record<'title' | 'goal' | 'script', string | undefined>> {
  readonly args?: unknown;
  readonly bound?: number | undefined;
  readonly userWords: string;
  readonly repoId?: string | undefined;
  /** The task under which it is filed. */
  readonly parent?: string | undefined;
  /** The captain asked for a premium model. */
  readonly premiumAsk?: boolean | undefined;
}

/** Files programs. Their tasks start like any other work that waits for nothing. */
export class ProgramStarts {
  readonly #host: ProgramStartsHost;

  constructor(host: ProgramStartsHost) {
    this.#host = host;
  }

  /** Rejects with what is wrong with the program, and then nothing was filed. */
  async start(
    { title, goal, script, args, bound, userWords, repoId, parent, premiumAsk }: NewProgram,
    from: FiledFrom = {},
  ): Promise<TaskRecord> {
    const { intake, runbooks } = this.#host;
    if (!runbooks.isOn(PROGRAMS_RUNBOOK_ID)) {
      throw new Error('Nothing was started: the captain has turned the runbook Programs off.');
    }
    if (!title || !goal) throw new Error('Nothing was started. Give the program a title and a goal.');
    refuseBound(bound);
    const misfit = script?.trim() ? await scriptRefusal(script) : 'there is none.';
    if (misfit !== undefined) throw new Error(`Nothing was started, for the script can't run: ${misfit}`);
    const work: PlannedWork = {
      ...{ title, startPolicy: 'when-ready' },
      intent: { goal, userWords },
      ...(repoId !== undefined && { repoId }),
      ...(parent !== undefined && { parent }),
      shape: { program: { script, args, bound }, ...(premiumAsk && { premium_ask: true }) },
    };
    return intake.plan(work, from);
  }

  /** Work on panels has no project whose branches parts could begin at. */
  toolsFor(task: TaskRecord): CrewmateToolDelegate {
    if (!this.#host.runbooks.isOn(PROGRAMS_RUNBOOK_ID) || isPanelWork(task)) return {};
    return {
      onStartProgram: (asked, call) =>
        this.#startFor(task.id, asked, call).catch((error: unknown) => errorWords(error)),
    };
  }

  async #startFor(
    taskId: string,
    { program, bound, ...asked }: StartProgramInput,
    { alongside }: CrewCall,
  ): Promise<string> {
    const { tasks } = this.#host;
    if (program !== undefined) return this.#raise(taskId, program, bound);
    const { intent, repoId } = tasks.graph.mustResolve(taskId);
    const startedWords = (task: TaskRecord) =>
      `Started ${titleAndKey(task)}. You are told when it has ended: end your turn if you only wait for it. The tasks query then has its result.`;
    const started = await this.start(
      {
        ...{ ...asked, bound, parent: taskId },
        userWords: intent?.userWords ?? '',
        ...(repoId !== null && { repoId }),
      },
      {
        alongside: (task) => {
          // Whoever started it goes on with what comes of it, and hears when that is there.
          tasks.graph.link(task.id, taskId, 'blocks', 'crewmate');
          alongside(startedWords(task));
        },
      },
    );
    return startedWords(started);
  }

  #raise(taskId: string, reference: string, bound: number | undefined): string {
    const { tasks } = this.#host;
    const program = tasks.resolve(reference);
    if (program?.shape?.program === undefined || program.parentId !== taskId) {
      return `Nothing was changed: ${reference} is no program your task started.`;
    }
    refuseBound(bound);
    if (isClosedTask(program)) return `Nothing was changed: ${titleAndKey(program)} has ended.`;
    const [changed = `its bound was ${bound} already`] = tasks.updateFields(
      program.id,
      { programBound: bound },
      'crewmate',
    );
    return `${taskHandle(program)}: ${changed}.`;
  }
}

function refuseBound(bound: number | undefined): asserts bound is number {
  if (bound !== undefined && Number.isSafeInteger(bound) && bound > 0) return;
  throw new Error(
    `Nothing was done: the bound is how many tasks the program may file, 1 or more, and not ${bound}.`,
  );
}
