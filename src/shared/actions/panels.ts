/*
 * Defines the actions on side panels: placing, hiding, picking and folding them, and removing,
 * retrying or switching the captain's own and the added ones. The lines panel and panel-collapse
 * both send a whole layout built from the current one, so each has to carry over what it does not
 * change, and the trailOf of each stays silent on a change that belongs to the other. They refuse
 * a panel that they don't know and list those that there are. The lines that remove, retry or ask
 * again take a panel's title from the list as it was before the request.
 */
import { z } from 'zod';
import { isPanelFolded } from '../panels/appPanels.ts';
import {
  arrangementOf,
  movePanel,
  pickToEdge,
  slotOf,
  withArrangement,
  withDefaultPlaces,
} from '../panels/arrangement.ts';
import { CREATE_PANEL_ID } from '../panels/panelId.ts';
import type { PanelPlaces } from '../panels/panelPlaces.ts';
import type { PersonalSnapshot } from '../panels/snapshot.ts';
import { panelPlacementSchema } from '../records/layout.ts';
import { type ActionLine, actionLine } from './actionLine.ts';
import { panelTrail, titleIn } from './panelTrail.ts';

const places = {
  area: 'panels',
  tier: 'asked',
  change: 'amx:settings:layout:set',
  current: 'amx:settings:panel-places:get',
} as const;
/**
 * The upper bound holds for the layout lines. Those on the plugins channels take an id of any
 * length but zero.
 */
const surface = z.string().min(1).max(100);

