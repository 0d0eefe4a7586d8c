import { basename } from 'node:path';
import {
  keptJobForgot,
  keptJobGone,
  keptJobRemoved,
  keptJobStays,
  keptJobStaysUnreachable,
} from '../../shared/i18n/messages.ts';
import type { KeptJobCheck, KeptJobsView, KeptJobView } from '../../shared/records/keptJob.ts';
import { QueuesOfOne } from '../common/queueOfOne.ts';
import type { KeptJobOrder } from '../running/keptJobHere.ts';
import type { CommandOutcome } from '../running/taskCommand.ts';
import type { KeptJob, KeptJobs } from './keptJobs.ts';

export interface KeptRunningHost {
  readonly jobs: KeptJobs;
  /** A computer's name as the captain knows it; null is the home's own. */
  readonly nameOf: (computer: string | null) => string;
  /** Carries an order out on the computer that holds the job. */
  readonly run: (computer: string | null, order: KeptJobOrder) => Promise<CommandOutcome | 'unreachable'>;
  readonly changed: () => void;
  readonly now: () => number;
}

type Say = (words: string) => void;

interface RemovedJob {
  readonly id: string;
  readonly removed: boolean;
  /** As it stands now, where it stays. */
  readonly job?: KeptJobView;
}

/** The jobs that outlived their tasks, for the captain to look after. */
export class KeptRunning {
  readonly #host: KeptRunningHost;
  /** One command of a job at a time: a check would make the folder anew that a removal has just taken away. */
  readonly #commands = new QueuesOfOne<string>();

  constructor(host: KeptRunningHost) {
    this.#host = host;
  }

  list(): KeptJobsView {
    return { jobs: this.#host.jobs.list().map((job) => this.#view(job)) };
  }

  check(id: string): Promise<KeptJobView> {
    return this.#commands.run(id, () => this.#check(id));
  }

  remove(id: string, say: Say): Promise<RemovedJob> {
    return this.#commands.run(id, () => this.#remove(id, say));
  }

  async #check(id: string): Promise<KeptJobView> {
    const job = this.#find(id);
    const ran = await this.#run(job, 'check');
    const outcome: KeptJobCheck['outcome'] =
      ran === 'unreachable' ? ran : ran.outcome === 'ran' ? 'running' : 'not-running';
    const checked = { at: this.#host.now(), outcome };
    return this.#view(this.#change(job, (one) => ({ ...one, checked })) ?? { ...job, checked });
  }

  async #remove(id: string, say: Say): Promise<RemovedJob> {
    const job = this.#find(id);
    const ran = await this.#run(job, 'remove');
    const { label } = job;
    const computer = this.#host.nameOf(job.computer);
    if (ran !== 'unreachable' && ran.outcome === 'ran') {
      this.#change(job, () => undefined);
      say(keptJobRemoved({ label, computer }));
      return { id, removed: true };
    }
    const isReached = ran !== 'unreachable';
    const removeFailed = {
      ...({ at: this.#host.now(), outcome: isReached ? 'failed' : 'unreachable' } as const),
      ...(isReached && ran.outcome === 'failed' && { exitCode: ran.exitCode }),
    };
    const stays = this.#change(job, (one) => ({ ...one, removeFailed }));
    say((isReached ? keptJobStays : keptJobStaysUnreachable)({ label, computer }));
    return { id, removed: false, ...(stays && { job: this.#view(stays) }) };
  }

  /** Takes a job off the list whose removal didn't finish, and runs nothing. */
  forget(id: string, say: Say): { readonly id: string } {
    const job = this.#find(id);
    if (!job.removeFailed) throw new Error(keptJobGone());
    this.#change(job, () => undefined);
    say(keptJobForgot({ label: job.label, computer: this.#host.nameOf(job.computer) }));
    return { id };
  }

  #run({ computer, check, remove, folder, task: taskId }: KeptJob, action: 'check' | 'remove') {
    const command = action === 'check' ? check : remove;
    return this.#host.run(computer, { action, command, folder, taskId });
  }

  #change(job: KeptJob, to: (job: KeptJob) => KeptJob | undefined): KeptJob | undefined {
    const changed = this.#host.jobs.change(job, to);
    this.#host.changed();
    return changed;
  }

  #find(id: string): KeptJob {
    const job = this.#host.jobs.list().find((one) => idOf(one) === id);
    if (!job) throw new Error(keptJobGone());
    return job;
  }

  #view(job: KeptJob): KeptJobView {
    const { check: _, remove: __, folder: ___, ...shown } = job;
    return { ...shown, id: idOf(job), computerName: this.#host.nameOf(job.computer) };
  }
}

/** Two computers may each keep a folder of the same name. */
function idOf({ folder, computer }: KeptJob): string {
  const name = basename(folder.replaceAll('\\', '/'));
  return computer === null ? name : `${name}@${computer}`;
}
