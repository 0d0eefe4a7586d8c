import { z } from 'zod';
import type { PanelMount } from '../../../shared/panels/panelMounts.ts';
import type { PersonalExtensionView } from '../../../shared/panels/snapshot.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import type { Setting } from '../../storage/settings/setting.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { PanelMountsHolder } from './panelMountsHolder.ts';

/** Which panels crewmates build, as whoever shows panels reads it. */
export interface LiveTasks {
  /** To be awaited before panels are found anew: notes whose work the changed ones are. */
  look(): Promise<void>;
  /**
   * The open task that builds the panel and hasn't placed it: the panel is a draft, and its rail keeps what it had. Nothing
   * for any other panel.
   */
  taskOf(panelId: string): string | undefined;
}

/** The folder of the captain's own panels, as the build loop needs it. */
export interface BuiltWorkspace {
  /** The panels with uncommitted changes. */
  changedIds(): Promise<readonly string[]>;
  /** Folders that would be panels if their names were allowed. */
  misnamedPanels(): Promise<readonly string[]>;
  /** The task that the panel's `manifest.json` names. */
  readStamp(panelId: string): Promise<string | null>;
  stamp(panelId: string, taskId: string): Promise<void>;
  /** Commits everything but what lies in the folders of these panels. */
  commit(message: string, except: readonly string[]): Promise<unknown>;
  /** What a crewmate reads of its panel's sources; empty where there is nothing to say. */
  lint(panelId: string): Promise<string>;
}

/** Whose a panel is: the captain's own, one that they added, or one that a runbook brings. */
export type PanelHolder = 'added' | 'runbook' | 'yours';

/** The panels as they are built and shown. */
export interface BuiltPanels {
  /** The captain turned panels off, or had to start without them: none is built. */
  readonly areOff: boolean;
  holderOf(panelId: string): PanelHolder | undefined;
  /** Settles once what lies in the workspace now is built and told to the windows. */
  refresh(): Promise<void>;
  /** A draft where there is one, else the panel. */
  viewOf(panelId: string): PersonalExtensionView | undefined;
}

export interface LiveBuildsHost {
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly mounts: Pick<PanelMountsHolder, 'hasWindow' | 'of' | 'wordOn'>;
  readonly workspace: BuiltWorkspace;
  readonly panels: BuiltPanels;
  /** Whether a turn of the task's crewmate runs. */
  readonly isWorking: (taskId: string) => boolean;
  readonly placeWaitMs?: number;
}

export interface PlacedPanel {
  readonly id: string;
  readonly title: string;
  /** It stands on its rail as it is now. */
  readonly placed: boolean;
  /** The window's word on it; null when the window did not answer. */
  readonly mount: PanelMount | null;
  /** What the window last said of it before, also while it was a draft. */
  readonly last: PanelMount | null;
  /** Why it can't be drawn, or what of it doesn't run. */
  readonly error: string | null;
  readonly lint: string;
}

/** A panel as it was found before it was placed. */
type TriedPanel = Pick<PlacedPanel, 'error' | 'id' | 'last'>;

export type PlaceAnswer =
  | { readonly ok: false; readonly reason: string }
  | { readonly ok: true; readonly panels: readonly PlacedPanel[] };

const buildSchema = z.object({ taskId: z.string(), placed: z.boolean() });
type Build = z.infer<typeof buildSchema>;

/** By panel. A restart finds here which panels were placed, and which not yet. */
const PANEL_BUILDS: Setting<Readonly<Record<string, Build>>> = {
  key: 'panel-builds',
  schema: z.record(z.string(), buildSchema),
  fallback: {},
};

/** Under load a page takes that long to load its frame. */
const PLACE_WAIT_MS = 15_000;
const PANELS_ARE_OFF =
  'panels are turned off in Settings → General, so the window builds none. What you wrote is kept, and shows once they are on again';
const ID_IS_HELD: Readonly<Partial<Record<PanelHolder, string>>> = {
  added: 'the user added a panel that has this id; give the folder another name',
  runbook: 'a runbook brings a panel that has this id; give the folder another name',
};
const NOTHING_TO_PLACE = 'nothing to place: no extension has uncommitted changes. Pass id to look at one';

