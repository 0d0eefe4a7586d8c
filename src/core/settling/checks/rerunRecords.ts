import type { WorkflowRun } from '../../forge/forge.ts';
import type { ReadRun } from './checkDeclarations.ts';
import type { ChecksHost } from './checksHost.ts';

type Host = Pick<ChecksHost, 'now' | 'tasks'>;

type Known = { readonly [Field in keyof ReadRun]?: ReadRun[Field] | undefined };

/** Knows the run that each crewmate read last: a rerun that it reserves is one of that run. */
export class RerunRecords {
  readonly #host: Host;
  readonly #read = new Map<string, ReadRun & { readonly headSha: string }>();

  constructor(host: Host) {
    this.#host = host;
  }

  runRead(taskId: string, { id: runId, headSha, jobs }: Pick<WorkflowRun, 'headSha' | 'id' | 'jobs'>): void {
    const run = { runId, headSha, jobs: jobs.map(({ id }) => id) };
    this.#read.set(taskId, run);
    const { ciRepair } = this.#host.tasks.get(taskId)?.delivery ?? {};
    const { rerun } = ciRepair ?? {};
    if (rerun === undefined || rerun.runId !== undefined || rerun.headSha !== headSha) return;
    const known = { ...rerun, runId, jobs: run.jobs };
    this.#host.tasks.delivery.recordCheckFacts(taskId, { ciRepair: { ...ciRepair, rerun: known } });
  }

  /** The run of this version that the crewmate has read. */
  runOf(taskId: string, headSha: string | undefined): ReadRun | undefined {
    const run = this.#read.get(taskId);
    return run?.headSha === headSha ? run : undefined;
  }

  /**
   * The host took a rerun of a run, or of one of its jobs: the reservation made for it is dated. One for another run, or
   * for a version that the change has left behind, stays as it is. Answers the run, where its crewmate has read it.
   */
  accepted(taskId: string, path: string): number | undefined {
    const { tasks, now } = this.#host;
    const [, kind, id] = /(runs|pipelines|jobs)\/(\d+)/.exec(path) ?? [];
    const read = this.#read.get(taskId);
    const isOf = ({ runId, jobs }: Known) =>
      kind === 'jobs' ? (jobs?.includes(Number(id)) ?? false) : runId === Number(id);
    const { ciRepair, headSha } = tasks.get(taskId)?.delivery ?? {};
    const { rerun } = ciRepair ?? {};
    const isCurrent = rerun !== undefined && (headSha === undefined || rerun.headSha === headSha);
    if (isCurrent && rerun.startedAt === undefined && (rerun.runId === undefined || isOf(rerun))) {
      const dated = { ...ciRepair, rerun: { ...rerun, startedAt: now() } };
      tasks.delivery.recordCheckFacts(taskId, { ciRepair: dated });
    }
    return read && isOf(read) ? read.runId : undefined;
  }
}
