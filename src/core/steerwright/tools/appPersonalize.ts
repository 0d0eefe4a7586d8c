import { z } from 'zod';
import type { PersonalSnapshot } from '../../../shared/panels/snapshot.ts';
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { Layout } from '../../../shared/records/layout.ts';
import { boundTool } from '../../tools/boundTool.ts';
import { optionalText, required } from '../../tools/fields.ts';
import { isAppSurface, type Surface, surfacesNow } from '../context/surfaces.ts';
import { isTyped } from './appActor.ts';
import type { AppChangeOwners } from './appChange.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface PersonalizeOwners {
  readonly preferences: {
    get(): { readonly layout: Layout };
    clearPanel(panelId: string): unknown;
    setPanelHidden(panelId: string, hidden: boolean): unknown;
  };
  readonly personalExtensions: {
    readonly snapshot: PersonalSnapshot;
    remove(panelId: string): Promise<{ readonly committed: boolean }>;
  };
  readonly tasks: AppChangeOwners['tasks'];
  readonly broadcastEvent: (event: ZwEvent) => void;
}

const ONLY_REMOVES =
  'Use app_change for theme and panel, and app_change direction for a standing instruction; personalize only removes surfaces.';

/** Takes away a surface that the captain no longer wants. */
export function createPersonalizeTool(owners: PersonalizeOwners): SteerwrightTool {
  const { tasks, broadcastEvent } = owners;
  return boundTool({
    name: 'personalize',
    label: 'Personalize',
    description:
      "Remove a surface, only on the captain's own turn, with evidence of their words. remove hides an app panel and forgets its records, removes a personal panel from the workspace in one commit, or takes an added panel away with its data. Name a surface by id from your-surfaces.",
    parameters: z.object({
      action: required('action').describe('Only "remove".'),
      evidence: required('evidence').describe("The captain's words that asked for this"),
      surface: optionalText.describe('A surface id from your-surfaces'),
    }),
    run: async ({ action, evidence, surface: id }, { turn, took }: SteerwrightCall) => {
      if (action !== 'remove') return ONLY_REMOVES;
      const surfaces = surfacesNow(owners);
      const surface = surfaces.find((one) => one.id === id);
      if (surface === undefined) {
        throw new Error(`Nothing was removed: name one of ${surfaces.map((one) => one.id).join(', ')}.`);
      }
      if (!isTyped(evidence, turn, tasks.capture)) {
        throw new Error(
          'Nothing was removed: that needs words that the user typed in this turn, and they typed no such words. A button, a card or a report can not say it for them.',
        );
      }
      const said = await remove(surface, owners);
      broadcastEvent({ type: 'personalized', text: said.feed });
      took({ kind: 'record', ref: surface.id });
      return said.answer;
    },
  });
}

async function remove({ id, name, view }: Surface, { preferences, personalExtensions }: PersonalizeOwners) {
  if (isAppSurface(id)) {
    // What is forgotten of a panel includes that it is hidden.
    preferences.clearPanel(id);
    preferences.setPanelHidden(id, true);
    return {
      feed: `${name} hidden`,
      answer: `"${name}" is hidden. The user finds it again in Settings → Panels.`,
    };
  }
  const { committed } = await personalExtensions.remove(id);
  preferences.clearPanel(id);
  const way = committed ? ' One commit of their workspace took it away, so it can be brought back.' : '';
  return { feed: `${name} removed`, answer: `The panel "${name}" is removed.${view ? way : ''}` };
}
