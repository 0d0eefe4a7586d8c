import {
  PANEL_ACTIONS,
  type PanelActionId,
  type PanelActionValue,
} from '../../../../shared/panels/panelActions.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import { panelRail } from '../rails/panelRail.ts';

/** What each action that a panel is granted does. Its answer goes back to the panel, and so does what it throws. */
export type PanelActions = {
  readonly [Id in PanelActionId]?: (value: PanelActionValue<Id>) => unknown;
};

/** The actions of a panel on its rail. Each theme adds one line here. */
export function panelActionsOf(panel: SidePanel): PanelActions {
  return { ...railActions(panel) };
}

function railActions({ id, decides }: SidePanel): PanelActions {
  return {
    'rail.summarize': ({ text }) => panelRail.summarize(id, text),
    ...(decides && { 'rail.show': (said) => panelRail.show(id, said) }),
  };
}

/** Runs an action with what its panel gave for it. */
export function runPanelAction(actions: PanelActions, id: string, value: unknown): unknown {
  if (!isPanelAction(id)) throw new Error(`"${id}" is no action of a panel`);
  const parsed = PANEL_ACTIONS[id].safeParse(value);
  if (!parsed.success) throw new Error(`${id}: ${parsed.error.issues[0]?.message}`);
  // The value was read by the schema that the action's own type comes from.
  return Reflect.apply(Object(actions[id]), undefined, [parsed.data]);
}

function isPanelAction(id: string): id is PanelActionId {
  return Object.hasOwn(PANEL_ACTIONS, id);
}
