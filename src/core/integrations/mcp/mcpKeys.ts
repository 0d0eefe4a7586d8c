import { integrationMcpSecretsLocked, integrationMcpSecretsNone } from '../../../shared/i18n/messages.ts';
import type { AppKeys } from '../../secrets/contract.ts';
import { IntegrationRefusal } from '../integrationBinding.ts';
import { keysNamedIn, type McpRuns, withKeptKeys, withKeys } from './mcpRuns.ts';

/** Keeps the keys that a server's line holds in Secrets, and answers the line as it is saved. When it fails, nothing stays kept. */
export async function keepLineKeys(
  keys: AppKeys,
  { name, runs }: { readonly name: string; readonly runs: McpRuns },
  /** Hears of each key before the next is kept. */
  hears: (ref: string) => void,
): Promise<McpRuns> {
  const kept: string[] = [];
  try {
    return await withKeptKeys(runs, async (value) => {
      const ref = await keepKey(keys, name, value, { keptFor: 'program' });
      kept.push(ref);
      hears(ref);
      return ref;
    });
  } catch (error) {
    await forgetKeys(keys, kept);
    throw error;
  }
}

/** Throws, in words for the captain, where Secrets can't keep it. */
export async function keepKey(
  keys: AppKeys,
  label: string,
  value: string,
  how: Parameters<AppKeys['keepHidden']>[2],
): Promise<string> {
  if (!keys.offered()) throw new Error(integrationMcpSecretsNone());
  const ref = await keys.keepHidden(label, value, how);
  if (ref === undefined) throw new Error(integrationMcpSecretsLocked());
  return ref;
}

/** The line as it runs. Each key comes out of Secrets for this one start, which the history tells. */
export async function openLineKeys(keys: AppKeys, name: string, runs: McpRuns): Promise<McpRuns> {
  const refs = keysNamedIn(runs);
  if (refs.length === 0) return runs;
  // Whatever the file says, it gets at nothing that is kept for somebody else.
  const own = new Set(await keys.programKeys());
  const values = new Map<string, string>();
  for (const ref of refs) {
    const value = own.has(ref) ? await readKey(keys, ref, name) : undefined;
    if (value === undefined) throw new IntegrationRefusal(`Secrets can't give out the key of ${name} now.`);
    values.set(ref, value);
  }
  return withKeys(runs, values);
}

/** The value; nothing where it is gone, or Secrets is locked. */
export async function readKey(keys: AppKeys, ref: string, purpose: string): Promise<string | undefined> {
  const released = await keys.release(ref, purpose);
  return released.kind === 'value' ? textOf(released.bytes) : undefined;
}

/** Takes a released value over: its bytes are gone afterwards. */
export function textOf(bytes: Uint8Array): string {
  const value = Buffer.from(bytes).toString('utf8');
  bytes.fill(0);
  return value;
}

/** False while Secrets is locked: then some are still there. */
export async function forgetKeys(keys: AppKeys, refs: readonly string[]): Promise<boolean> {
  let areGone = true;
  for (const ref of refs) areGone = (await keys.forgetHidden(ref)) && areGone;
  return areGone;
}

/** Only those that Secrets still keeps for programs; while it can't list them, none. False then, as above. */
export async function forgetLineKeys(keys: AppKeys, refs: readonly string[]): Promise<boolean> {
  const own = await keys.programKeys();
  if (own === undefined) return false;
  return forgetKeys(
    keys,
    refs.filter((ref) => own.includes(ref)),
  );
}
