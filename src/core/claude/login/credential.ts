import { createHash } from 'node:crypto';
import { z } from 'zod';

/** All that is ever taken from a saved login: never its refresh token or that token's date. */
export interface ClaudeQuotaAuth {
  readonly accessToken: string;
  /** In milliseconds. */
  readonly expiresAt?: number;
}

const credentialSchema = z.object({
  claudeAiOauth: z
    .object({ accessToken: z.string().min(1), expiresAt: z.number().optional().catch(undefined) })
    .optional()
    .catch(undefined),
});

/** The login in a credential's text, or nothing when it holds none; throws when it is no credential at all. */
export function parseCredential(text: string): ClaudeQuotaAuth | undefined {
  const { claudeAiOauth: login } = credentialSchema.parse(JSON.parse(text));
  if (login === undefined) return undefined;
  const { accessToken, expiresAt } = login;
  return { accessToken, ...(expiresAt === undefined ? {} : { expiresAt }) };
}

/** Tells two credentials apart without keeping either; it never leaves the process. */
export function credentialMarker(auth: ClaudeQuotaAuth | undefined): string | undefined {
  if (auth === undefined) return undefined;
  return createHash('sha256')
    .update(`${auth.accessToken}:${auth.expiresAt ?? ''}`)
    .digest('hex');
}
