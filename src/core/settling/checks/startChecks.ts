import type { SessionClock } from '../../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../../clock/ticker.ts';
import { type AppPaths, crewmateEvidenceDir } from '../../common/paths.ts';
import type { CrewToolPart } from '../../crew/crewCore.ts';
import { deliverableOf } from '../../crew/starting/workShape.ts';
import type { RepoRegistry } from '../../projects/repoRegistry.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { ChangeChecks } from './changeChecks.ts';
import { CheckWatcher } from './checkWatcher.ts';
import { TeamQueueLeft } from './teamQueueLeft.ts';
import { WorkflowEvidenceService } from './workflowEvidence.ts';

export interface ChecksStart {
  readonly paths: AppPaths;
  readonly repoRegistry: Pick<RepoRegistry, 'list'>;
  readonly changeChecks: ChangeChecks;
  readonly crewServes: (part: CrewToolPart) => void;
  readonly ticker: Pick<SessionClock, 'register'>;
  readonly closing: AsyncDisposableStack;
}

/** Gives crewmates the tool for their checks, and watches what they left running from now on. */
export function startChecks(
  settling: SettleServiceHost,
  { paths, repoRegistry, changeChecks, crewServes, ticker, closing }: ChecksStart,
): void {
  const evidence = new WorkflowEvidenceService({
    tasks: settling.tasks,
    repoOf: settling.repoOf,
    forgeOf: settling.forgeOf,
    evidenceDir: (taskId) => crewmateEvidenceDir(paths, taskId),
    runRead: (taskId, run) => changeChecks.reruns.runRead(taskId, run),
  });
  crewServes((task) => {
    // Only a project has a code host that runs anything.
    if (task.repoId === null) return {};
    const { id } = task;
    return {
      onReadWorkflow: (request) => evidence.read(id, request),
      onDownloadArtifact: (request) => evidence.download(id, request),
      ...(deliverableOf(task) !== 'answer' && {
        onCheckChange: (declared) => changeChecks.checkForCrew(id, declared),
      }),
    };
  });
  const queueLeft = new TeamQueueLeft({
    projects: () => repoRegistry.list(),
    forgeOf: settling.forgeOf,
    notify: settling.notify,
    hostCards: settling.cards.hostCards,
  });
  closing.defer(ticker.register('team-queue-left', TICK_PERIOD_MS, () => queueLeft.pass()));
  const watcher = new CheckWatcher(settling, changeChecks);
  closing.defer(() => watcher.end());
  closing.defer(ticker.register('check-watch', TICK_PERIOD_MS, (now) => watcher.pass(now)));
}
