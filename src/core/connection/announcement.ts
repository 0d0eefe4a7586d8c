import { setTimeout as delay } from 'node:timers/promises';
import { joinDialAddress } from '../../shared/link/dialAddress.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import { addressKind } from '../common/addressKind.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { outputOf, runProgram } from '../processes/runProgram.ts';
import { type DialledHome, dialHome } from './dialHome.ts';
import { HomeRefusalError } from './linkErrors.ts';

/** The service under which homes tell their network where they answer. */
const ANNOUNCE_SERVICE = '_ambrovex._tcp';
/** How many of them a device tries. Anybody in the network can announce some. */
export const ANNOUNCED_HOMES_MAX = 16;
const LOOK_MS = 5_000;
const LOOK_AGAIN_MS = 60_000;
const ANNOUNCE_AGAIN_MS = 10 * 60_000;

/** Tells the network where this home answers, until the signal ends it. A computer without Avahi tells nobody. */
export async function announceHome(name: string, port: number, signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    const args = ['-s', '--', name, ANNOUNCE_SERVICE, String(port)];
    await runProgram({ program: 'avahi-publish', args, env: hostEnv(), signal }).catch(() => {});
    // Avahi was started anew, or isn't there yet.
    await delay(ANNOUNCE_AGAIN_MS, undefined, { signal, ref: false }).catch(() => {});
  }
}

/** Where each home that announces itself in this network can be reached. */
export async function announcedWithAvahi(signal?: AbortSignal): Promise<readonly string[]> {
  const args = ['--parsable', '--no-db-lookup', '--resolve', '--terminate', ANNOUNCE_SERVICE];
  const run = { program: 'avahi-browse', args, env: hostEnv(), limitMs: LOOK_MS, outputLimit: 256 * 1024 };
  return announcedIn(await outputOf({ ...run, ...(signal && { signal }) }).catch(() => ''));
}

/** The addresses in what Avahi prints: a line that begins "=" has found one, and its fields stand between semicolons. */
export function announcedIn(printed: string): readonly string[] {
  const found = printed.split('\n').flatMap((line) => {
    const [state, , , , , , , address = '', port = ''] = line.split(';');
    const isReached = state === '=' && addressKind(address) === 'private' && /^[1-9]\d{0,4}$/.test(port);
    return isReached ? joinDialAddress({ host: address, port: Number(port) }) : [];
  });
  return [...new Set(found)].slice(0, ANNOUNCED_HOMES_MAX);
}

/**
 * Dials a home where it is known to answer, and else where its network says that homes are: it may have another address by
 * now. Its key tells it from the others.
 */
export function dialOrFind(
  look: (signal?: AbortSignal) => Promise<readonly string[]> = announcedWithAvahi,
): (grant: DeviceGrant, reachedAt: string, signal: AbortSignal) => Promise<DialledHome> {
  let lookedAt = Number.NEGATIVE_INFINITY;
  return async (grant, reachedAt, signal) => {
    try {
      return await dialHome(grant, reachedAt, signal);
    } catch (error) {
      const isTooSoon = performance.now() - lookedAt < LOOK_AGAIN_MS;
      if (error instanceof HomeRefusalError || signal.aborted || isTooSoon) throw error;
      lookedAt = performance.now();
      const known = [reachedAt, grant.at, ...(grant.also ?? [])];
      const [at, ...also] = (await look(signal)).filter((address) => !known.includes(address));
      if (at === undefined) throw error;
      return dialHome({ ...grant, at, also }, at, signal);
    }
  };
}
