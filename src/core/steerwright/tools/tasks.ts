import { FieldPages } from '../../tasks/queryPages.ts';
import { type QueriedTasks, queryTasks } from '../../tasks/queryTasks.ts';
import { createTaskTools } from '../../tools/taskTools.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';

export function taskTools(over: QueriedTasks): readonly SteerwrightTool[] {
  const pages = new FieldPages();
  return createTaskTools({ query: (query) => queryTasks(over, query, pages) });
}
