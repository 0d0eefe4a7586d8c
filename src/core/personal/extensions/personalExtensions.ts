import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { PanelFiles, PanelFilesRequest, PanelInvokeAnswer } from '../../../shared/channels/panels.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { sameValue } from '../../../shared/common/sameValue.ts';
import { panelRemoveBuilding, panelRemoveNone, panelRemoveOfRunbook } from '../../../shared/i18n/messages.ts';
import type { ReadManifest } from '../../../shared/panels/manifest.ts';
import { PERSONAL_ID_PATTERN } from '../../../shared/panels/panelId.ts';
import type { StoreSlice, StoreValue } from '../../../shared/panels/panelStore.ts';
import {
  type PanelStatus,
  PERSONAL_REFUSED_MAX,
  type PersonalExtensionView,
  type PersonalSnapshot,
} from '../../../shared/panels/snapshot.ts';
import { Listeners } from '../../common/listeners.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import { settledWithin } from '../../common/settledWithin.ts';
import type { BuiltPanels, LiveTasks, PanelHolder } from '../building/liveBuilds.ts';
import type { PersonalStore } from '../personalStore.ts';
import { sliceOfStore, storeOf } from '../storeSlices.ts';
import type { PersonalWorkspace } from '../workspace/personalWorkspace.ts';
import { type BuiltPanel, buildPanel, type PanelBuilds, type PanelPlace } from './builtPanel.ts';
import { pageFiles } from './pageFiles.ts';
import { PanelServers, type PanelServersOptions } from './panelServers.ts';
import { panelView } from './panelView.ts';
import { PlacedPanels } from './placedPanels.ts';
import { watchWorkspace } from './workspaceWatch.ts';

/** A panel that the captain added. */
export interface InstalledPanel {
  readonly id: string;
  readonly dir: string;
  /** Its maker's name. */
  readonly by: string | null;
  /** The most bytes that its store may hold. */
  readonly maxBytes?: number;
}

/** What others made and the captain added. */
export interface InstalledPanels {
  installed(): readonly InstalledPanel[];
  /** Removes one; answers whether there was one. */
  remove(id: string): Promise<boolean>;
}

export interface PersonalExtensionsOptions extends PanelBuilds, Omit<PanelServersOptions, 'changed'> {
  readonly workspace: PersonalWorkspace;
  readonly store: Pick<PersonalStore, 'delete' | 'empty' | 'get' | 'panels' | 'set'>;
  /** Whether the captain's panels may run at all. */
  readonly enabled: () => boolean;
  /** Whether a task is still open, so that its crewmate may be building. */
  readonly isOpen: (taskId: string) => boolean;
  /** Builds anew whatever changes in the workspace. */
  readonly watch?: boolean;
}

export interface PanelRemoval {
  readonly removed: true;
  /** A commit of the workspace takes it away, so that it can be brought back. */
  readonly committed: boolean;
}

/** A panel that a runbook brings while it is on. */
export interface RunbookPanel {
  readonly id: string;
  readonly runbook: string;
  readonly dir: string;
  /** Its maker's name; null for the captain's own. */
  readonly by: string | null;
}

/** A panel whose manifest names integrations. */
export interface ReachingPanel {
  readonly id: string;
  readonly draft: boolean;
  /** `source:` and the panel's store: what is still being built reaches what its own manifest names. */
  readonly key: string;
  readonly store: string;
  readonly reach: ReadManifest['integrations'];
}

const TAKEN = 'another panel has that id';
const NONE_INSTALLED: InstalledPanels = { installed: () => [], remove: async () => false };
const NOBODY_BUILDS: LiveTasks = { look: async () => {}, taskOf: () => undefined };
/** A server module that takes longer to start is told of when it has. */
const SERVER_START_WAIT_MS = 5_000;

/**
 * Every panel that isn't the app's own: found by its entry file, built, run and told to the windows. What is wrong with
 * one stays with that one.
 */
export class PersonalExtensions implements BuiltPanels {
  readonly #options: PersonalExtensionsOptions;
  readonly #placed: PlacedPanels;
  readonly #servers: PanelServers;
  readonly #changes = new Listeners<[PersonalSnapshot]>();
  readonly #order = new QueueOfOne();
  /** What stands on the rails. */
  #panels: readonly BuiltPanel[] = [];
  /** What crewmates build and haven't placed. */
  #drafts: readonly BuiltPanel[] = [];
  /** The folder of every page that a window was told of. */
  readonly #frames = new Map<string, string>();
  /** Panels whose server module the captain asked to have brought up to date, until a crewmate has tried. */
  readonly #updatesAsked = new Set<string>();
  #snapshot: PersonalSnapshot = { extensions: [], drafts: [], refused: [] };
  #installed = NONE_INSTALLED;
  #ofRunbooks: () => readonly RunbookPanel[] = () => [];
  /** Those of runbooks that aren't built at all. */
  #refused: PersonalSnapshot['refused'] = [];
  readonly #logged = new Set<string>();
  #outside: (key: string) => Pick<PanelStatus, 'failing' | 'integrationAsks'> = () => ({});
  #live = NOBODY_BUILDS;
  #next: Promise<void> | undefined;
  #endWatch: (() => void) | undefined;
  #isOver = false;

