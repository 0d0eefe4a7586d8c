import { existsSync, readdirSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { isClosedTask } from '../../../shared/records/task.ts';
import { makeOwnerOnlyFile, makeOwnerOnlyFolder } from '../../common/ownerOnlyFile.ts';
import { pathSegment } from '../../common/pathSegment.ts';
import { type AppPaths, keptLeftoversFile } from '../../common/paths.ts';
import { RecordFile } from '../../common/recordFile.ts';
import type { AgentPrograms } from '../../processes/agentPrograms.ts';
import type { EndedProcess } from '../../processes/endProcesses.ts';
import type { TaskService } from '../../tasks/taskService.ts';

export interface LeftRunningHost {
  readonly paths: Pick<AppPaths, 'crewmatesDir'>;
  readonly tasks: Pick<TaskService, 'get' | 'note'>;
  readonly agentPrograms: Pick<AgentPrograms, 'endAgain' | 'endFor' | 'runs'>;
}

const keptSchema = z.object({
  programs: z.array(z.object({ pid: z.int(), name: z.string(), started: z.string() })),
});
type KeptProgram = z.infer<typeof keptSchema>['programs'][number];

/** A program of a closed task that runs on, whatever was done to end it. */
export interface LeftProgram extends KeptProgram {
  readonly task: string;
}

/** Names the tasks that left something, so that nobody has to look into every task's folder. */
const INDEX_FOLDER = '.left-running';

/**
 * Ends what a task's crewmate started and left running, such as a server, and keeps what could not be ended. Only the
 * mark in a program's environment tells whose it is: the captain's editor may have the same folder open.
 */
export class LeftRunning {
  readonly #host: LeftRunningHost;
  /** Their closes are still at it. */
  readonly #sweeping = new Set<string>();

  constructor(host: LeftRunningHost) {
    this.#host = host;
  }

  /** For a task whose record has closed and whose conversation has ended; its folders go only after that. */
  async sweep(taskId: string): Promise<void> {
    const { tasks, agentPrograms } = this.#host;
    this.#sweeping.add(taskId);
    try {
      const programs = await agentPrograms.endFor(taskId);
      if (programs.length === 0) return;
      const survivors = programs.filter(({ outcome }) => outcome === 'survived');
      if (survivors.length > 0) this.#keep(taskId, survivors);
      const data = { programs };
      if (tasks.get(taskId))
        tasks.note(taskId, leftoversLine(programs), { news: survivors.length > 0, data });
    } catch (error) {
      console.error(`[crew] could not stop what ${taskId} left running:`, error);
    } finally {
      this.#sweeping.delete(taskId);
    }
  }

  /** What runs on although its task is closed. */
  list(): readonly LeftProgram[] {
    return this.#indexed().flatMap((task) =>
      this.#isFinished(task) ? this.#alive(task).map((program) => ({ task, ...program })) : [],
    );
  }

  /** Tries once more to end a survivor; answers undefined, and ends nothing, for anything else. */
  async end(taskId: string, pid: number): Promise<EndedProcess['outcome'] | undefined> {
    const program = this.#isFinished(taskId) && this.#alive(taskId).find((one) => one.pid === pid);
    if (!program) return undefined;
    const ended = await this.#host.agentPrograms.endAgain(program);
    const left = this.#alive(taskId);
    if (left.length > 0) this.#keep(taskId, left);
    else this.#forget(taskId);
    return ended.find((one) => one.pid === pid)?.outcome ?? 'ended';
  }

  #isFinished(taskId: string): boolean {
    const task = this.#host.tasks.get(taskId);
    return task !== undefined && isClosedTask(task) && !this.#sweeping.has(taskId);
  }

  #alive(taskId: string): readonly KeptProgram[] {
    return this.#file(taskId)
      .read()
      .programs.filter((program) => this.#host.agentPrograms.runs(program));
  }

  #keep(taskId: string, programs: readonly KeptProgram[]): void {
    this.#file(taskId).write({
      programs: programs.map(({ pid, name, started }) => ({ pid, name, started })),
    });
    makeOwnerOnlyFolder(this.#index);
    makeOwnerOnlyFile(join(this.#index, pathSegment(taskId)));
  }

  #forget(taskId: string): void {
    rmSync(keptLeftoversFile(this.#host.paths, taskId), { force: true });
    rmSync(join(this.#index, pathSegment(taskId)), { force: true });
  }

  /** A task whose folder has gone is forgotten. */
  #indexed(): readonly string[] {
    if (!existsSync(this.#index)) return [];
    return readdirSync(this.#index).filter((taskId) => {
      const isThere = existsSync(dirname(keptLeftoversFile(this.#host.paths, taskId)));
      if (!isThere) this.#forget(taskId);
      return isThere;
    });
  }

  get #index(): string {
    return join(this.#host.paths.crewmatesDir, INDEX_FOLDER);
  }

  #file(taskId: string): RecordFile<z.infer<typeof keptSchema>> {
    return new RecordFile(keptLeftoversFile(this.#host.paths, taskId), keptSchema, { programs: [] });
  }
}

const OUTCOME_WORDS = {
  ended: 'ended what its crewmate had left running',
  killed: 'ended by force',
  survived: 'could not end',
} as const satisfies Readonly<Record<EndedProcess['outcome'], string>>;

/** Such as "ended what its crewmate had left running: node; ended by force: sh". */
function leftoversLine(programs: readonly EndedProcess[]): string {
  const outcomes = ['ended', 'killed', 'survived'] as const;
  return outcomes
    .flatMap((outcome) => {
      const names = programs.flatMap((program) => (program.outcome === outcome ? program.name : []));
      return names.length === 0 ? [] : `${OUTCOME_WORDS[outcome]}: ${[...new Set(names)].join(', ')}`;
    })
    .join('; ');
}
