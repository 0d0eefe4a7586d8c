import { sameValue } from '../../../../shared/common/sameValue.ts';
import { READ_NAMES } from '../../../../shared/reads/readCatalog.ts';
import type { CardKind, PluginManifest, SettingsSection, SidePanel } from './pluginManifest.ts';

export const BUILTIN_PLUGIN_ID = 'ambrovex';
/** How the window dresses its own cards. */
export const CARD_PRESENTATIONS = ['decision', 'note', 'report'] as const;
/** Only the window makes one: no stored card has a kind. */
export const TASK_RECORD_KIND = 'task-record';

export interface PluginSection extends SettingsSection {
  readonly pluginId: string;
  /** The named reads that its frame may hold: those of its plugin. */
  readonly reads: readonly string[];
}

/** What plugins bring to the window: panels for its rails, dresses for cards, and sections for Settings. */
export class PluginHost {
  readonly #reads: ReadonlySet<string>;
  readonly #plugins = new Map<string, PluginManifest>();
  readonly #listeners = new Set<() => void>();
  #sidePanels: readonly SidePanel[] = [];
  #settingsSections: readonly PluginSection[] = [];

  constructor({ reads }: { readonly reads: readonly string[] }) {
    this.#reads = new Set(reads);
  }

  readonly cardKinds = {
    get: (kind: string): CardKind | undefined => this.cardKinds.list().find((known) => known.kind === kind),
    list: (): readonly CardKind[] =>
      [...this.#plugins.values()].flatMap(({ contributes }) => contributes.cardKinds),
  };

  /** The same list for as long as no plugin comes or goes. */
  readonly sidePanels = { list: (): readonly SidePanel[] => this.#sidePanels };

  readonly settingsSections = { list: (): readonly PluginSection[] => this.#settingsSections };

  /** A plugin that is registered again takes its own place. Answers what takes it away. */
  registerPlugin(plugin: PluginManifest): () => void {
    const unknown = plugin.capabilities.reads.filter((read) => !this.#reads.has(read));
    if (unknown.length > 0) throw new Error(`${plugin.id} reads what nobody serves: ${unknown.join(', ')}`);
    const taken = plugin.contributes.sidePanels.find(({ id }) =>
      this.#sidePanels.some((panel) => panel.id === id && this.#ownerOf(id) !== plugin.id),
    );
    if (taken) throw new Error(`there is a panel "${taken.id}" already`);
    this.#plugins.set(plugin.id, plugin);
    this.#changed();
    return () => {
      if (this.#plugins.get(plugin.id) !== plugin) return;
      this.#plugins.delete(plugin.id);
      this.#changed();
    };
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    const own = () => listener();
    this.#listeners.add(own);
    return () => this.#listeners.delete(own);
  };

  #ownerOf(panel: string): string | undefined {
    return [...this.#plugins.values()].find(({ contributes }) =>
      contributes.sidePanels.some(({ id }) => id === panel),
    )?.id;
  }

  #changed(): void {
    this.#sidePanels = [...this.#plugins.values()].flatMap(({ contributes }) => contributes.sidePanels);
    const sections = [...this.#plugins.values()].flatMap(sectionsOf);
    // Whoever is asked whether a section is offered is asked again with each new list.
    if (!sameValue(sections, this.#settingsSections)) this.#settingsSections = sections;
    for (const listener of [...this.#listeners]) listener();
  }
}

function sectionsOf({ id: pluginId, contributes, capabilities }: PluginManifest): readonly PluginSection[] {
  const { reads } = capabilities;
  return contributes.settingsSections.map((section) => ({ ...section, pluginId, reads }));
}

export function registerBuiltinPlugin(host: PluginHost): void {
  const dresses = [...CARD_PRESENTATIONS, TASK_RECORD_KIND].map((kind) => ({
    kind,
    chrome: kind === TASK_RECORD_KIND ? 'record' : kind,
    body: { streaming: 'html' as const },
  }));
  host.registerPlugin({
    id: BUILTIN_PLUGIN_ID,
    name: 'Ambrovex',
    version: '1.0.0',
    contributes: { cardKinds: dresses, settingsSections: [], sidePanels: [] },
    capabilities: { reads: [] },
  });
}

/** The window's one host. */
export const pluginHost = new PluginHost({ reads: READ_NAMES });
