import { type QueriedTasks, queryTasks } from '../../tasks/queryTasks.ts';
import { createTaskTools } from '../../tools/taskTools.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';

export function taskTools(over: QueriedTasks): readonly SteerwrightTool[] {
  return createTaskTools({ query: (query) => queryTasks(over, query) });
}
