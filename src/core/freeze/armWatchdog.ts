import { Worker } from 'node:worker_threads';
import { settingFrom } from '../../shared/common/environment.ts';
import { isAlphaVersion } from '../../shared/common/semver.ts';
import type { HostApp, HostWatchdog } from '../host.ts';

/** Early builds record when they stop answering; others only where somebody asks for it. */
export function isFreezeRecorderEnabled({
  packaged,
  version,
  env,
}: Pick<HostApp, 'packaged' | 'version'> & {
  readonly env: Readonly<Record<string, string | undefined>>;
}): boolean {
  return (packaged && isAlphaVersion(version)) || settingFrom(env, 'FREEZE_RECORDER') === '1';
}

/**
 * Starts the watchdog, before the app's own code loads. It watches from the first beat on. It never holds up the app's
 * end, and a fault of its own ends only the watching.
 */
export function armWatchdog(): HostWatchdog {
  const worker = new Worker(new URL('./watchdog/watchdog.ts', import.meta.url), { name: 'freeze-watchdog' });
  worker.unref();
  worker.on('error', (error) => console.error('[freeze] the watchdog ended:', error));
  return {
    post: (message) => worker.postMessage(message),
    onMessage: (listener) => {
      worker.on('message', listener);
      // A listener would keep the app alive.
      worker.unref();
    },
  };
}
