/*
 * Builds the store, the workspace, the extensions and the live builds of panels, and joins them
 * into one object. Some need each other in a circle: the store asks the extensions for a cap while
 * they are given the store, and live builds take the extensions that then follow them. Functions
 * that look up their target when called, and the follow calls after construction, close these
 * circles. Changes of the store and of the list of panels go out on the event bus.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { NamingRule } from '../git/naming.ts';
import type { HostCapabilities } from '../host.ts';
import type { PanelsSwitch } from '../preferences/panelsSwitch.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { LiveBuilds } from './building/liveBuilds.ts';
import { PanelMountsHolder } from './building/panelMountsHolder.ts';
import { type InstalledPanels, PersonalExtensions } from './extensions/personalExtensions.ts';
import { panelLintOf } from './lint/lintPanelSources.ts';
import { PersonalStore } from './personalStore.ts';
import { createPanelServers, type PanelServersGround } from './runtimes/createPanelServers.ts';
import { sliceOfStore } from './storeSlices.ts';
import { PersonalWorkspace } from './workspace/personalWorkspace.ts';

export interface PersonalGround extends PanelServersGround {
  readonly host: Pick<HostCapabilities, 'app' | 'panelServer' | 'frameLib'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly paths: Pick<AppPaths, 'personalWorkspaceDir' | 'userData'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly panelsSwitch: Pick<PanelsSwitch, 'get'>;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly repoRegistry: Pick<RepoRegistry, 'ensurePersonal'>;
  readonly namingRule: () => NamingRule | null;
}

/**
 * Reached through `later`, which is called inside functions handed on, so these parts may be made
 * after the extensions.
 */
export interface PersonalAwaits {
  readonly homePlugins: InstalledPanels;
}

/** What belongs to panels that aren't the app's own, and what all panels keep. */
export function createPersonal(ground: PersonalGround, later: () => PersonalAwaits) {
  const { db, host, ticker, events, paths, settings, panelsSwitch, tasks, repoRegistry } = ground;
  const personalStore = new PersonalStore({
    db,
    now: ticker.now,
    // `personalExtensions` is declared further down: asking for a cap before that line has run
    // would throw.
    capOf: (panel) => personalExtensions.storeCapOf(panel),
  });
  personalStore.subscribe((panel, key) => events.emit('amx:plugins:db', { ...sliceOfStore(panel), key }));
  const panelMounts = new PanelMountsHolder();
  const personalWorkspace = new PersonalWorkspace({
    dir: paths.personalWorkspaceDir,
    namingRule: ground.namingRule,
    lint: async (sources) => panelLintOf(sources),
  });
  const personalExtensions = new PersonalExtensions({
    workspace: personalWorkspace,
    cacheRoot: dataPath(paths.userData, 'panel-builds'),
    builtFor: host.app.version,
    enabled: () => panelsSwitch.get().enabled,
    // A task that isn't found gives undefined, not null, and so counts as not open.
    isOpen: (taskId) => tasks.get(taskId)?.closedAt === null,
    ...{ host: createPanelServers(ground), store: personalStore, now: ticker.now },
  });
  personalExtensions.subscribe((snapshot) => events.emit('amx:plugins:list', snapshot));
  const liveBuilds = new LiveBuilds({
    ...{ settings, mounts: panelMounts, workspace: personalWorkspace, panels: personalExtensions },
    isWorking: (taskId) => tasks.get(taskId)?.activity === 'running',
  });
  // Can't move into the constructor, since `liveBuilds` itself is made from `personalExtensions`.
  personalExtensions.followLiveTasks(liveBuilds);
  personalExtensions.followInstalled({
    installed: () => later().homePlugins.installed(),
    remove: (id) => later().homePlugins.remove(id),
  });
  /** The id of the workspace's project. Its folder is there afterwards. */
  const workspaceProject = async (): Promise<string> => {
    const { created } = await personalWorkspace.seed();
    // From now on what a crewmate saves is noticed.
    if (created) await personalExtensions.refresh();
    // Comes after the seeding, so the folder exists by the time the project is ensured.
    return (await repoRegistry.ensurePersonal()).id;
  };
  // Adds the function to `liveBuilds` itself, so this is the same object that the extensions
  // follow, with its methods intact.
  const panelBuilding = Object.assign(liveBuilds, { workspaceProject });
  return { personalStore, panelMounts, personalWorkspace, personalExtensions, panelBuilding };
}
