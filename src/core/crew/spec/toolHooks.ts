import type { TaskRecord } from '../../../shared/records/task.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import { copyFolderOf } from '../../tasks/taskCopies.ts';
import { isPanelWork } from '../../tasks/workInPlace.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import { bindTools } from '../../tools/crewmateTool.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import { CREWMATE_TOOLS } from '../../tools/crewmateTools.ts';
import type { CrewToolPart } from '../crewCore.ts';
import { readersCallbacks } from './unsafeReader.ts';

/** What the app answers a task's crewmate, wherever its conversation is held: what the crew's members serve it, and no more. */
export function crewmateCallbacksFor(task: TaskRecord, parts: readonly CrewToolPart[]): CrewmateToolDelegate {
  let served: CrewmateToolDelegate = { taskId: task.id, workingCopy: () => copyFolderOf(task) };
  for (const part of parts) served = { ...served, ...part(task, served) };
  if (isPanelWork(task)) return withoutChanges(served);
  return isUnsafeDataReader(task) ? readersCallbacks(served) : served;
}

/** The tools of a crewmate on this computer. */
export function crewmateToolsFor(task: TaskRecord, parts: readonly CrewToolPart[]): readonly BoundTool[] {
  return bindTools(CREWMATE_TOOLS, crewmateCallbacksFor(task, parts));
}

/** Panels have no code host, and nobody merges them: what publishes a change of a project isn't for them. */
function withoutChanges(served: CrewmateToolDelegate): CrewmateToolDelegate {
  const { onCheckChange: _check, onPrepareChange: _story, onOpenChange: _open, ...rest } = served;
  const { onShowMergeCard: _card, onReadWorkflow: _workflow, onDownloadArtifact: _artifact, ...own } = rest;
  return own;
}
