import { panelCreateTitle } from '../i18n/messages.ts';
import { APP_PANELS } from '../panels/appPanels.ts';
import { arrangementOf, movedPanels, type PanelArrangement, slotOf } from '../panels/arrangement.ts';
import { CREATE_PANEL_ID } from '../panels/panelId.ts';
import type { PanelPlaces } from '../panels/panelPlaces.ts';
import type { Layout } from '../records/layout.ts';

/** What a change of the layout did, and to which panel; none stands for several. */
export interface PanelChange {
  readonly surface: string;
  readonly words: string;
}

const SEVERAL = 'Panels';
const PANEL_LINE_WORDS = {
  rearranged: 'rearranged',
  reset: 'put back where each asks to be',
  picked: 'is the More pick',
} as const;

/** Words a change of where panels stand and which are hidden; nothing where it changed something else. */
export function panelTrail(
  { layout: was, panels, waiting }: PanelPlaces,
  now: Layout,
): PanelChange | undefined {
  const change = (id: string, words: string) => ({ surface: id, words: `${titleIn(panels, id)} ${words}` });
  if (now.morePick !== undefined && now.morePick !== was.morePick) {
    return change(now.morePick, PANEL_LINE_WORDS.picked);
  }
  const after = arrangementOf(now, panels);
  const moved = movedPanels(arrangementOf(was, panels), after);
  if (was.arrangement && !now.arrangement && (moved.length > 0 || was.morePick !== undefined)) {
    return { surface: '', words: `${SEVERAL} ${PANEL_LINE_WORDS.reset}` };
  }
  const turned = Object.keys({ ...was.hiddenPanels, ...now.hiddenPanels }).filter(
    (id) => was.hiddenPanels[id] !== now.hiddenPanels[id],
  );
  const [id, ...others] = new Set([...moved, ...turned]);
  if (id === undefined) return undefined;
  if (others.length > 0) return { surface: '', words: `${SEVERAL} ${PANEL_LINE_WORDS.rearranged}` };
  const shown = (each: string) =>
    !now.hiddenPanels[each] && !waiting.includes(each) && panels.some((panel) => panel.id === each);
  return change(
    id,
    [
      ...(moved.includes(id)
        ? [`moved to ${placeIn(after, id, shown, (each) => titleIn(panels, each))}`]
        : []),
      ...(turned.includes(id) ? [now.hiddenPanels[id] ? 'hidden' : 'shown'] : []),
    ].join('; '),
  );
}

/** What a panel is called, or its id where nothing has that. The app's own are named in the language of the line. */
export function titleIn(panels: PanelPlaces['panels'], id: string): string {
  if (id === CREATE_PANEL_ID) return panelCreateTitle();
  const own = APP_PANELS.find((panel) => panel.id === id);
  return own?.title() ?? panels.find((panel) => panel.id === id)?.title ?? id;
}

/** The slot of a panel, and the shown one that it stands above, or below. */
function placeIn(
  arrangement: PanelArrangement,
  id: string,
  isShown: (id: string) => boolean,
  titleOf: (id: string) => string,
): string {
  const slot = slotOf(arrangement, id);
  if (!slot) return 'no rail';
  const ids = arrangement[slot.x][slot.y].filter((each) => each === id || isShown(each));
  const [above, below] = [ids[ids.indexOf(id) + 1], ids[ids.indexOf(id) - 1]];
  const beside = above ? `, above ${titleOf(above)}` : below ? `, below ${titleOf(below)}` : '';
  return `the ${slot.x} rail, ${slot.y}${beside}`;
}
