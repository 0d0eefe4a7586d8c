/*
 * Puts together what runs panel servers: the record of stops, the log file and the runtimes,
 * behind one host object. For each start the runtimes ask for a spawner, which gets a small
 * environment and a fresh mark. When a spawned process exits, whatever bears its mark is ended
 * too. On closing, the runtimes are disposed of before the log is waited for.
 */
import { randomUUID } from 'node:crypto';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { PERSONAL_HOST_MODULES } from '../../../shared/panels/hostModules.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import { dataPath } from '../../common/dataFolder.ts';
import type { AppPaths } from '../../common/paths.ts';
import type { HostCapabilities, HostChildSpawner } from '../../host.ts';
import type { AgentPrograms } from '../../processes/agentPrograms.ts';
import { hostEnv } from '../../processes/hostEnv.ts';
import type { AppDatabase } from '../../storage/database.ts';
import type { PanelServerHost } from '../extensions/panelServers.ts';
import { PanelLog } from './panelLog.ts';
import { PanelRuntimes, type PanelStartOptions } from './panelRuntimes.ts';
import { PanelStops } from './panelStops.ts';

export interface PanelServersGround {
  readonly db: AppDatabase;
  readonly host: Pick<HostCapabilities, 'panelServer' | 'frameLib'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly agentPrograms: Pick<AgentPrograms, 'begin' | 'endFor'>;
  readonly closing: AsyncDisposableStack;
}

/** All that a panel's server finds around it: where programs and the person's files are, and their language. */
const ENVIRONMENT = /^(?:PATH|HOME|USERPROFILE|LANG|LANGUAGE|LC_\w+|SYSTEMROOT)$/i;

/** What runs the server modules of panels. */
export function createPanelServers(ground: PanelServersGround): PanelServerHost {
  const { db, host, ticker, paths, closing } = ground;
  const stops = new PanelStops(db);
  const log = new PanelLog(dataPath(paths.userData, 'panels.log'), ticker.now);
  // Without a frame library the module map is empty, and the child then resolves each import by
  // the name it is written with.
  const runtimes = new PanelRuntimes({
    stops,
    spawnerFor: (entryPath, options) => spawnerFor(entryPath, options, ground),
    modules: host.frameLib ? hostModules(host.frameLib.dir) : {},
  });
  // Disposing first lets the wait for the log cover lines that come in while the runtimes shut
  // down.
  closing.defer(async () => {
    runtimes.dispose();
    await log.written();
  });
  return {
    start: (...how) => runtimes.start(...how),
    holding: (identity) => stops.holding(identity),
    release: (id) => stops.release(id),
    subscribe: stops.subscribe,
    log: (panel, line) => log.line(panel, line),
  };
}

/** The process bears a mark like those that run for agents, and ends with the app as they do, with all that it started. */
async function spawnerFor(
  entryPath: string,
  { confined }: PanelStartOptions,
  { host, agentPrograms }: PanelServersGround,
): Promise<HostChildSpawner> {
  const { panelServer, frameLib } = host;
  // The function is async, so whoever asked for the spawner gets this as a rejection.
  if (!panelServer) throw new Error("this computer doesn't run the server.ts of panels");
  // Random for each spawner, so that ending what one server started leaves alone what a later
  // start of the same panel has running.
  const owner = `panel ${randomUUID()}`;
  const { env: mark } = await agentPrograms.begin(owner);
  // An allow list: a variable such as a token in the app's environment is dropped unless its name
  // matches. Case is ignored because Windows may write PATH as `Path`.
  const around = Object.entries(hostEnv()).filter(([name]) => ENVIRONMENT.test(name));
  // The mark is spread last and wins over a variable of the same name. `confinedTo` is left out
  // altogether for a panel that isn't confined; otherwise it names the entry's folder and, where
  // there is one, the library that the host modules are loaded from.
  const spawner = panelServer({
    env: { ...Object.fromEntries(around), ...mark },
    ...(confined && { confinedTo: [dirname(entryPath), ...(frameLib ? [frameLib.dir] : [])] }),
  });
  return {
    spawn() {
      const child = spawner.spawn();
      // Nobody waits for this clean-up, so its failure is caught and logged here; otherwise it
      // would be an unhandled rejection in the app.
      child.onExit(() => {
        agentPrograms.endFor(owner).catch((error: unknown) => {
          console.error("[panels] What a panel's server started could not be ended:", error);
        });
      });
      return child;
    },
  };
}

/**
 * Maps the names that panels import to file URLs, which the child's resolve hook puts in place of
 * them. They are URLs because import() doesn't take an absolute Windows path such as one beginning
 * with `C:`.
 */
function hostModules(library: string): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries(PERSONAL_HOST_MODULES).map(([name, file]) => [
      name,
      pathToFileURL(join(library, file)).href,
    ]),
  );
}
