import { existsSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { dataPath } from '../../core/common/dataFolder.ts';
import type { HostApp, HostCapabilities, HostChildSpawner } from '../../core/host.ts';
import { bareEnv } from '../../core/processes/bareEnv.ts';
import { DATABASE_FILE } from '../../core/storage/compatibility.ts';
import { corePageClosed } from '../../shared/i18n/messages.ts';
import { openOutside } from '../openOutside.ts';
import { TaskBrowserHost } from '../webview/taskBrowser/taskBrowserHost.ts';
import { browserProbe } from './mediaProbe.ts';
import { nodeChild } from './nodeChild.ts';
import { openOnScreen } from './openOnScreen.ts';
import { othersChild } from './othersChild.ts';
import { keyringStoresOf } from './secrets/keyringNames.ts';
import { secretsHost } from './secrets/secretsHost.ts';

/**
 * The host of a Linux program without a window. It reads no keychain of other programs: what keeps their credentials finds
 * them in owner-only files alone.
 */
export function linuxHost(app: Omit<HostApp, 'platform' | 'ownWindow'>): HostCapabilities {
  return {
    app: { ...app, platform: 'linux', ownWindow: false },
    openExternal: openAllowed,
    // A program without a window is in no task bar.
    presence: { setShowInDock: () => {} },
    notifications: { supported: false, show: () => {} },
    recordReader: recordChild('../../core/recordReads/readerProcess.ts', app.userDataDir),
    queryProcess: recordChild('../../core/sql/queryProcess.ts', app.userDataDir),
    agentKeeper: nodeChild(new URL('../../core/processes/agentKeeper.ts', import.meta.url), {
      env: bareEnv(),
      ownGroup: true,
    }),
    taskChannel: nodeChild(new URL('../../core/axi/child/listener.ts', import.meta.url), { env: bareEnv() }),
    panelServer: (how) => othersChild(PANEL_SERVER, how),
    programRunner: (env) =>
      othersChild(PROGRAM_PROCESS, {
        // A script that goes on after a journey finds the same local time.
        env: { ...env, TZ: 'UTC', NODE_OPTIONS: `--max-old-space-size=${PROGRAM_MEMORY_MB}` },
        confinedTo: [dirname(fileURLToPath(PANEL_SERVER))],
      }),
    mediaProbe: browserProbe(process.env, 'linux'),
    taskBrowser: new TaskBrowserHost({
      env: process.env,
      platform: 'linux',
      scratch: dataPath(app.userDataDir, 'task-browsers'),
      kept: dataPath(app.userDataDir, 'kept-browser'),
    }),
    ...secretsHost(app),
    reset: {
      outside: ['password-store', 'start-entries'],
      stores: keyringStoresOf(app),
    },
  };
}

const PROGRAM = fileURLToPath(new URL('../../..', import.meta.url));
const PANEL_SERVER = new URL('../../core/personal/runtimes/child/panelServer.ts', import.meta.url);
const PROGRAM_PROCESS = new URL('../../core/programs/child/programProcess.ts', import.meta.url);
/** A script that only grows is to end long before the computer runs out of memory. */
const PROGRAM_MEMORY_MB = 256;
const PACKAGES = join(PROGRAM, 'node_modules');

/** A child that reads the saved record, and reaches nothing else of the person's. */
function recordChild(module: string, userDataDir: string): HostChildSpawner {
  const record = join(userDataDir, DATABASE_FILE);
  return nodeChild(new URL(module, import.meta.url), {
    env: bareEnv(),
    may: {
      read: [PROGRAM, ...(existsSync(PACKAGES) ? [realpathSync(PACKAGES)] : []), userDataDir],
      // Its connection is a read-only one. It still marks beside the record, for those who write, what it is reading.
      write: [record],
      threads: true,
    },
  });
}

/** What the core asks to open passes the rule of every other address. */
async function openAllowed(address: string): Promise<void> {
  if (!(await openOutside(address, openOnScreen))) throw new Error(corePageClosed());
}
