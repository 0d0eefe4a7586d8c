import {
  PANEL_ACTIONS,
  type PanelActionId,
  type PanelActionValue,
} from '../../../../shared/panels/panelActions.ts';
import { panelRail } from '../rails/panelRail.ts';
import { draftActions } from './draftActions.ts';
import { knowledgeActions } from './knowledgeActions.ts';
import { cardActions } from './panelCards.ts';
import { integrationActions } from './panelIntegrations.ts';
import { moveActions } from './panelMoves.ts';
import type { PanelPage } from './panelPage.ts';
import { pointActions } from './panelPoints.ts';
import { serverActions } from './panelServer.ts';
import { windowActions } from './panelWindow.ts';

/** What each action that a panel is granted does. Its answer goes back to the panel, and so does what it throws. */
export type PanelActions = {
  readonly [Id in PanelActionId]?: (value: PanelActionValue<Id>) => unknown;
};

/** The actions of a panel's page. Each theme adds one line here. */
export function panelActionsOf(page: PanelPage): PanelActions {
  return {
    ...cardActions(page),
    ...pointActions(page),
    ...moveActions(page),
    ...knowledgeActions(page),
    ...windowActions(page),
    ...railActions(page),
    ...serverActions(page),
    ...integrationActions(page),
    'page.report': ({ fault }) => page.onReport(fault),
    ...draftActions(page),
  };
}

function railActions({ panel: { id, decides }, card }: PanelPage): PanelActions {
  if (card !== undefined) return {};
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
