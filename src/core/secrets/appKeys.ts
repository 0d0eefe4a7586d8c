/*
 * Stores secrets for the app's own services and gives their bytes back without a prompt. Each
 * operation first waits for the owner, which answers with a reason where the secrets can't be
 * reached: those in `LATER` mean try again, and others count as nothing being there. `isKept`
 * tells the app's own entries from those saved by hand, so a caller can't read or replace the
 * latter through here.
 */
import { randomUUID } from 'node:crypto';
import type { SecretEntry } from '../../shared/records/secretsView.ts';
import type { AppKeys, ReleasedKey } from './contract.ts';
import { newReference } from './newReference.ts';
import { intentKey } from './secretRequests.ts';
import type { NotReady, SecretsOwner } from './secretsOwner.ts';

/** Not now, but the key is still there. */
const LATER: ReadonlySet<NotReady> = new Set(['locked', 'unavailable']);

/** The keys that the app keeps for its own services. The person gave each to the app itself, so no use asks them again. */
export function appKeysOf(owner: SecretsOwner, now: () => number): AppKeys {
  return {
    offered: () => owner.isOffered,
    keepHidden: async (label, value, { keptFor, replaces }) => {
      const opened = await owner.ready(true);
      if (typeof opened === 'string') return;
      const { secrets } = opened;
      // A function, so the vault is looked at when `put` calls it and not before.
      const place = () => {
        const before = replaces === undefined ? undefined : secrets.vault.entry(replaces);
        // What the captain saved by hand is never written over.
        if (before && !isKept(before)) return;
        // A given reference stays the same even where no entry is left under it.
        return replaces ?? newReference(label, secrets.takenReferences());
      };
      const bytes = typeof value === 'string' ? Buffer.from(value) : value;
      try {
        const saved = await secrets.put(place, { label, keptFor, discoverable: false }, bytes);
        return typeof saved === 'string' ? undefined : saved.ref;
      } finally {
        // Only the copy made here is wiped. Bytes that came in as bytes are the caller's, who may
        // still need them.
        if (typeof value === 'string') bytes.fill(0);
      }
    },
    forgetHidden: async (ref) => {
      const opened = await owner.ready();
      // 'locked' gives false, so the caller knows to try again later.
      if (typeof opened === 'string') return !LATER.has(opened);
      await opened.secrets.forget(ref, isKept);
      return true;
    },
    programKeys: async () => {
      const opened = await owner.ready();
      // Undefined means that it can't be told now; an empty list means that there are none.
      if (typeof opened === 'string') return LATER.has(opened) ? undefined : [];
      const entries = opened.secrets.vault.entries();
      return entries.filter(({ keptFor }) => keptFor === 'program').map(({ ref }) => ref);
    },
    release: async (ref, purpose, reason = ''): Promise<ReleasedKey> => {
      const opened = await owner.ready();
      if (typeof opened === 'string') return { kind: LATER.has(opened) ? 'locked' : 'gone' };
      const { vault, journal } = opened.secrets;
      // An entry saved by hand is never opened here and reads as 'gone', just like a missing one.
      const secret = isKept(vault.entry(ref)) ? vault.open(ref) : undefined;
      if (!secret) return { kind: 'gone' };
      const request = randomUUID();
      try {
        journal.note({
          ...{ request, intent: intentKey({ id: request }), program: purpose, secrets: [ref], reason },
          ...{ requestedAt: now(), state: 'completed', approval: 'sign-in' },
        });
      } catch {
        // A full disk must not read as a lost sign-in.
        console.error("[secrets] A use of one of the app's own keys could not be written down.");
      }
      return { kind: 'value', bytes: secret.value };
    },
  };
}

function isKept(entry: SecretEntry | undefined): boolean {
  return entry?.keptFor !== undefined;
}
