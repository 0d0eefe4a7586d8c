/*
 * Removes a surface or an added runbook for the captain, and only with words that they typed in
 * the turn. The id is looked up first among the present surfaces, then among the runbooks, and the
 * quote is checked before either is touched. A runbook goes through the plugin installer. A
 * surface goes through an app request with an actor that names the action: panels of the app
 * itself are hidden, others are removed.
 */
import { z } from 'zod';
import type { SteerwrightActor } from '../../../shared/actions/actor.ts';
import type { ActionName } from '../../../shared/actions/catalog.ts';
import { CREATE_PANEL_ID } from '../../../shared/panels/panelId.ts';
import type { PersonalSnapshot } from '../../../shared/panels/snapshot.ts';
import type { Layout } from '../../../shared/records/layout.ts';
import type { PluginInstaller } from '../../plugins/pluginInstaller.ts';
import { optionalText, required } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import { isAppSurface, type Surface, surfacesNow } from '../context/surfaces.ts';
import { appActor, isTyped } from './appActor.ts';
import type { AppChangeOwners } from './appChange.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface PersonalizeOwners {
  readonly preferences: {
    get(): { readonly layout: Layout };
    clearPanel(panelId: string): Layout;
  };
  readonly personalExtensions: { readonly snapshot: PersonalSnapshot };
  readonly appRequests: AppChangeOwners['appRequests'];
  readonly tasks: AppChangeOwners['tasks'];
  readonly homePlugins: Pick<PluginInstaller, 'removeRunbook' | 'runbooks'>;
}

const ONLY_REMOVES =
  'Use app_change for theme and panel, and app_change direction for a standing instruction; personalize only removes surfaces.';

/** Takes away a surface that the captain no longer wants. */
export function createPersonalizeTool(owners: PersonalizeOwners): SteerwrightTool {
  return toolOfKind({
    kind: 'acts',
    name: 'personalize',
    label: 'Personalize',
    description:
      "Remove a surface, only on the captain's own turn, with evidence of their words. remove hides an app panel and forgets its records, removes a personal panel from the workspace in one commit, takes an added panel away with its data, or takes an added runbook away. Name a surface by id from your-surfaces, a runbook by its id.",
    parameters: z.object({
      action: required('action').describe('Only "remove".'),
      evidence: required('evidence').describe("The captain's words that asked for this"),
      surface: optionalText.describe('A surface id from your-surfaces, or the id of an added runbook'),
    }),
    run: async ({ action, evidence, surface: id }, { turn, took }: SteerwrightCall) => {
      // Answers with advice instead of an error, and before any lookup, so other actions change
      // nothing.
      if (action !== 'remove') return ONLY_REMOVES;
      const surfaces = surfacesNow(owners);
      const surface = surfaces.find((one) => one.id === id);
      // A surface wins if a runbook has the same id.
      const isRunbook = surface === undefined && owners.homePlugins.runbooks().some((one) => one.id === id);
      // A missing id matches neither list and ends here too, so past this point id names something
      // that exists.
      if (surface === undefined && !isRunbook) {
        throw new Error(`Nothing was removed: name one of ${surfaces.map((one) => one.id).join(', ')}.`);
      }
      // Stands before both ways of removal, so a runbook needs typed words as much as a panel
      // does.
      if (!isTyped(evidence, turn, owners.tasks.capture)) {
        throw new Error(
          'Nothing was removed: that needs words that the user typed in this turn, and they typed no such words. A button, a card or a report can not say it for them.',
        );
      }
      if (surface === undefined) {
        took({ kind: 'record', ref: id ?? '' });
        return owners.homePlugins.removeRunbook(id ?? '');
      }
      // Can say that evidence was given because the check above has passed. The action's name is
      // left open, since hiding and removing are different actions.
      const asking = (name: ActionName): SteerwrightActor => ({
        ...appActor(turn),
        action: name,
        evidence: 'asked',
      });
      const answer = await remove(surface, owners, asking);
      took({ kind: 'record', ref: surface.id });
      return answer;
    },
  });
}

/**
 * Only this field of the removal's answer matters here.
 */
const removalSchema = z.object({ committed: z.boolean() });

/** As the captain's own removal goes, so that Activity has its line. */
async function remove(
  { id, name }: Surface,
  { preferences, appRequests }: PersonalizeOwners,
  asking: (name: ActionName) => SteerwrightActor,
): Promise<string> {
  if (!isAppSurface(id)) {
    const removal = await appRequests.ask('amx:plugins:remove', [id], asking('panel-remove'));
    // An answer of another shape counts as not committed: the removal is still reported, only
    // without the promise that it can be brought back.
    const isCommitted = removalSchema.safeParse(removal).data?.committed;
    const back = isCommitted ? ' One commit of their workspace took it away, so it can be brought back.' : '';
    return `The panel "${name}" is removed.${back}`;
  }
  // What is forgotten of a panel includes that it is hidden.
  const layout = preferences.clearPanel(id);
  // Hides this panel beside those already hidden. The request takes the whole layout, so leaving
  // out the old entries would show those panels again.
  const hidden = { ...layout, hiddenPanels: { ...layout.hiddenPanels, [id]: true } };
  await appRequests.ask('amx:settings:layout:set', [hidden], asking('panel'));
  // The create panel gets no hint about Settings.
  const back = id === CREATE_PANEL_ID ? '' : ' Settings → Panels shows it again.';
  return `"${name}" is hidden.${back}`;
}
