// Waits for the app on a Mac.

import { z } from 'zod';
import type { HostKeychain, HostKeychainFailure, HostKeychainOutcome } from '../../../core/host.ts';
import { mayNotAsk } from './darwinKeychain.ts';

export const keychainRequestSchema = z.strictObject({
  operation: z.enum(['find', 'read', 'unlock']),
  query: z.strictObject({
    service: z.string(),
    account: z.string().exactOptional(),
    interactive: z.boolean(),
  }),
});
export type KeychainRequest = Readonly<z.infer<typeof keychainRequestSchema>>;

const failureSchema = z.strictObject({
  outcome: z.literal('failed'),
  code: z.int().exactOptional(),
  message: z.string(),
});
const absentSchema = z.strictObject({ outcome: z.literal('absent') });

/** What a child may answer to each operation. */
export const KEYCHAIN_ANSWERS = {
  find: z.union([
    z.strictObject({
      outcome: z.literal('found'),
      modifiedAt: z.string().exactOptional(),
      locked: z.boolean().exactOptional(),
      account: z.string().exactOptional(),
    }),
    absentSchema,
    failureSchema,
  ]),
  read: z.union([
    z.strictObject({ outcome: z.literal('value'), value: z.string() }),
    absentSchema,
    failureSchema,
  ]),
  unlock: z.union([z.strictObject({ outcome: z.literal('unlocked') }), failureSchema]),
} as const;

/** Answers the one request of a child. What isn't one touches nothing of the system. */
export async function answerKeychainRequest(
  keychain: Required<HostKeychain>,
  text: string,
): Promise<HostKeychainOutcome> {
  const request = requestIn(text);
  if (!request) {
    return {
      outcome: 'failed',
      message: 'This is no request to the keychain.',
    } satisfies HostKeychainFailure;
  }
  const { operation, query } = request;
  if (operation === 'find') return keychain.findGenericPassword(query);
  if (operation === 'read') return keychain.readGenericPassword(query);
  return query.interactive ? keychain.unlockKeychain(query) : mayNotAsk();
}

function requestIn(text: string): KeychainRequest | undefined {
  try {
    return keychainRequestSchema.parse(JSON.parse(text));
  } catch {
    return;
  }
}
