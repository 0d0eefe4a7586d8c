/*
 * Gives each task's crewmate the handlers for reading checks, as a function from a task to a part.
 * A task without a repo or forge gets an empty part. Workflow and artifact requests go through one
 * evidence service that all tasks share; the check handler goes to changeChecks and exists only
 * for the task's own change.
 */
import { type AppPaths, crewmateEvidenceDir } from '../../common/paths.ts';
import type { CrewToolPart } from '../../crew/crewCore.ts';
import { isOwnChange } from '../../crew/starting/workShape.ts';
import type { SettleServiceHost } from '../settleServiceHost.ts';
import type { ChangeChecks } from './changeChecks.ts';
import { WorkflowEvidenceService } from './workflowEvidence.ts';

/** What crewmates read of their change's checks, and how they have them watched. */
export function checkTools(
  settling: SettleServiceHost,
  changeChecks: ChangeChecks,
  paths: AppPaths,
): CrewToolPart {
  const evidence = new WorkflowEvidenceService({
    tasks: settling.tasks,
    repoOf: settling.repoOf,
    forgeOf: settling.forgeOf,
    evidenceDir: (taskId) => crewmateEvidenceDir(paths, taskId),
    // The arrow looks up reruns at each call, not while the tools are built.
    runRead: (taskId, run) => changeChecks.reruns.runRead(taskId, run),
  });
  return (task) => {
    const repo = settling.repoOf(task);
    // Only a code host runs anything.
    if (!repo || !settling.forgeOf(repo)) return {};
    // The handlers keep only the id, so later calls never work from this task record.
    const { id } = task;
    return {
      onReadWorkflow: (request) => evidence.read(id, request),
      onDownloadArtifact: (request) => evidence.download(id, request),
      ...(isOwnChange(task) && {
        onCheckChange: (declared, { alongside }) => changeChecks.checkForCrew(id, declared, alongside),
      }),
    };
  };
}
