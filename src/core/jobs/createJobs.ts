import type { OverflowFiles } from '../attachments/overflow.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { Listeners } from '../common/listeners.ts';
import type { HostCapabilities } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { type JobExit, JobManager } from './jobManager.ts';
import type { JobRows } from './jobRows.ts';

export interface JobsGround {
  readonly host: Pick<HostCapabilities, 'commandCapMs'>;
  /** Where a job is noted down for as long as it runs. */
  readonly jobRows: JobRows;
  readonly overflow: Pick<OverflowFiles, 'overflowFilePath' | 'appendOverflow'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly agentPrograms: AgentPrograms;
  readonly closing: AsyncDisposableStack;
}

/** The shell commands of every session whose background work is the host's. */
export function createJobs({ host, jobRows, overflow, ticker, agentPrograms, closing }: JobsGround) {
  const jobExits = new Listeners<[exit: JobExit]>();
  const jobs = new JobManager({
    rows: jobRows,
    now: ticker.now,
    programs: agentPrograms,
    overflowPath: (jobId) => overflow.overflowFilePath('job-output', jobId),
    appendOverflow: overflow.appendOverflow,
    onExit: jobExits.tell,
    ...(host.commandCapMs !== undefined && { capMs: host.commandCapMs }),
  });
  closing.defer(() => jobs.stop());
  return {
    jobs,
    /** Told of each job's end; whoever owns jobs listens for its own. */
    jobExits,
  };
}
