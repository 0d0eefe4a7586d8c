// Waits for the app on a Mac: nobody could run these calls there yet.

import { once } from 'node:events';
import { isAbsolute } from 'node:path';
import { Worker } from 'node:worker_threads';
import type { DarwinCustodyApi } from '../secrets/darwinCustody.ts';
import { type DarwinKeychainApi, KEYCHAIN_STATUS } from './darwinKeychain.ts';
import { type FoundItem, loadSecurityFunctions, SecurityFramework } from './securityFramework.ts';

const UNLOCKED_FLAG = 1;
const NO_SUCH_KEYCHAIN = -25_294;
const BAD_ARGUMENT = -50;

export type KeychainFileStatus = 'absent' | 'locked' | 'unlocked' | 'unknown';

export interface DarwinBinding extends DarwinKeychainApi {
  keychainStatus(path: string): KeychainFileStatus;
  /** Has the system ask for the password of one keychain file, and answers the status. */
  unlockKeychain(path: string): number;
}

/** Nothing on any other system, or where the framework can't be loaded. */
export function loadDarwinKeychainApi(): DarwinBinding | undefined {
  const functions = loadSecurityFunctions();
  return functions && darwinKeychainApi(new SecurityFramework(functions));
}

export function loadDarwinCustodyApi(
  keychainPath: string,
  readOffThread: DarwinCustodyApi['readOffThread'] = readingThread(keychainPath),
): DarwinCustodyApi | undefined {
  const functions = loadSecurityFunctions();
  return functions && darwinCustodyApi(new SecurityFramework(functions), keychainPath, readOffThread);
}

export function darwinKeychainApi(framework: SecurityFramework): DarwinBinding {
  const withItem = <Result>(found: FoundItem, look: (item: bigint) => Result): Result | undefined => {
    if (found.item === undefined) return undefined;
    try {
      return look(found.item);
    } finally {
      framework.release(found.item);
    }
  };
  return {
    setUserInteractionAllowed: (allowed) => void framework.allowInteraction(allowed),
    words: (status) => framework.words(status),
    presence: (service, account) => {
      const found = framework.find(null, service, account, false);
      const facts = withItem(found, (item) => ({
        ...framework.attributes(item),
        ...holderOf(framework, item),
      }));
      return { status: found.status, ...facts };
    },
    readGenericPassword: (service, account) => {
      const found = framework.find(null, service, account, true);
      const value = withItem(found, () => found.bytes?.toString('utf8'));
      found.bytes?.fill(0);
      return { status: found.status, ...(value !== undefined && { value }) };
    },
    claudeItemTrustsAppleTool: (service, account) => {
      framework.allowInteraction(false);
      const found = framework.find(null, service, account, false);
      return withItem(found, (item) => framework.trustsAppleTool(item)) ?? false;
    },
    keychainStatus: (path) => {
      if (framework.allowInteraction(false) !== KEYCHAIN_STATUS.done) return 'unknown';
      const { keychain } = framework.open(path);
      if (keychain === undefined) return 'unknown';
      const { status, flags } = framework.flags(keychain);
      framework.release(keychain);
      if (status === NO_SUCH_KEYCHAIN) return 'absent';
      if (status !== KEYCHAIN_STATUS.done) return 'unknown';
      return (flags & UNLOCKED_FLAG) === 0 ? 'locked' : 'unlocked';
    },
    unlockKeychain: (path) => {
      if (!isAbsolute(path) || !/\.keychain(?:-db)?$/.test(path)) return BAD_ARGUMENT;
      framework.allowInteraction(true);
      const { status, keychain } = framework.open(path);
      if (keychain === undefined) return status || BAD_ARGUMENT;
      const unlocked = framework.unlock(keychain);
      framework.release(keychain);
      return unlocked;
    },
  };
}

/** Every call is aimed at the one keychain file, never at wherever the system would look by itself. */
export function darwinCustodyApi(
  framework: SecurityFramework,
  keychainPath: string,
  readOffThread: DarwinCustodyApi['readOffThread'],
): DarwinCustodyApi {
  const within = <Result>(work: (keychain: bigint) => Result): Result => {
    const { status, keychain } = framework.open(keychainPath);
    if (keychain === undefined) throw new Error(`The login keychain did not open (${status}).`);
    try {
      return work(keychain);
    } finally {
      framework.release(keychain);
    }
  };
  return {
    setUserInteractionAllowed: (allowed) => {
      if (framework.allowInteraction(allowed) !== KEYCHAIN_STATUS.done) {
        throw new Error('The keychain does not say whether it would ask.');
      }
    },
    read: (service, account) =>
      within((keychain) => {
        const { item, ...found } = framework.find(keychain, service, account, true);
        if (item !== undefined) framework.release(item);
        return found;
      }),
    readOffThread,
    write: (service, account, bytes) =>
      within((keychain) => {
        const { status, item } = framework.find(keychain, service, account, false);
        if (status === KEYCHAIN_STATUS.notFound) return framework.add(keychain, service, account, bytes);
        if (item === undefined) return status;
        const written = framework.replace(item, bytes);
        framework.release(item);
        return written;
      }),
    remove: (service, account) =>
      within((keychain) => {
        const { status, item } = framework.find(keychain, service, account, false);
        if (item === undefined) return status;
        const removed = framework.remove(item);
        framework.release(item);
        return removed;
      }),
  };
}

function readingThread(path: string): DarwinCustodyApi['readOffThread'] {
  return async (service, slot) => {
    const workerData = { path, service, slot };
    const worker = new Worker(new URL('./custodyReadThread.ts', import.meta.url), { workerData });
    const [answer] = await once(worker, 'message');
    return answer;
  };
}

function holderOf(framework: SecurityFramework, item: bigint) {
  const keychain = framework.keychainOf(item);
  if (keychain === undefined) return {};
  const { status, flags } = framework.flags(keychain);
  const path = framework.pathOf(keychain);
  framework.release(keychain);
  return {
    ...(status === KEYCHAIN_STATUS.done && { locked: (flags & UNLOCKED_FLAG) === 0 }),
    ...(path !== undefined && { keychain: path }),
  };
}