/** What stands beside the removal of a project: each takes something away for good. */
export const panelRemoveActions = {
  'panel-remove': actionLine({
    area: 'panels',
    tier: 'own-words',
    line: "Removes one of the captain's own panels, or an added one, with all that it kept.",
    change: 'amx:plugins:remove',
    current: 'amx:plugins:list',
    value: z.strictObject({ surface: z.string().min(1) }),
    toRequest: ({ surface }) => [surface],
    readValue: namesOfOwnPanels,
    // The title comes from the list before, in which the removed panel still stands. An id that
    // has no title there stands for itself. In these facts surface holds the name that done
    // prints, no longer the id.
    trailOf: ([surface], _result, before) => ({ surface: namesOfOwnPanels(before)[surface] ?? surface }),
    done: ({ surface }) => `${surface} removed`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

export const panelActions = {
  panel: actionLine({
    ...places,
    line: 'Moves a side panel to a slot of a rail, above another panel or to the slot\'s end, hides or shows it, or picks it as the one that stays when its rail has no room for all. "reset" puts every panel back where it asks to be.',
    fields: ['hiddenPanels', 'placements', 'arrangement', 'morePick'],
    value: z.strictObject({
      surface: surface.optional(),
      to: panelPlacementSchema.extend({ above: surface.optional() }).strict().optional(),
      hidden: z.boolean().optional(),
      pick: z.literal(true).optional(),
      reset: z.literal(true).optional(),
    }),
    // Checks every name before it moves anything. reset comes first and needs no surface, and
    // whatever is given beside it is passed over.
    toRequest({ surface: id, to, hidden, pick, reset }, { layout, panels }) {
      if (reset) return [withDefaultPlaces(layout)];
      // The offer to make a panel is none, but can be hidden like one.
      const isOffer = id === CREATE_PANEL_ID && !to && !pick;
      // The offer passes only where it is to be hidden or shown, since it is not among the panels
      // that have a slot. A missing surface is refused as well and reads as an empty name.
      if (id === undefined || !(isPanel(panels, id) || isOffer)) throw noPanel(panels, id);
      if (to?.above !== undefined && !isPanel(panels, to.above)) {
        throw new Error(`No panel "${to.above}" to stand above. There are: ${namesOf(panels)}.`);
      }
      const arrangement = arrangementOf(layout, panels);
      const moved = to ? movePanel(arrangement, id, to) : arrangement;
      // The pick works on the arrangement after the move, so one request can move a panel and pick
      // it at its new place. With now sent to the left top above tokyo-clock, that slot holds now,
      // then tokyo-clock.
      const placed = withArrangement(layout, panels, pick ? pickToEdge(moved, id) : moved);
      // Takes the panel's entry out, so a shown panel has no entry instead of a false one. Where
      // hidden is not given, the old state holds: a hidden panel that is only moved stays hidden,
      // and it takes hidden as false to show it.
      const { [id]: wasHidden = false, ...others } = placed.hiddenPanels;
      return [
        {
          ...placed,
          hiddenPanels: (hidden ?? wasHidden) ? { ...others, [id]: true } : others,
          ...(pick && { morePick: id }),
        },
      ];
    },
    // A panel in waiting is marked on its own, apart from hidden, so the two reasons for not
    // seeing a panel can be told apart.
    readValue({ layout, panels, waiting }) {
      const arrangement = arrangementOf(layout, panels);
      return {
        panels: panels.map(({ id, title }) => ({
          ...{ surface: id, title, ...slotOf(arrangement, id) },
          hidden: layout.hiddenPanels[id] === true,
          ...(waiting.includes(id) && { nothingToShow: true }),
        })),
        morePick: layout.morePick ?? null,
      };
    },
    // panelTrail takes the record before first, the reverse of the order here.
    trailOf: (_args, result, before) => panelTrail(before, result),
    targetOf: ({ surface: id }) => id,
    done: ({ words }) => words,
  }),

  'panel-collapse': actionLine({
    ...places,
    line: 'Folds a side panel to its header, or opens it.',
    fields: ['collapsedPanels'],
    value: z.strictObject({ surface, collapsed: z.boolean() }),
    toRequest({ surface: id, collapsed }, { layout, panels }) {
      if (!isPanel(panels, id)) throw noPanel(panels, id);
      // Opening writes false and keeps the entry, unlike hiddenPanels above, where a shown panel
      // loses its own.
      return [{ ...layout, collapsedPanels: { ...layout.collapsedPanels, [id]: collapsed } }];
    },
    readValue: ({ layout }) => ({ collapsed: layout.collapsedPanels }),
    trailOf([_asked], now, { layout: was, panels }) {
      // Goes through the keys of both layouts, as an entry may stand in only one of them.
      // isPanelFolded decides, not the bare entries, so an entry that comes or goes without
      // folding or opening anything is no change. From now as true to no entry, the panel now
      // counts as opened.
      const id = Object.keys({ ...was.collapsedPanels, ...now.collapsedPanels }).find(
        (each) => isPanelFolded(was, each) !== isPanelFolded(now, each),
      );
      return id === undefined
        ? undefined
        : { id, title: titleIn(panels, id), collapsed: isPanelFolded(now, id) };
    },
    targetOf: ({ id }) => id,
    done: ({ title, collapsed }) => `${title} ${collapsed ? 'folded' : 'opened'}`,
  }),

  'panels-switch': actionLine({
    area: 'panels',
    tier: 'asked',
    line: "Turns the captain's own panels and the added ones on or off. The app's own panels stay.",
    change: 'amx:settings:panels:set',
    current: 'amx:settings:panels:get',
    value: z.strictObject({ enabled: z.boolean() }),
    toRequest: ({ enabled }) => [enabled],
    readValue: ({ enabled }) => ({ enabled }),
    done: ({ enabled }) => `your panels ${enabled ? 'on' : 'off'}`,
  }),

  'panel-retry': actionLine({
    area: 'panels',
    tier: 'own-words',
    line: 'Starts the background work of a panel again that was stopped.',
    change: 'amx:plugins:retry',
    current: 'amx:plugins:list',
    value: z.strictObject({ surface: z.string().min(1) }),
    toRequest: ({ surface }) => [surface],
    readValue: ({ extensions }) => ({
      stopped: extensions.flatMap(({ id, stopped }) => (stopped ? [id] : [])),
    }),
    // A retry that did not take place leaves no line, and the list before is then not read.
    trailOf: ([surface], { retried }, before) =>
      retried ? { surface: namesOfOwnPanels(before)[surface] ?? surface } : undefined,
    done: ({ surface }) => `${surface} started again`,
  }),

  'panel-ask-again': actionLine({
    area: 'panels',
    tier: 'asked',
    line: 'Lets a panel ask the captain once more for a call of an integration that waits or that they declined.',
    change: 'amx:plugins:ask-again',
    current: 'amx:plugins:list',
    value: z.strictObject({
      surface: z.string().min(1),
      integration: z.string().min(1).describe("Its id, as the panel's asks name it."),
      action: z.string().min(1),
    }),
    toRequest: ({ surface, integration, action }) => [surface, integration, action],
    // An extension may come without integrationAsks. The default keeps the map from failing on it.
    readValue: ({ extensions }) => ({
      asks: extensions.flatMap(({ id, integrationAsks = [] }) =>
        integrationAsks.map((ask) => ({ surface: id, ...ask })),
      ),
    }),
    // The arguments go by position, and the gap passes over the integration, which the sentence
    // does not name.
    trailOf: ([surface, , action], { asked }, before) =>
      asked ? { surface: namesOfOwnPanels(before)[surface] ?? surface, action } : undefined,
    done: ({ surface, action }) => `asked again for ${surface}'s ${action}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

type NamedPanels = PanelPlaces['panels'];

function isPanel(panels: NamedPanels, id: string): boolean {
  return panels.some((panel) => panel.id === id);
}

/**
 * Gives the error back for the caller to throw. The throw then stands in the caller, where it also
 * narrows an optional id to a string for the code after it.
 */
function noPanel(panels: NamedPanels, id = ''): Error {
  return new Error(`No panel "${id}". Name one as the surface: ${namesOf(panels)}.`);
}

/**
 * Reads as tokyo-clock (Tokyo), with the id first, as that is what surface takes.
 */
function namesOf(panels: NamedPanels): string {
  return panels.map(({ id, title }) => `${id} (${title})`).join(', ');
}

/**
 * Drafts come last and a later entry wins, so a draft with the same id as an extension gives the
 * title.
 */
function namesOfOwnPanels({ extensions, drafts }: PersonalSnapshot): Readonly<Record<string, string>> {
  return Object.fromEntries([...extensions, ...drafts].map(({ id, title }) => [id, title]));
}
