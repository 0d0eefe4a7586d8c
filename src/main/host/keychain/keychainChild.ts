// Waits for the app on a Mac: the program of the child that answers one request to the keychain.

import { execFile } from 'node:child_process';
import { loadDarwinKeychainApi } from './darwinBinding.ts';
import { createDarwinKeychain, KEYCHAIN_STATUS, type KeychainHelpers } from './darwinKeychain.ts';
import { answerKeychainRequest } from './keychainRequest.ts';

const APPLE_READ_MS = 10_000;

/** Apple's own command is trusted by the items that it wrote, so its read opens no dialog. */
const appleRead: KeychainHelpers['appleRead'] = (service, account) =>
  new Promise((resolve) => {
    const whose = account === undefined ? [] : ['-a', account];
    const args = ['find-generic-password', '-s', service, ...whose, '-w'];
    execFile('/usr/bin/security', args, { timeout: APPLE_READ_MS }, (error, printed) => {
      resolve(error ? 'incomplete' : { kind: 'value', value: printed.replace(/\n$/, '') });
    });
  });

// Whoever starts this by hand has no channel, and gets nothing.
if (process.send) {
  const api = loadDarwinKeychainApi();
  const unlock = async (path: string) => api?.unlockKeychain(path) ?? KEYCHAIN_STATUS.mayNotAsk;
  const keychain = createDarwinKeychain(api, { unlock, appleRead });
  process.send(await answerKeychainRequest(keychain, process.argv[2] ?? ''), () => process.exit(0));
}
