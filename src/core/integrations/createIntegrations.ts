/*
 * Builds the integrations service and what stands around it: the inbox notes, the list of service
 * bindings and the panels' integrations. Everything saved here shares the `integrations` folder
 * and the ticker's clock. Calls go from the service to a binding, while changed views go out
 * through `push` to the event bus and the personal extensions. Some partners are reached through
 * `later`, which is asked only when a call needs them, so they can be made after this function has
 * returned.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import { checkedFetch } from '../common/checkedFetch.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { ForgeSignIns } from '../forge/signIns/forgeSignIns.ts';
import type { HostCapabilities } from '../host.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import type { PersonalStore } from '../personal/personalStore.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { AppKeys } from '../secrets/contract.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { PageOpener } from '../windows/openExternal.ts';
import { codeHosts } from './codeHosts.ts';
import type { GithubCalls } from './githubActions.ts';
import { googleIntegration } from './google/googleIntegration.ts';
import { googleSetup } from './google/googleSetup.ts';
import { inboxBinding } from './inbox/inboxBinding.ts';
import { InboxNotes } from './inbox/inboxNotes.ts';
import type { IntegrationAskHost } from './integrationAskStore.ts';
import type { IntegrationBinding } from './integrationBinding.ts';
import { IntegrationsService } from './integrationsService.ts';
import { McpIntegration } from './mcp/mcpIntegration.ts';
import type { SavedOutsideData } from './outsideWords/savedOutsideData.ts';
import { PanelIntegrations } from './panels/panelIntegrations.ts';
import { savesFile } from './savedFile.ts';

/** What the kinds of services are built over. */
export interface IntegrationsGround {
  readonly host: Pick<HostCapabilities, 'app' | 'googleHere'>;
  readonly paths: AppPaths;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: TaskService;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly pages: Pick<PageOpener, 'openSignInPage'>;
  /**
   * Serves two ends: the service gets it as `savedWords`, and files saved from Google are noted in
   * it.
   */
  readonly savedOutsideData: SavedOutsideData;
  readonly appKeys: AppKeys;
  readonly agentPrograms: AgentPrograms;
  readonly forgeSignIns: ForgeSignIns;
  readonly personalExtensions: PersonalExtensions;
  readonly personalStore: PersonalStore;
  /**
   * Runs its entries in reverse order on closing, so what is put on it later ends earlier.
   */
  readonly closing: AsyncDisposableStack;
}

/**
 * What is reached through `later()` and not handed over directly. Calling `later()` while the
 * service is still being built would ask for these too early.
 */
export interface IntegrationsAwaits {
  /** Holds calls until the captain's click, and shows them. */
  readonly integrationAsks: IntegrationAskHost;
  /**
   * Fetched anew for each GitHub call, through the `github` function that `bindingsOf` passes on.
   */
  readonly codeHostGateway: GithubCalls;
}

/** The outside services that the captain connected. */
export function createIntegrations(ground: IntegrationsGround, later: () => IntegrationsAwaits) {
  const { paths, ticker, tasks, events, pages, savedOutsideData, personalExtensions, closing } = ground;
  const folder = dataPath(paths.userData, 'integrations');
  // One instance serves both the inbox binding and the caller, so a note that the caller adds is
  // found by the binding's next look.
  const inboxNotes = new InboxNotes(folder, ticker.now);
  const integrations = new IntegrationsService({
    folder,
    bindings: bindingsOf({ ...ground, inboxNotes }, later),
    asks: {
      // A getter, so that `later()` runs when `tasks` is read. A plain property would call it
      // while this object is being made.
      get tasks() {
        return later().integrationAsks.tasks;
      },
      // These three wrap their calls for the same reason: `later().integrationAsks.present` as a
      // bare value would be looked up at once.
      present: (caller, ask) => later().integrationAsks.present(caller, ask),
      showOpenCard: (card) => later().integrationAsks.showOpenCard(card),
      end: (ended) => later().integrationAsks.end(ended),
      now: ticker.now,
    },
    tasks,
    now: ticker.now,
    openSignInPage: (url, signIn) => pages.openSignInPage(url, signIn),
    // Searches the reaching panels at each call, so a panel that has stopped reaching gives
    // undefined and not an old reach.
    panelReach: (key) => personalExtensions.reaching().find((panel) => panel.key === key)?.reach,
    savedWords: savedOutsideData,
    // The event goes out first and the extensions hear of the change afterwards.
    push(view) {
      events.emit('amx:integrations', view);
      // What fails of a panel's reads ends with the integration.
      personalExtensions.outsideChanged();
    },
  });
  // Registered as soon as the service exists, so a failure in a later step of the start still
  // disposes it. It also ends before whatever was put on the stack earlier.
  closing.defer(() => integrations.dispose());
  // Built after the service, because it works through it; both are given the same folder.
  const panelIntegrations = new PanelIntegrations({
    ...{ folder, integrations, now: ticker.now },
    panels: personalExtensions,
    store: ground.personalStore,
  });
  return { integrations, inboxNotes, panelIntegrations };
}

/** Every kind of service, one a line. */
function bindingsOf(
  ground: IntegrationsGround & { readonly inboxNotes: InboxNotes },
  later: () => IntegrationsAwaits,
): readonly IntegrationBinding[] {
  const { host, paths, ticker, tasks, savedOutsideData, appKeys, agentPrograms, forgeSignIns, inboxNotes } =
    ground;
  // The folder must be the one that `createIntegrations` computes, so both use the same `dataPath`
  // call. Google and MCP share these three values.
  const around = { folder: dataPath(paths.userData, 'integrations'), keys: appKeys, now: ticker.now };
  // A new kind of service joins by a line here. `codeHosts` is spread because it returns a binding
  // for each kind of host. Google's fetch has the reach `local` only when `host.googleHere` is
  // set, otherwise `public`.
  return [
    googleIntegration({
      ...around,
      setup: googleSetup(host.app.packaged, process.env, host.googleHere),
      fetch: checkedFetch({ reach: host.googleHere ? 'local' : 'public' }),
      saveFile: savesFile({ paths, tasks, noteFile: (...file) => savedOutsideData.noteFile(...file) }),
    }),
    new McpIntegration({ ...around, programs: agentPrograms }),
    ...codeHosts({ signIns: forgeSignIns, github: () => later().codeHostGateway, now: ticker.now }),
    inboxBinding(inboxNotes),
  ];
}
