import { fieldNames } from '../common/fieldNames.ts';
import { accountActions } from './accounts.ts';
import type { ActionLine } from './actionLine.ts';
import { ambientMusicActions } from './ambientMusic.ts';
import { appearanceActions } from './appearance.ts';
import { automationActions } from './automations.ts';
import { decisionActions } from './decisions.ts';
import { deviceActions } from './devices.ts';
import { forgeActions } from './forges.ts';
import { generalActions } from './general.ts';
import { integrationActions } from './integrations.ts';
import { intelligenceActions } from './intelligence.ts';
import { keptJobActions } from './keptJobs.ts';
import { knowledgeActions } from './knowledge.ts';
import { modelActions } from './models.ts';
import { panelActions, panelRemoveActions } from './panels.ts';
import { privateSiteActions } from './privateSites.ts';
import { projectActions, projectFolderActions } from './projects.ts';
import { runbookActions } from './runbooks.ts';
import { secretActions } from './secrets.ts';
import { showingActions } from './showing.ts';
import { themeActions } from './themes.ts';
import { updateActions } from './updates.ts';

/** Every line, by area module. Each area adds one line here. */
const lines = {
  ...themeActions,
  ...appearanceActions,
  ...ambientMusicActions,
  ...projectActions,
  ...automationActions,
  ...keptJobActions,
  ...panelRemoveActions,
  ...integrationActions,
  ...forgeActions,
  ...deviceActions,
  ...generalActions,
  ...intelligenceActions,
  ...modelActions,
  ...decisionActions,
  ...knowledgeActions,
  ...accountActions,
  ...projectFolderActions,
  ...panelActions,
  ...privateSiteActions,
  ...runbookActions,
  ...secretActions,
  ...showingActions,
  ...updateActions,
} as const satisfies Readonly<Record<string, ActionLine>>;

export type ActionName = keyof typeof lines;

type Lines = (typeof lines)[ActionName];

/** The requests that the lines account for. */
export type CoveredChannel = NonNullable<Lines['change'] | NonNullable<Lines['channels']>[number]>;

/**
 * Every change of the person's settings and of the app's state that can be asked for in words. Settings, the phone,
 * the steerwright and panels all make it through its one line.
 */
export const ACTIONS: Readonly<Record<ActionName, ActionLine>> = lines;

export const ACTION_NAMES = fieldNames(lines);
