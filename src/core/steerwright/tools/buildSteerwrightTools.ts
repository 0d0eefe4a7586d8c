import type { SteerwrightTool } from './steerwrightTool.ts';
import { type SupervisionOwners, supervisionTools } from './supervision.ts';
import { taskTools } from './tasks.ts';

/** What the tools of every subject need. */
export type ToolOwners = Parameters<typeof taskTools>[0] & SupervisionOwners;

/** Everything that the steerwright can do, subject by subject. */
export function buildSteerwrightTools(owners: ToolOwners): readonly SteerwrightTool[] {
  return [...taskTools(owners), ...supervisionTools(owners)];
}