  constructor(options: PersonalExtensionsOptions) {
    this.#options = options;
    this.#placed = new PlacedPanels(options);
    this.#servers = new PanelServers({ ...options, changed: () => this.#tell() });
  }

  /** Hands over which panels the captain added. Whoever changes that asks for a `refresh`. */
  followInstalled(installed: InstalledPanels): void {
    this.#installed = installed;
  }

  /** Hands over which panels runbooks bring. Whoever changes that asks for a `refresh`. */
  followRunbooks(panels: () => readonly RunbookPanel[]): void {
    this.#ofRunbooks = panels;
  }

  /** Hands over which panels crewmates build. */
  followLiveTasks(live: LiveTasks): void {
    this.#live = live;
  }

  /** Hands over what panels' calls of integrations come to. */
  followOutside(statusOf: (key: string) => Pick<PanelStatus, 'failing' | 'integrationAsks'>): void {
    this.#outside = statusOf;
  }

  outsideChanged(): void {
    this.#tell();
  }

  /** The panels that may use integrations, as they stand now. */
  reaching(): readonly ReachingPanel[] {
    if (this.areOff) return [];
    const of = (panels: readonly BuiltPanel[], draft: boolean) =>
      panels.flatMap((panel) => {
        const { id, manifest } = panel;
        const store = storeOf({ extensionId: id, ...(draft && { draft }) });
        const reach = manifest.integrations;
        return Object.keys(reach).length === 0 ? [] : [{ id, draft, key: keyOf(panel, draft), store, reach }];
      });
    return [...of(this.#panels, false), ...of(this.#drafts, true)];
  }

  /** Whether a panel is there, by its key of `ReachingPanel`. While panels are off nobody can tell, and none counts as gone. */
  has(key: string): boolean {
    return (
      this.areOff ||
      this.#panels.some((panel) => keyOf(panel, false) === key) ||
      this.#drafts.some((panel) => keyOf(panel, true) === key)
    );
  }

  get snapshot(): PersonalSnapshot {
    return this.#snapshot;
  }

  /** Hears each new snapshot. */
  get subscribe() {
    return this.#changes.subscribe;
  }

  /** Finds, builds and runs every panel, and from then on whatever changes. */
  async start(): Promise<void> {
    if (!this.areOff) {
      // Most didn't change since the last launch, and needn't wait for the compiler to say so.
      this.#panels = this.#placed.read();
      void this.#run();
      this.#tell();
    }
    await this.refresh();
    // While panels are off, those that stood on the rails are still wanted.
    const clear = () => this.#placed.clearOthers([...this.#panels, ...this.#drafts]);
    await this.#order.run(() => (this.areOff ? undefined : clear()));
  }

  /** Settles once what lies there now is built, told and, unless that takes long, running. */
  async refresh(): Promise<void> {
    // Whoever asks while another one waits for its turn waits with it.
    this.#next ??= this.#order.run(async () => {
      this.#next = undefined;
      if (!this.#isOver) await this.#build();
    });
    await this.#next;
    if (this.#isOver) return;
    await settledWithin(this.#run(), SERVER_START_WAIT_MS);
    this.#tell();
  }

  /** Whether panels stood on the rails when they were last built, also in an earlier launch. */
  get haveStood(): boolean {
    return this.#placed.haveStood;
  }

  get areOff(): boolean {
    return !this.#options.enabled();
  }

  /**
   * Whose panel has the id. Whoever holds it keeps it, with what its panel kept: a folder of the workspace that takes the
   * name of another panel stays out of sight until it has its own.
   */
  holderOf(id: string): PanelHolder | undefined {
    if (this.#installed.installed().some((panel) => panel.id === id)) return 'added';
    const isBrought = this.#ofRunbooks().some((panel) => panel.id === id);
    // A folder counts also while its panel is only being built.
    const isOwn = existsSync(join(this.#options.workspace.dir, id));
    if (isBrought && (!isOwn || this.#placed.isOfRunbook(id))) return 'runbook';
    return isOwn ? 'yours' : undefined;
  }

  viewOf(id: string): PersonalExtensionView | undefined {
    const { drafts, extensions } = this.#snapshot;
    return [...drafts, ...extensions].find((view) => view.id === id);
  }

  /** Where the compiled page of that version lies; null where no window was told of it. */
  framePanelDir(request: PanelFilesRequest): string | null {
    return this.#frames.get(frameKey(request)) ?? null;
  }

  /** What a frame is served with that draws this version. */
  async pageFiles(request: PanelFilesRequest): Promise<PanelFiles | null> {
    const dir = this.framePanelDir(request);
    return dir === null ? null : { builtFor: this.#options.builtFor, files: await pageFiles(dir) };
  }

  /** Runs an action of a panel's server module. */
  async invoke(slice: StoreSlice, action: string, input?: StoreValue): Promise<PanelInvokeAnswer> {
    try {
      return { ok: true, result: await this.#servers.invoke(slice, action, input) };
    } catch (error) {
      return { ok: false, error: errorWords(error) };
    }
  }

  /** The captain pressed Update panel. */
  noteUpdateAsked(id: string): void {
    this.#updatesAsked.add(id);
    this.#tell();
  }

  /** Lets a panel run again that was stopped; answers whether it was. */
  async retry(id: string): Promise<boolean> {
    if (!this.#servers.release(id)) return false;
    await this.refresh();
    return true;
  }

  /** The most bytes that a panel's store may hold, where an added one says so itself. */
  storeCapOf(panel: string): number | undefined {
    return this.#installed.installed().find(({ id }) => id === panel)?.maxBytes;
  }

  /** Deletes a panel of the captain's own or an added one, with what it kept. */
  async remove(id: string): Promise<PanelRemoval> {
    const { workspace, isOpen, store } = this.#options;
    // An id can come from a model: nothing is touched that isn't a panel of the workspace, or an added one.
    const isOwn = (await workspace.panelIds()).includes(id) && this.holderOf(id) === 'yours';
    const taskId = isOwn ? (this.#live.taskOf(id) ?? (await workspace.readStamp(id))) : null;
    if (taskId !== null && isOpen(taskId)) {
      throw new Error(panelRemoveBuilding({ panel: this.#titleOf(id) }));
    }
    if (!isOwn && !(await this.#installed.remove(id))) {
      const brought = this.#ofRunbooks().find((panel) => panel.id === id);
      throw new Error(
        brought
          ? panelRemoveOfRunbook({ panel: this.#titleOf(id), runbook: brought.runbook })
          : panelRemoveNone({ panel: id }),
      );
    }
    const { committed } = isOwn ? await workspace.remove(id) : { committed: false };
    await this.refresh();
    for (const slice of slicesOf(id)) store.empty(storeOf(slice));
    // Another panel may take the id.
    this.#servers.release(id);
    return { removed: true, committed };
  }

  #titleOf(id: string): string {
    return this.viewOf(id)?.title ?? id;
  }

  /** Empties what every panel kept, and compiles all of them anew. The workspace's files stay. */
  async purge(): Promise<void> {
    const { store } = this.#options;
    for (const panel of store.panels()) {
      // The app's own panels keep theirs.
      if (PERSONAL_ID_PATTERN.test(sliceOfStore(panel).extensionId)) store.empty(panel);
    }
    await this.#order.run(() => this.#placed.clearOthers([]));
    await this.refresh();
  }

  /** Ends what is being built, and every server module. */
  async dispose(): Promise<void> {
    this.#isOver = true;
    this.#endWatch?.();
    await this.#order.run(() => {});
    await this.#servers.keep([]);
  }

  async #build(): Promise<void> {
    const { areOff } = this;
    const own = areOff ? [] : await this.#ownPlaces();
    const others = areOff ? [] : [...own, ...this.#installedPlaces()];
    const places = [...others, ...(areOff ? [] : this.#runbookPlaces(others))];
    const built = await Promise.all(places.map((place) => buildPanel(place, this.#options)));
    if (this.#isOver) return;
    const isDraft = ({ id, source }: BuiltPanel) => source === 'yours' && this.#live.taskOf(id) !== undefined;
    const drafts = built.filter(isDraft);
    const drafted = new Set(drafts.map(({ id }) => id));
    // Each try begins with nothing of what an earlier one kept.
    for (const extensionId of drafted.difference(new Set(this.#drafts.map(({ id }) => id)))) {
      this.#options.store.empty(storeOf({ extensionId, draft: true }));
    }
    for (const { id } of this.#drafts) if (!drafted.has(id)) this.#updatesAsked.delete(id);
    this.#drafts = drafts;
    const before = drafted.size === 0 ? [] : this.#placed.read().filter(({ id }) => drafted.has(id));
    this.#panels = [...built.filter((panel) => !isDraft(panel)), ...before];
    if (!areOff) this.#placed.keep(this.#panels);
    this.#tell();
  }

  async #ownPlaces(): Promise<readonly PanelPlace[]> {
    const { workspace, watch = true } = this.#options;
    if (!(await workspace.exists())) {
      this.#endWatch?.();
      this.#endWatch = undefined;
      return [];
    }
    if (watch) {
      this.#endWatch ??= watchWorkspace(workspace.dir, () => {
        this.refresh().catch((error: unknown) => {
          console.error("[personal] The captain's panels could not be built anew:", error);
        });
      });
    }
    await this.#live.look();
    const ids = await workspace.panelIds();
    const held = ids.filter((id) => this.holderOf(id) === 'yours');
    return held.map((id) => ({ id, dir: join(workspace.dir, id), source: 'yours', by: null }));
  }

  #installedPlaces(): readonly PanelPlace[] {
    return this.#installed.installed().map(({ id, dir, by }) => ({ id, dir, source: 'installed', by }));
  }

  /** A panel of a runbook stands back behind every other one of its id. */
  #runbookPlaces(others: readonly PanelPlace[]): readonly PanelPlace[] {
    const brought = this.#ofRunbooks();
    const isFree = ({ id }: RunbookPanel, index: number) =>
      PERSONAL_ID_PATTERN.test(id) &&
      !others.some((place) => place.id === id) &&
      brought.findIndex((one) => one.id === id) === index;
    this.#refused = brought
      .filter((panel, index) => !isFree(panel, index))
      .map(({ id, runbook }) => ({ id, runbook, title: id, reason: TAKEN }));
    return brought
      .filter(isFree)
      .map(({ by, ...panel }) => ({ ...panel, by, source: by === null ? 'yours' : 'installed' }));
  }

  /** Panels of runbooks that aren't shown, each told in the log once. */
  #refusals(): PersonalSnapshot['refused'] {
    const unserved = this.#panels.flatMap(({ id, runbook, manifest, error }) =>
      runbook !== undefined && error?.stage === 'server'
        ? [{ id, runbook, title: manifest.title ?? id, reason: error.message }]
        : [],
    );
    const refused = [...this.#refused, ...unserved].slice(0, PERSONAL_REFUSED_MAX);
    for (const { runbook, id, reason } of refused) {
      const line = `personal: ${runbook}'s panel ${id} is not shown: ${reason}`;
      if (!this.#logged.has(line)) console.warn(line);
      this.#logged.add(line);
    }
    return refused;
  }

  /** Runs the server modules of what was built last. */
  #run(): Promise<void> {
    const wanted = (panels: readonly BuiltPanel[], draft: Pick<StoreSlice, 'draft'>) =>
      panels.flatMap(({ id, source, server }) =>
        server === null
          ? []
          : [{ extensionId: id, ...draft, module: server, confined: source === 'installed' }],
      );
    return this.#servers.keep([...wanted(this.#panels, {}), ...wanted(this.#drafts, { draft: true })]);
  }

  #tell(): void {
    const view = (built: BuiltPanel, draft: boolean) => {
      const { id, source, panel } = built;
      const slice = { extensionId: id, ...(draft && { draft: true as const }) };
      if (panel) this.#frames.set(frameKey({ source, id, version: panel.hash, draft }), panel.outputDir);
      const running = source === 'yours' && this.#live.taskOf(id) !== undefined;
      const updateAsked = this.#updatesAsked.has(id);
      const outside = this.#outside(keyOf(built, draft));
      return panelView(built, { draft, running, updateAsked, outside, server: this.#servers.stateOf(slice) });
    };
    const snapshot = {
      extensions: this.#panels.map((built) => view(built, false)),
      drafts: this.#drafts.map((built) => view(built, true)),
      refused: this.#refusals(),
    };
    if (sameValue(snapshot, this.#snapshot)) return;
    this.#snapshot = snapshot;
    this.#changes.tell(snapshot);
  }
}

function frameKey({ source, id, version, draft = false }: PanelFilesRequest): string {
  return JSON.stringify([source, id, version, draft]);
}

/** What a panel keeps, and what its draft does. */
function slicesOf(extensionId: string): readonly StoreSlice[] {
  return [{ extensionId }, { extensionId, draft: true }];
}

/** By which integrations know a panel. */
function keyOf({ id, source }: BuiltPanel, draft: boolean): string {
  return `${source}:${storeOf({ extensionId: id, ...(draft && { draft }) })}`;
}
