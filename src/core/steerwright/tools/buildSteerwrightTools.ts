/*
 * Gathers the tools of fourteen subjects into one flat list for the steerwright. The owners object
 * is the intersection of what the subjects ask for, so a caller must supply all of their services
 * at once, while each builder sees just the part that its own type names. Nothing is run here: the
 * builders close over the owners, and their tools use those services when they are called.
 */
import { type AppToolOwners, appTools } from './app.ts';
import { type CardToolOwners, cardTools } from './cards.ts';
import { type CorrectionToolOwners, correctionTools } from './corrections.ts';
import { type CrewToolOwners, crewTools } from './crew.ts';
import { type IntegrationToolOwners, integrationTools } from './integrations.ts';
import { type KnowledgeToolOwners, knowledgeTools } from './knowledge.ts';
import { type LeftRunningToolOwners, leftRunningTools } from './leftRunning.ts';
import { type PluginToolOwners, pluginTools } from './plugins.ts';
import { type ProgramToolOwners, programTools } from './programs.ts';
import { type ProjectToolOwners, projectTools } from './projects.ts';
import { type ScheduleToolOwners, scheduleTools } from './schedules.ts';
import { type SettlingToolOwners, settlingTools } from './settling.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';
import { type SupervisionOwners, supervisionTools } from './supervision.ts';
import { type TaskToolOwners, taskTools } from './tasks.ts';

/** What the tools of every subject need. */
export type ToolOwners = CrewToolOwners &
  SettlingToolOwners &
  TaskToolOwners &
  CardToolOwners &
  ProgramToolOwners &
  ScheduleToolOwners &
  CorrectionToolOwners &
  KnowledgeToolOwners &
  LeftRunningToolOwners &
  SupervisionOwners &
  ProjectToolOwners &
  AppToolOwners &
  PluginToolOwners &
  IntegrationToolOwners;

/** Everything that the steerwright can do, subject by subject. */
export function buildSteerwrightTools(owners: ToolOwners): readonly SteerwrightTool[] {
  // The tools keep the order of these lines. A subject may add nothing: without a knowledge
  // service, for example, knowledgeTools gives an empty list and the spread leaves no gap.
  return [
    ...crewTools(owners),
    ...settlingTools(owners),
    ...taskTools(owners),
    ...cardTools(owners),
    ...programTools(owners),
    ...projectTools(owners),
    ...scheduleTools(owners),
    ...correctionTools(owners),
    ...knowledgeTools(owners),
    ...leftRunningTools(owners),
    ...appTools(owners),
    ...pluginTools(owners),
    ...integrationTools(owners),
    ...supervisionTools(owners),
  ];
}
