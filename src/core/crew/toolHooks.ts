/*
 * Builds the tool set for one task's crewmate. Each part is called with the task and gives its
 * piece of the delegate, the pieces are merged into one object, and the shared tool list is bound
 * to it. A task that counts as an unsafe data reader gets a wrapped delegate and only the reader
 * tools.
 */
import type { TaskRecord } from '../../shared/records/task.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { BoundTool } from '../tools/boundTool.ts';
import { bindTools } from '../tools/crewmateTool.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import type { CrewToolPart } from './crewCore.ts';
import { isReaderTool, withPlainCards } from './unsafeReader.ts';

/** A task's crewmate is served the tools that the crew's members can answer for it, and no other. */
export function crewmateToolsFor(task: TaskRecord, parts: readonly CrewToolPart[]): readonly BoundTool[] {
  const { id: taskId, worktreeDir, repoDir } = task;
  // Where two parts give the same member, the later one wins, so the order of parts matters. An
  // empty worktreeDir falls back to repoDir just as null does.
  const delegate: CrewmateToolDelegate = Object.assign(
    { taskId, cwd: worktreeDir || repoDir },
    ...parts.map((part) => part(task)),
  );
  if (!isUnsafeDataReader(task)) return bindTools(CREWMATE_TOOLS, delegate);
  return bindTools(CREWMATE_TOOLS, withPlainCards(delegate)).filter(isReaderTool);
}
