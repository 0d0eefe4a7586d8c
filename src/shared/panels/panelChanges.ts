/*
 * Holds one table that gives each action name either the function for the words shown to the
 * captain or null, and derives from it which names a panel may be granted. The type of grantable
 * names, the runtime list and the guard all read that table, so turning a null into a message
 * function opens the line in all three at once. The `satisfies` clause makes a catalog action
 * without an entry, or an entry without an action, a compile error. The guard judges a name alone;
 * the fields withheld within a granted line stand in a separate record that it doesn't consult.
 */
import type { z } from 'zod';
import type { ACTIONS, ActionName } from '../actions/catalog.ts';
import { fieldNames } from '../common/fieldNames.ts';
import {
  panelChangeAccountPause,
  panelChangeAccountPrefer,
  panelChangeAccountRename,
  panelChangeAmbientAway,
  panelChangeAmbientMusic,
  panelChangeAmbientOwnStyle,
  panelChangeAutomationEdit,
  panelChangeAutomationPauseAll,
  panelChangeAutomationState,
  panelChangeCardSize,
  panelChangeCrewModelNames,
  panelChangeCrewReasoning,
  panelChangeCrewSlots,
  panelChangeCrewSlotsReset,
  panelChangeCrewSpeed,
  panelChangeCustomConnectionFile,
  panelChangeDecisionModel,
  panelChangeDictation,
  panelChangeFont,
  panelChangeKeptJobCheck,
  panelChangeLanguage,
  panelChangeModelPins,
  panelChangeNotifications,
  panelChangePanel,
  panelChangePanelCollapse,
  panelChangePersonalResources,
  panelChangeProjectBatchAnswer,
  panelChangeProjectMove,
  panelChangeProjectName,
  panelChangeProjectSettings,
  panelChangeProjectsFolder,
  panelChangeRefreshUsage,
  panelChangeRunbook,
  panelChangeRunbookCopy,
  panelChangeShowInDock,
  panelChangeStartAtLogin,
  panelChangeSteerwrightAccount,
  panelChangeSteerwrightModel,
  panelChangeSummaryPoint,
  panelChangeTheme,
  panelChangeUsageUnit,
  panelChangeVoiceModel,
  panelChangeWindowSize,
  panelChangeWindowWash,
} from '../i18n/messages.ts';

/** Every line of the action catalog: in what words the captain is told that a panel may change it, or that none may. */
export const PANEL_CHANGES = {
  'account-disconnect': null,
  'account-keep-going': null,
  'account-pause': panelChangeAccountPause,
  'account-prefer': panelChangeAccountPrefer,
  'account-rename': panelChangeAccountRename,
  'account-use-reset': null,
  'account-use-saved-resets': null,
  'ambient-away': panelChangeAmbientAway,
  'ambient-music': panelChangeAmbientMusic,
  'ambient-own-style': panelChangeAmbientOwnStyle,
  'automation-delete': null,
  'automation-edit': panelChangeAutomationEdit,
  'automation-pause-all': panelChangeAutomationPauseAll,
  'automation-state': panelChangeAutomationState,
  'card-size': panelChangeCardSize,
  'cost-limit': null,
  'crew-grouping': null,
  'crew-model-names': panelChangeCrewModelNames,
  'crew-reasoning': panelChangeCrewReasoning,
  'crew-slots': panelChangeCrewSlots,
  'crew-slots-reset': panelChangeCrewSlotsReset,
  'crew-speed': panelChangeCrewSpeed,
  'custom-connection-file': panelChangeCustomConnectionFile,
  'decision-model': panelChangeDecisionModel,
  'decision-use': null,
  dictation: panelChangeDictation,
  direction: null,
  font: panelChangeFont,
  'device-invite': null,
  'device-remove': null,
  'forge-sign-out': null,
  'kept-job-check': panelChangeKeptJobCheck,
  'kept-job-forget': null,
  'kept-job-remove': null,
  'key-reminders': null,
  language: panelChangeLanguage,
  'model-pins': panelChangeModelPins,
  notifications: panelChangeNotifications,
  panel: panelChangePanel,
  'panel-collapse': panelChangePanelCollapse,
  'panel-remove': null,
  'panel-retry': null,
  'panels-switch': null,
  'personal-resources': panelChangePersonalResources,
  'private-site-allow': null,
  'private-site-remove': null,
  'project-batch-answer': panelChangeProjectBatchAnswer,
  'project-move': panelChangeProjectMove,
  'project-name': panelChangeProjectName,
  'project-remove': null,
  'project-runs-on': null,
  'project-settings': panelChangeProjectSettings,
  'project-setup': null,
  'project-tags': null,
  'projects-folder': panelChangeProjectsFolder,
  'refresh-usage': panelChangeRefreshUsage,
  runbook: panelChangeRunbook,
  'runbook-copy': panelChangeRunbookCopy,
  'secret-end-read': null,
  'secrets-open': null,
  sharing: null,
  'show-in-dock': panelChangeShowInDock,
  'show-settings': null,
  'show-task': null,
  'start-at-login': panelChangeStartAtLogin,
  'steerwright-account': panelChangeSteerwrightAccount,
  'steerwright-model': panelChangeSteerwrightModel,
  'summary-point': panelChangeSummaryPoint,
  theme: panelChangeTheme,
  'usage-unit': panelChangeUsageUnit,
  'voice-model': panelChangeVoiceModel,
  'window-size': panelChangeWindowSize,
  'window-wash': panelChangeWindowWash,
} as const satisfies Readonly<Record<ActionName, (() => string) | null>>;

/**
 * Maps each action name to itself or to `never`, then indexes the result with `ActionName` to get
 * the union of what is left. `never` vanishes from a union, so 'theme' stays and 'sharing' drops
 * out.
 */
export type PanelChangeName = {
  /**
   * This needs the exact type of each entry, which `satisfies` keeps. Were the table annotated
   * with the record type instead, each entry would be "function or null", which doesn't extend
   * null, and the refused names would pass as well.
   */
  [Name in ActionName]: (typeof PANEL_CHANGES)[Name] extends null ? never : Name;
}[ActionName];

/** What a line takes, as a panel writes it. */
export type PanelChangeValue<Name extends PanelChangeName> = z.input<(typeof ACTIONS)[Name]['value']>;

/**
 * Filled once, when the module loads, so it has to stay below the table. The guard can stand
 * further down because function declarations are hoisted. Its type predicate is what narrows the
 * filtered array without a cast.
 */
export const PANEL_CHANGE_NAMES: readonly PanelChangeName[] = fieldNames(PANEL_CHANGES).filter(isPanelChange);

/** Whether a panel may be granted the line of that name. */
export function isPanelChange(name: string): name is PanelChangeName {
  // Both halves are needed, since any string may come in. 'theme' is an own key with a function,
  // so it passes; 'sharing' is an own key with null, so it fails. An unknown name would read as
  // undefined, which isn't null, and 'toString' would find the inherited method: without the
  // own-key check both would count as grantable.
  return Object.hasOwn(PANEL_CHANGES, name) && Reflect.get(PANEL_CHANGES, name) !== null;
}

/**
 * Fields that a panel never sends, though it may change the rest of their line: where a project's code lies and goes, and what
 * would delete something of the captain's.
 */
export const NEVER_A_PANELS_TO_SEND: Readonly<Partial<Record<PanelChangeName, readonly string[]>>> = {
  'project-settings': ['origin', 'path', 'contributionDestination'],
  'ambient-own-style': ['remove'],
};
