/*
 * Keeps the host's panels in step with the newest snapshot. `apply` compares each view with the
 * one docked under its id: an equal one stays, a changed one is registered anew, and one that is
 * gone is ended. `sidePanelOf` turns a view into the panel that gets parsed and registered. If
 * either step throws, the reason goes to `leftOut` and `warn`, and the other panels carry on.
 */
import { errorWords } from '../../../../shared/common/errorWords.ts';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import { panelFault } from '../../../../shared/i18n/messages.ts';
import type { PersonalExtensionView, PersonalSnapshot } from '../../../../shared/panels/snapshot.ts';
import { ALWAYS, createPanelSource } from '../host/panelSource.ts';
import type { PluginHost } from '../host/pluginHost.ts';
import { parsePluginManifest, type SidePanel } from '../host/pluginManifest.ts';

/**
 * Holds null for good, since its setter isn't kept.
 */
const NEVER = createPanelSource().source;

interface Docked {
  readonly view: PersonalExtensionView;
  /**
   * Takes the registration out of the host.
   */
  readonly end: () => void;
}

/** The panels that aren't the app's own, as plugins of the window: one for each, so that a broken one breaks alone. */
export class PersonalPlugins {
  readonly #host: Pick<PluginHost, 'registerPlugin'>;
  readonly #warn: (message: string) => void;
  /** Why panels of the newest snapshot aren't there, by their ids. */
  leftOut: ReadonlyMap<string, string> = new Map();
  #docked: ReadonlyMap<string, Docked> = new Map();

  constructor(host: Pick<PluginHost, 'registerPlugin'>, warn: (message: string) => void) {
    this.#host = host;
    this.#warn = warn;
  }

  /** Takes the place of the snapshot before. */
  apply({ extensions }: Pick<PersonalSnapshot, 'extensions'>): void {
    const before = this.#docked;
    // Emptied before docking, because `#dock` adds to it.
    this.leftOut = new Map();
    const ids = new Set(extensions.map(({ id }) => id));
    // An id may have gone over to another panel.
    for (const [id, { end }] of before) if (!ids.has(id)) end();
    this.#docked = new Map(
      extensions.flatMap((view) => {
        const known = before.get(view.id);
        // An equal view keeps its registration, so the host tells nobody. A changed one registers
        // under the same plugin id and takes the old one's place; the old `end` then does nothing.
        const docked = known && sameValue(known.view, view) ? known : this.#dock(view);
        // A refused registration leaves the older one standing in the host, so it has to be ended
        // here or the outdated panel would stay.
        if (!docked) known?.end();
        // A panel left out gets no entry, so the next snapshot tries it again even if its view is
        // unchanged.
        return docked ? [[view.id, docked] as const] : [];
      }),
    );
  }

  clear(): void {
    // With no ids left, each docked panel is ended and `leftOut` is emptied.
    this.apply({ extensions: [] });
  }

  #dock(view: PersonalExtensionView): Docked | undefined {
    const panel = sidePanelOf(view);
    try {
      const end = this.#host.registerPlugin(
        parsePluginManifest({
          id: `personal:${view.id}`,
          name: view.by ?? view.title,
          version: panel.frame.version,
          contributes: { sidePanels: [panel] },
          capabilities: { reads: [] },
        }),
      );
      return { view, end };
    } catch (error) {
      const why = errorWords(error);
      // A new map each time, so one that was read earlier doesn't change under its reader.
      this.leftOut = new Map([...this.leftOut, [view.id, why]]);
      this.#warn(`the panel ${view.id} is left out: ${why}`);
      return undefined;
    }
  }
}

/** A panel as the rails and the frames draw it. */
export function sidePanelOf(view: PersonalExtensionView): SidePanel {
  // Each goes into `status` only when set; a panel with none of them gets an empty object.
  const { stopped, failing, paused, integrationAsks } = view;
  return {
    ...{ id: view.id, title: view.title, placement: view.placement, order: view.order, size: view.size },
    source: view.present ? ALWAYS : NEVER,
    decides: view.ownPresence,
    attribution: view.by,
    running: view.running ? ALWAYS : NEVER,
    frame: {
      source: view.source,
      version: view.frame?.version ?? '',
      ...{ reads: view.reads, sql: view.sql },
    },
    fault: view.frame ? null : (view.error?.message ?? panelFault()),
    ...{ moves: view.moves, hasServer: view.server !== null, changes: view.changes },
    ...{ cardViews: view.cardViews, header: view.header, commands: view.commands },
    status: {
      ...(stopped && { stopped }),
      ...(failing && { failing }),
      ...(paused && { paused }),
      ...(integrationAsks && { integrationAsks }),
    },
  };
}
