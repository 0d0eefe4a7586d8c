import type { TaskRecord } from '../../../shared/records/task.ts';
import { isUnsafeDataReader } from '../../tasks/readerWords.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import { bindTools } from '../../tools/crewmateTool.ts';
import type { CrewmateToolDelegate } from '../../tools/crewmateToolDelegate.ts';
import { CREWMATE_TOOLS } from '../../tools/crewmateTools.ts';
import type { CrewToolPart } from '../crewCore.ts';
import { isPanelWork } from '../starting/workShape.ts';
import { isReaderTool, withPlainCards } from './unsafeReader.ts';

/** A task's crewmate is served the tools that the crew's members can answer for it, and no other. */
export function crewmateToolsFor(task: TaskRecord, parts: readonly CrewToolPart[]): readonly BoundTool[] {
  const { id: taskId, worktreeDir, repoDir } = task;
  const delegate: CrewmateToolDelegate = Object.assign(
    { taskId, cwd: worktreeDir || repoDir },
    ...parts.map((part) => part(task)),
  );
  if (isPanelWork(task)) return bindTools(CREWMATE_TOOLS, delegate).filter((tool) => !isChangeTool(tool));
  if (!isUnsafeDataReader(task)) return bindTools(CREWMATE_TOOLS, delegate);
  return bindTools(CREWMATE_TOOLS, withPlainCards(delegate)).filter(isReaderTool);
}

/** What publishes a change of a project: panels have no code host, and nobody merges them. */
const CHANGE_TOOLS: ReadonlySet<string> = new Set([
  ...['check_change', 'prepare_change', 'open_change', 'show_merge_card'],
  ...['read_workflow', 'download_artifact'],
]);

function isChangeTool({ name }: Pick<BoundTool, 'name'>): boolean {
  return CHANGE_TOOLS.has(name);
}
