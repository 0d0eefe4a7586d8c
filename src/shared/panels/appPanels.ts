import {
  panelTitleActivity,
  panelTitleAutomation,
  panelTitleBatches,
  panelTitleKnowledge,
  panelTitleTasks,
} from '../i18n/messages.ts';
import type { Layout } from '../records/layout.ts';
import type { PlacedPanel } from './arrangement.ts';
import type { PanelSize } from './manifest.ts';
import type { PanelChangeName } from './panelChanges.ts';
import { APP_PANEL_IDS, type AppPanelId, PERSONAL_ID_PATTERN } from './panelId.ts';
import type { PanelPlaces } from './panelPlaces.ts';
import type { PersonalSnapshot } from './snapshot.ts';

/** One of the app's own panels. */
export interface AppPanel extends PlacedPanel {
  readonly id: AppPanelId;
  readonly title: () => string;
  readonly size: PanelSize;
  /** The lines of the action catalog that it can ask to change. */
  readonly changes?: readonly PanelChangeName[];
  /** It stands folded until the captain opens it. */
  readonly startsFolded?: true;
}

const LEFT = { x: 'left', y: 'bottom' } as const;
const RIGHT = { x: 'right', y: 'bottom' } as const;

const PANELS = {
  activity: { title: panelTitleActivity, placement: LEFT, size: 'fill' },
  now: { title: panelTitleTasks, placement: RIGHT, size: 'content' },
  'batches-panel': { title: panelTitleBatches, placement: RIGHT, size: 'content' },
  knowledge: { title: panelTitleKnowledge, placement: RIGHT, size: 'content', startsFolded: true },
  automation: {
    ...{ title: panelTitleAutomation, placement: RIGHT, size: 'content' },
    changes: ['automation-state'],
  },
} as const satisfies Readonly<Record<AppPanelId, Omit<AppPanel, 'id' | 'order'>>>;

export const APP_PANELS: readonly AppPanel[] = APP_PANEL_IDS.map((id, order) => ({
  id,
  order,
  ...PANELS[id],
}));

/** Whether the captain sees only a panel's header. */
export function isPanelFolded({ collapsedPanels }: Pick<Layout, 'collapsedPanels'>, id: string): boolean {
  return collapsedPanels[id] ?? APP_PANELS.find((panel) => panel.id === id)?.startsFolded ?? false;
}

/** Every panel that an arrangement can name: the app's own, then the others in their order. */
export function knownPanels({ extensions }: Pick<PersonalSnapshot, 'extensions'>): readonly PlacedPanel[] {
  const others = extensions
    .filter(({ id }) => PERSONAL_ID_PATTERN.test(id))
    .map(({ id, placement, order }) => ({ id, placement, order }));
  return [...APP_PANELS, ...others.toSorted((one, other) => one.order - other.order)];
}

/** The panels that somebody can see, with what they are called. */
export function namedPanels({ extensions }: Pick<PersonalSnapshot, 'extensions'>): PanelPlaces['panels'] {
  return knownPanels({ extensions }).flatMap(({ id, placement, order }) => {
    const title =
      APP_PANELS.find((panel) => panel.id === id)?.title() ??
      extensions.find((each) => each.id === id)?.title;
    return title === undefined ? [] : { id, title, placement, order };
  });
}
