import { z } from 'zod';

/** The app's own panels, in the order in which a slot holds them. */
export const APP_PANEL_IDS = ['activity', 'now', 'batches-panel', 'knowledge', 'automation'] as const;
export type AppPanelId = (typeof APP_PANEL_IDS)[number];
export const KNOWLEDGE_PANEL = 'knowledge' satisfies AppPanelId;

/** The place where somebody without a panel of their own is offered to have one made. It is no panel. */
export const CREATE_PANEL_ID = 'create-panel';

/** What else lies in the workspace beside the folders of panels: the captain's runbooks, and what they learn. */
const OTHER_FOLDERS = ['runbooks', 'lessons'];
/** What every record has, so that none can be kept for a panel of this name. */
const IN_EVERY_RECORD = 'constructor';

/** Names that Windows keeps for devices: no folder can have them. */
const DEVICE_NAMES = 'con|prn|aux|nul|com[0-9]|lpt[0-9]';

/**
 * The id of every panel but the app's own. It names the panel's folder, and is its key in the layout, in the store of
 * panels and in the record of their stops, so no two panels have the same one, wherever they come from.
 */
export const PERSONAL_ID_PATTERN = new RegExp(
  `^(?!(?:${[...APP_PANEL_IDS, CREATE_PANEL_ID, ...OTHER_FOLDERS, IN_EVERY_RECORD, DEVICE_NAMES].join('|')})$)[a-z0-9][a-z0-9-]{0,63}$`,
);
export const personalIdSchema = z.string().regex(PERSONAL_ID_PATTERN);

/** What a panel calls its card views, header buttons, commands and server actions. */
export const PANEL_NAME_PATTERN = /^[a-z][a-zA-Z0-9-]{0,39}$/;
export const panelNameSchema = z.string().regex(PANEL_NAME_PATTERN);
