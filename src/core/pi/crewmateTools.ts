// Waits for the crew.

import type { ToolDefinition } from '@earendil-works/pi-coding-agent';
import { bindTools, type CrewmateTool } from '../tools/crewmateTool.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { CREWMATE_TOOLS } from '../tools/crewmateTools.ts';
import { piToolsOf } from './tools.ts';

/** The crewmate tools that the delegate can answer, as the in-process runtime takes them. */
export function createCrewmateTools(
  delegate: CrewmateToolDelegate,
  tools: readonly CrewmateTool[] = CREWMATE_TOOLS,
): ToolDefinition[] {
  return piToolsOf(bindTools(tools, delegate));
}
