/*
 * Builds the app tools from one owners object, whose type joins what the single tools ask for.
 * Three of them take that object whole; the emote tool gets only the function that sends events,
 * so it reaches no settings or projects.
 */
import type { ZwEvent } from '../../../shared/records/event.ts';
import { type AppChangeOwners, createAppChangeTool } from './appChange.ts';
import { createEmoteTool } from './appEmote.ts';
import { createPersonalizeTool, type PersonalizeOwners } from './appPersonalize.ts';
import { type AppStateOwners, createAppStateTool } from './appState.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';

export interface AppToolOwners extends AppChangeOwners, AppStateOwners, PersonalizeOwners {
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What the steerwright does to the app itself, and with its own figure in the window. */
export function appTools(owners: AppToolOwners): readonly SteerwrightTool[] {
  return [
    createAppStateTool(owners),
    createAppChangeTool(owners),
    createPersonalizeTool(owners),
    createEmoteTool(owners.broadcastEvent),
  ];
}
