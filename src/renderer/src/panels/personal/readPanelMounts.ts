/*
 * Builds one list of how panels stand in this window, out of facts that the caller hands in.
 * Registered panels come first, then drafts, then extensions this window left out, then what the
 * snapshot refused. The first group goes through a chain of checks, where the first that applies
 * decides; the others are mostly refusals, or a draft's own body. Apart from asking each panel's
 * source for its content, it reads its state from the facts, so the caller decides when to read
 * again.
 */
import { isPanelFolded } from '../../../../shared/panels/appPanels.ts';
import { arrangementOf } from '../../../../shared/panels/arrangement.ts';
import type { PanelMount } from '../../../../shared/panels/panelMounts.ts';
import type { PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import type { Layout } from '../../../../shared/records/layout.ts';
import type { PanelBody } from '../frame/panelBodies.ts';
import { ONLY_SUMMARY } from '../host/panelSource.ts';
import type { SidePanel } from '../host/pluginManifest.ts';
import type { SaidOfRail } from '../rails/panelRail.ts';
import { sidePanelOf } from './personalPlugins.ts';
import type { HeardPanels } from './personalSnapshot.ts';

export interface MountFacts {
  /** Those that the window registered, whether they can be seen or not. */
  readonly panels: readonly SidePanel[];
  /**
   * Null until a snapshot was heard, and again once the plugins are stopped; the list then holds
   * just the registered panels.
   */
  readonly heard: HeardPanels | null;
  readonly layout: Layout;
  readonly bodyOf: (id: string, isDraft: boolean) => PanelBody | undefined;
  readonly saidOf: (id: string) => SaidOfRail | undefined;
  /** Whether the window is high enough to show it. */
  readonly hasRoom: (id: string) => boolean;
}

type Standing = Pick<PanelMount, 'state' | 'why' | 'size'>;

/**
 * Stands in where no body has reported for a panel yet.
 */
const NOT_ANSWERED: Standing = { state: 'loading' };
const KINDS: Readonly<Record<string, PanelMount['kind']>> = { app: 'builtin', yours: 'personal' };

/** How each panel stands in this window, for those who build panels. */
export function readPanelMounts(facts: MountFacts): readonly PanelMount[] {
  const { panels, heard, layout, bodyOf } = facts;
  const { left } = arrangementOf(layout, panels);
  const onLeft = new Set([...left.top, ...left.bottom]);
  const { drafts = [], extensions = [], refused = [] } = heard?.snapshot ?? ({} as Partial<PersonalSnapshot>);
  return [
    ...panels.map((panel) => ({
      ...named(panel),
      rail: onLeft.has(panel.id) ? ('left' as const) : ('right' as const),
      ...standingOf(panel, facts),
    })),
    ...drafts.map((view) => {
      const panel = sidePanelOf(view);
      // A draft's fault wins over whatever its body says, so the body is asked only for a draft
      // without one.
      const standing = panel.fault === null ? (bodyOf(view.id, true) ?? NOT_ANSWERED) : refusal(panel.fault);
      return { ...named(panel), rail: view.placement.x, draft: true, ...standing };
    }),
    ...extensions.flatMap((view) => {
      // An extension without a reason here was not left out, so it adds no row of its own.
      const why = heard?.leftOut.get(view.id);
      return why === undefined ? [] : [{ ...named(sidePanelOf(view)), rail: null, ...refusal(why) }];
    }),
    ...refused.map(({ id, reason }) => ({
      ...{ id, kind: 'personal' as const, version: null, rail: null },
      ...refusal(reason),
    })),
  ];
}

function named({ id, frame, fault }: SidePanel): Pick<PanelMount, 'id' | 'kind' | 'version'> {
  // A source that KINDS doesn't list counts as installed. A faulty panel gets no version.
  return { id, kind: KINDS[frame.source] ?? 'installed', version: fault === null ? frame.version : null };
}

/**
 * The order of checks is the rule: a faulty panel that is also hidden reads as refused, and a
 * hidden one without content as hidden.
 */
function standingOf(panel: SidePanel, { layout, bodyOf, saidOf, hasRoom }: MountFacts): Standing {
  const { id, fault, source, decides } = panel;
  const content = source.get();
  if (fault !== null) return refusal(fault);
  if (layout.hiddenPanels[id]) return { state: 'hidden' };
  if (content === null) return { state: 'nothing-to-show' };
  const body = bodyOf(id, false) ?? NOT_ANSWERED;
  if (decides && !saidOf(id)?.shown) {
    // What never began can't have decided anything.
    if (body.state !== 'drawn') return body;
    // The body is drawn and yet the panel isn't shown, so it chose this itself; its reason goes
    // along only if it gave one.
    const why = saidOf(id)?.why;
    return { state: 'nothing-to-show', ...(why !== undefined && { why }) };
  }
  if (isPanelFolded(layout, id) || content === ONLY_SUMMARY) return { state: 'folded' };
  return hasRoom(id) ? body : { state: 'no-room' };
}

function refusal(why: string): Standing {
  return { state: 'refused', why };
}
