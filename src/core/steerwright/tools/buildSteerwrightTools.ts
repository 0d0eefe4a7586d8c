import type { SteerwrightTool } from './steerwrightTool.ts';
import { taskTools } from './tasks.ts';

/** What the tools of every subject need. */
export type ToolOwners = Parameters<typeof taskTools>[0];

/** Everything that the steerwright can do, subject by subject. */
export function buildSteerwrightTools(owners: ToolOwners): readonly SteerwrightTool[] {
  return [...taskTools(owners)];
}
