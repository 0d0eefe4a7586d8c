import type { ZwEvent } from '../../../shared/records/event.ts';
import { createEmoteTool } from './appEmote.ts';
import type { SteerwrightTool } from './steerwrightTool.ts';

export interface AppToolOwners {
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What the steerwright does to the app itself, and with its own figure in the window. */
export function appTools({ broadcastEvent }: AppToolOwners): readonly SteerwrightTool[] {
  return [createEmoteTool(broadcastEvent)];
}
