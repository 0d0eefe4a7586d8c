/*
 * Maps a provider id to the function that reads its allowance, so that callers need not know the
 * vendors apart. The readers that depend on the environment are bound to it once, when the lookup
 * is built.
 */
import {
  CLAUDE_PROVIDER_ID,
  CODEX_PROVIDER_ID,
  OPENCODE_GO_PROVIDER_ID,
  providerOf,
  XAI_PROVIDER_ID,
} from '../../../shared/providers.ts';
import { readClaudeUsage } from './claude.ts';
import { readCodexUsage } from './codex.ts';
import { fetchGrokQuota } from './grok.ts';
import { readOpenCodeGoUsage } from './openCodeGo.ts';
import { notMeasured } from './unmeasured.ts';
import type { VendorReader } from './vendorReading.ts';

/** The reader of a provider's allowance, by the provider's id in sessions. */
export function vendorReaders(
  env: Readonly<Record<string, string | undefined>>,
): (providerId: string) => VendorReader {
  const readers: ReadonlyMap<string, VendorReader> = new Map([
    [CODEX_PROVIDER_ID, readCodexUsage],
    [CLAUDE_PROVIDER_ID, readClaudeUsage(env)],
    [XAI_PROVIDER_ID, fetchGrokQuota],
    [OPENCODE_GO_PROVIDER_ID, readOpenCodeGoUsage(env)],
  ]);
  // An unlisted provider gets a reader that sends no request and reports not measured, under its
  // known name or else its bare id.
  return (providerId) =>
    readers.get(providerId) ?? (async () => notMeasured(providerOf(providerId)?.name ?? providerId));
}
