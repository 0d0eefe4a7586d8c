/*
 * Signs the app out of a code host asked for by name. One lookup over the current sign-ins serves
 * both the request and its trail, and no request is built when it finds nothing.
 */
import { z } from 'zod';
import type { ForgesView } from '../records/forges.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

export const forgeActions = {
  'forge-sign-out': actionLine({
    area: 'integrations',
    tier: 'own-words',
    line: "Forgets the app's sign-in to a code host. To use it again, the captain signs in again.",
    change: 'amx:forges:sign-out',
    current: 'amx:forges:view',
    value: z.strictObject({ host: z.string().min(1).describe('The name of the host, such as github.com.') }),
    toRequest({ host }, { signIns }) {
      const found = find(host, signIns);
      if (found) return [found.host];
      // With no sign-ins the joined text is empty, so the error says "none".
      const hosts = signIns.map((one) => one.host).join(', ') || 'none';
      throw new Error(`No sign-in to ${host}. Signed in: ${hosts}.`);
    },
    readValue: ({ signIns }) => signIns.map(({ host, login, state }) => ({ host, login, state })),
    trailOf: ([host], _result, { signIns }) => find(host, signIns) && { host },
    done: ({ host }) => `signed out of ${host}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function find(host: string, signIns: ForgesView['signIns']) {
  // Only the asked name is lower-cased: GitHub.com finds a row kept as github.com, and the request
  // then sends the row's spelling.
  return signIns.find((one) => one.host === host.toLowerCase());
}
