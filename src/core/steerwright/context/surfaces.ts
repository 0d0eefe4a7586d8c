import { APP_PANELS } from '../../../shared/panels/appPanels.ts';
import { arrangementOf, type PlacedPanel, slotOf } from '../../../shared/panels/arrangement.ts';
import { APP_PANEL_IDS, CREATE_PANEL_ID } from '../../../shared/panels/panelId.ts';
import type { PersonalExtensionView, PersonalSnapshot } from '../../../shared/panels/snapshot.ts';
import type { Layout } from '../../../shared/records/layout.ts';

/** Something on the rails that the captain can have removed. */
export interface Surface {
  readonly id: string;
  readonly name: string;
  /** Such as "right rail, top, 2 of 2". */
  readonly placement: string;
  readonly isHidden: boolean;
  /** A panel that isn't the app's own. */
  readonly view?: PersonalExtensionView;
}

/** What this build has beside the panels that every one has. */
export interface SurfaceGates {
  readonly knowledge: boolean;
}

/** What this one has. */
const GATES: SurfaceGates = { knowledge: true };

export interface SurfaceSources {
  readonly preferences: { get(): { readonly layout: Layout } };
  readonly personalExtensions: { readonly snapshot: PersonalSnapshot };
  readonly panelMounts: { of(panelId: string): unknown };
}

export function surfacesNow({
  preferences,
  personalExtensions,
}: Pick<SurfaceSources, 'personalExtensions' | 'preferences'>): readonly Surface[] {
  return listSurfaces(preferences.get().layout, personalExtensions.snapshot, GATES);
}

export function surfaceFacts(sources: SurfaceSources): string {
  return renderSurfacesSection(surfacesNow(sources), (id) => sources.panelMounts.of(id) !== undefined);
}

const OFFER: PlacedPanel = { id: CREATE_PANEL_ID, placement: { x: 'left', y: 'top' }, order: -1 };
const OFFER_NAME = 'Make a panel of your own';
/** The app's panels that the steerwright may take away. The others come and go with what they show. */
const LISTED: ReadonlySet<string> = new Set(['activity', 'now', 'knowledge']);

export function listSurfaces(
  layout: Layout,
  { extensions, drafts }: Pick<PersonalSnapshot, 'drafts' | 'extensions'>,
  gates: SurfaceGates,
): readonly Surface[] {
  const apps = APP_PANELS.filter(({ id }) => LISTED.has(id) && (id !== 'knowledge' || gates.knowledge));
  const built = new Set(drafts.map(({ id }) => id));
  const own = [...extensions.filter(({ id }) => !built.has(id)), ...drafts];
  const known = [OFFER, ...apps, ...own];
  const arrangement = arrangementOf(layout, known);
  const isListed = (id: string) => known.some((panel) => panel.id === id);
  const surface = (id: string, name: string, view?: PersonalExtensionView): Surface => {
    const { x, y } = slotOf(arrangement, id) ?? OFFER.placement;
    const slot = arrangement[x][y].filter(isListed);
    return {
      ...{ id, name, placement: `${x} rail, ${y}, ${slot.indexOf(id) + 1} of ${slot.length}` },
      isHidden: layout.hiddenPanels[id] === true,
      ...(view && { view }),
    };
  };
  return [
    surface(OFFER.id, OFFER_NAME),
    ...apps.map(({ id, title }) => surface(id, title())),
    ...own.map((view) => surface(view.id, view.title, view)),
  ];
}

/** The captain's surfaces as the steerwright is told them, a line each. */
export function renderSurfacesSection(
  surfaces: readonly Surface[],
  /** Whether a window has said how the panel stands. */
  isReported: (id: string) => boolean,
): string {
  return surfaces.map((surface) => surfaceLine(surface, isReported(surface.id))).join('\n');
}

function surfaceLine({ id, name, placement, isHidden, view }: Surface, isReported: boolean): string {
  const { paused, running, error, source } = view ?? {};
  return [
    `- ${id} "${name}"${source === 'yours' ? ' (yours)' : ''}: ${placement}`,
    isReported || isHidden || id === OFFER.id ? '' : 'no word from the window',
    paused &&
      `background work paused: its server.ts is written for panel API ${paused.api} and this app serves ${paused.serves.join(' and ')}`,
    paused?.asked && 'the captain pressed Update panel',
    isHidden && 'hidden',
    running && 'a crewmate builds it now',
    error && !paused && `it has an error: ${error.message}`,
  ]
    .filter(Boolean)
    .join('; ');
}

export function isAppSurface(id: string): boolean {
  return id === CREATE_PANEL_ID || APP_PANEL_IDS.some((panel) => panel === id);
}