/**
 * Turns what crewmates write in the captain's workspace into panels: each turn is a commit, and a panel stands out of sight
 * until its crewmate places it. Several work side by side, and none commits or places what another one builds.
 */
export class LiveBuilds implements LiveTasks {
  readonly #host: LiveBuildsHost;
  readonly #live: Set<string>;
  readonly #order = new QueueOfOne();
  #builds: ReadonlyMap<string, Build>;

  constructor(host: LiveBuildsHost) {
    this.#host = host;
    this.#builds = new Map(Object.entries(host.settings.get(PANEL_BUILDS)));
    this.#live = new Set([...this.#builds.values()].map(({ taskId }) => taskId));
  }

  /** What changes from now on may be the task's work. A task that is live already stays so. */
  beginLiveTask(taskId: string): void {
    this.#live.add(taskId);
  }

  /** Those that may still change panels, also from before the last restart. */
  liveTasks(): readonly string[] {
    return [...this.#live];
  }

  taskOf(panelId: string): string | undefined {
    const build = this.#builds.get(panelId);
    return build && !build.placed && this.#live.has(build.taskId) ? build.taskId : undefined;
  }

  look(): Promise<void> {
    return this.#order.run(async () => {
      await this.#changed().catch((error: unknown) => {
        // The panels are there all the same.
        console.error("[personal] Git can't tell which of the captain's panels have changed:", error);
      });
    });
  }

  /** Keeps what the turn left as one commit, under the words of its report. */
  commitTurn(taskId: string, report: string): Promise<void> {
    return this.#order.run(async () => {
      try {
        await this.#commit(taskId, report);
      } finally {
        // What a later turn changes of a placed panel is a draft again: the rail never shows half of it.
        const placed = [...this.#builds].filter(([, build]) => build.taskId === taskId && build.placed);
        this.#keep(placed.map(([id]) => [id, undefined]));
      }
    });
  }

  /** Puts the task's changed panels on their rails, or the one that is named, and answers what the window makes of them. */
  async place(taskId: string, panelId?: string): Promise<PlaceAnswer> {
    const { panels } = this.#host;
    if (panels.areOff) return { ok: false, reason: PANELS_ARE_OFF };
    const ids = await this.#order.run(async () => {
      const changed = await this.#changed(taskId);
      return panelId === undefined ? this.#ownOf(taskId, changed) : [panelId];
    });
    if (ids.length === 0) {
      const misnamed = await this.#host.workspace.misnamedPanels();
      return { ok: false, reason: [NOTHING_TO_PLACE, ...misnamed.map(misnamedWords)].join('. ') };
    }
    await panels.refresh();
    const [named] = ids;
    if (panelId !== undefined && named !== undefined) {
      if (panels.viewOf(named) === undefined) return { ok: false, reason: `there is no panel "${named}"` };
      const other = this.#builds.get(named)?.taskId;
      if (other !== undefined && other !== taskId && this.#live.has(other)) {
        return { ok: false, reason: `"${named}" is being built on another task, which places it` };
      }
    }
    const tried = await Promise.all(ids.map((id) => this.#tried(id)));
    const whole = tried.filter(({ error }) => error === null).map(({ id }) => id);
    const built = whole.filter((id) => this.#builds.has(id));
    this.#keep(built.map((id) => [id, { taskId, placed: true }]));
    await panels.refresh();
    return { ok: true, panels: await Promise.all(tried.map((panel) => this.#placed(panel))) };
  }

  /** Whatever the task built is a panel like any other from now on. */
  async endLiveTask(taskId: string): Promise<void> {
    if (!this.#live.has(taskId)) return;
    const ended = this.#order.run(async () => {
      try {
        const own = this.#ownOf(taskId, await this.#changed());
        // Left uncommitted, it would go into another task's commit, under that one's words.
        if (own.some((id) => this.#builds.get(id)?.taskId === taskId)) {
          await this.#commit(taskId, 'Keep what a task left as it ended');
        }
      } finally {
        this.#live.delete(taskId);
        this.#keep(
          [...this.#builds].flatMap(([id, build]) => (build.taskId === taskId ? [[id, undefined]] : [])),
        );
      }
    });
    // Also where git took no commit: nobody is left who would place them.
    await ended.finally(() => this.#host.panels.refresh());
  }

  async #commit(taskId: string, message: string): Promise<void> {
    const changed = await this.#changed(taskId);
    const own = this.#ownOf(taskId, changed);
    await this.#host.workspace.commit(
      message,
      changed.filter((id) => !own.includes(id)),
    );
  }

  /** All but what another live task is known to build. */
  #ownOf(taskId: string, changed: readonly string[]): readonly string[] {
    return changed.filter((id) => {
      const builder = this.#builds.get(id)?.taskId ?? taskId;
      return builder === taskId || !this.#live.has(builder);
    });
  }

  /** The panels with uncommitted changes, once it is noted who builds them. */
  async #changed(asking?: string): Promise<readonly string[]> {
    if (this.#live.size === 0) return [];
    const { workspace } = this.#host;
    const changed = await workspace.changedIds();
    const builds: [string, Build][] = [];
    for (const id of changed) {
      const stamped = await workspace.readStamp(id);
      const taskId = stamped !== null && this.#live.has(stamped) ? stamped : this.#onlyBuilder(asking);
      if (taskId === undefined) continue;
      if (taskId !== stamped) await workspace.stamp(id, taskId);
      if (this.#builds.get(id)?.taskId !== taskId) builds.push([id, { taskId, placed: false }]);
    }
    this.#keep(builds);
    return changed;
  }

  /** Whose work a panel is that names nobody: known only while one crewmate works here alone. */
  #onlyBuilder(asking: string | undefined): string | undefined {
    const working = [...this.#live].filter((id) => id === asking || this.#host.isWorking(id));
    const [only, ...others] = working.length === 0 ? [...this.#live] : working;
    return others.length === 0 ? only : undefined;
  }

  #keep(changes: readonly (readonly [string, Build | undefined])[]): void {
    if (changes.length === 0) return;
    const builds = new Map(this.#builds);
    for (const [id, build] of changes) {
      if (build) builds.set(id, build);
      else builds.delete(id);
    }
    this.#host.settings.set(PANEL_BUILDS, Object.fromEntries(builds));
    this.#builds = builds;
  }

  /** Why the panel would only take a working one's place, if it would. */
  async #tried(id: string): Promise<TriedPanel> {
    const { panels, mounts } = this.#host;
    const held = ID_IS_HELD[panels.holderOf(id) ?? 'yours'];
    if (held !== undefined) return { id, last: null, error: held };
    const view = panels.viewOf(id);
    const last = mounts.of(id, { draft: true }) ?? mounts.of(id) ?? null;
    if (!view?.frame) return { id, last, error: view?.error?.message ?? 'it has no panel.tsx' };
    const isDraft = this.taskOf(id) !== undefined && mounts.hasWindow;
    const word = isDraft ? await this.#wordOn(id, { draft: true }) : undefined;
    const error = word?.state === 'failed' ? (word.why ?? 'its page does not answer') : null;
    return { id, last: word ?? last, error };
  }

  async #placed({ id, last, error }: TriedPanel): Promise<PlacedPanel> {
    const { panels, workspace } = this.#host;
    const view = panels.viewOf(id);
    const mount = error === null ? await this.#wordOn(id) : undefined;
    return {
      id,
      title: view?.title ?? id,
      placed: error === null,
      mount: mount ?? null,
      last,
      error: error ?? view?.error?.message ?? null,
      lint: await workspace.lint(id),
    };
  }

  /** What the window makes of the panel as it is built now. */
  #wordOn(id: string, which: { readonly draft?: boolean } = {}): Promise<PanelMount | undefined> {
    const { panels, mounts, placeWaitMs = PLACE_WAIT_MS } = this.#host;
    const version = panels.viewOf(id)?.frame?.version;
    const isCurrent = (mount: PanelMount) =>
      mount.state === 'refused' || (mount.version === version && mount.state !== 'loading');
    return mounts.wordOn(id, isCurrent, placeWaitMs, which);
  }
}

function misnamedWords(folder: string): string {
  return `The folder "${folder}" is no panel: its name is one of the app's own, or has more than small letters, digits and dashes. Rename it`;
}
