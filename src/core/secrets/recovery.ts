import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { z } from 'zod';
import { type Said, said } from '../../shared/i18n/said.ts';
import { secretHistoryRowSchema } from '../../shared/records/secretsView.ts';
import { keepNames, makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import type { FreshAuthentication, SecretCustody, SecretRecoveryFiles } from '../host.ts';
import { missingConfirmation } from './missingConfirmation.ts';
import { ROOT_BYTES, RootKeys } from './sealing.ts';
import { commitSecretHome, type HomeCommit, readCustody, recoveredFolder, witnessOf } from './secretHome.ts';
import type { SecretsOwner } from './secretsOwner.ts';
import { SecretVault } from './secretVault.ts';
import { endedUseSchema, type RestoredUse, UseJournal } from './useJournal.ts';

const HEAD = Buffer.from('ambrovex-secrets-archive/1\n');
const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

const contentsSchema = z.object({
  format: z.literal(1),
  createdAt: z.int(),
  /** Which home it was made from. */
  sourceHome: z.string(),
  values: z.array(
    z.object({
      ref: z.string(),
      label: z.string(),
      discoverable: z.boolean(),
      environment: z.string().optional(),
      keptFor: z.enum(['sign-in', 'program', 'usage-report']).optional(),
      broughtFrom: z.string().optional(),
      /** As base64. */
      value: z.string(),
    }),
  ),
  history: z.array(secretHistoryRowSchema),
  /** The uses that are over, so that none runs again under its name. */
  ended: z.array(endedUseSchema).optional(),
});
export type RecoveryContents = z.infer<typeof contentsSchema>;

export interface RecoveryPair {
  readonly archive: Uint8Array;
  /** Independent of every other key, and kept apart from the archive. */
  readonly key: Uint8Array;
}

export function sealRecovery(contents: RecoveryContents): RecoveryPair {
  const key = randomBytes(ROOT_BYTES);
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce, { authTagLength: TAG_BYTES });
  cipher.setAAD(HEAD);
  const plain = Buffer.from(JSON.stringify(contents));
  const archive = Buffer.concat([HEAD, nonce, cipher.update(plain), cipher.final(), cipher.getAuthTag()]);
  plain.fill(0);
  const text = Buffer.from(`${key.toString('base64')}\n`);
  key.fill(0);
  return { archive, key: text };
}

/** What the two files hold; nothing where they don't belong together, or a single bit was changed. */
export function openRecovery({ archive, key }: RecoveryPair): RecoveryContents | undefined {
  const secret = Buffer.from(Buffer.from(key).toString('latin1').trim(), 'base64');
  const from = HEAD.length + NONCE_BYTES;
  const isArchive = HEAD.equals(archive.subarray(0, HEAD.length)) && archive.length > from + TAG_BYTES;
  if (!isArchive || secret.length !== ROOT_BYTES) return;
  let plain: Buffer | undefined;
  try {
    const decipher = createDecipheriv(CIPHER, secret, archive.subarray(HEAD.length, from), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAAD(HEAD);
    decipher.setAuthTag(archive.subarray(-TAG_BYTES));
    plain = decipher.update(archive.subarray(from, -TAG_BYTES));
    decipher.final();
    return contentsSchema.parse(JSON.parse(plain.toString('utf8')));
  } catch {
    return;
  } finally {
    plain?.fill(0);
    secret.fill(0);
  }
}

export type RestoreOutcome = 'restored' | 'invalid' | 'refused' | 'busy' | 'unavailable' | 'unknown';

export interface SecretRecoveryHost {
  readonly owner: SecretsOwner;
  readonly dir: string;
  readonly custody: SecretCustody | undefined;
  readonly authentication: FreshAuthentication | undefined;
  readonly files: SecretRecoveryFiles | undefined;
  readonly now: () => number;
}

/** The person's own copy of their secrets, for the day on which the system's store has lost their key. */
export class SecretRecovery {
  readonly #host: SecretRecoveryHost;

  constructor(host: SecretRecoveryHost) {
    this.#host = host;
  }

  /** Every value leaves in the archive, so the person is asked first, as for copying a single one. */
  async backUp(): Promise<Said> {
    const { owner, files, authentication, now } = this.#host;
    const opened = await owner.ready();
    if (typeof opened === 'string' || !files) return said('secretsWordsUnavailable');
    const missing = await missingConfirmation(authentication);
    if (missing) return missing;
    const { secrets } = opened;
    if (!(await secrets.confirmed('recovery', 'Save a copy of all your secrets.'))) {
      return said('secretsRecoveryCancelled');
    }
    const values = secrets.vault.entries().flatMap((entry) => {
      const one = secrets.vault.open(entry.ref);
      if (!one) return [];
      const { ref, label, discoverable, environment, keptFor, broughtFrom } = entry;
      const value = Buffer.from(one.value).toString('base64');
      one.value.fill(0);
      return { ref, label, discoverable, environment, keptFor, broughtFrom, value };
    });
    const pair = sealRecovery({
      ...{ format: 1, createdAt: now(), sourceHome: secrets.id, values },
      history: [...secrets.journal.history()].reverse(),
      ended: [...secrets.journal.ended()],
    });
    const saved = await files.save(pair.archive, pair.key).finally(() => pair.key.fill(0));
    if (saved === undefined) return said('secretsRecoveryCancelled');
    if (saved === 'saved') return said('secretsRecoverySaved');
    return said(saved === 'archive-only' ? 'secretsRecoveryHalfSaved' : 'secretsRecoveryNotSaved');
  }

  async restoreChosen(): Promise<Said> {
    const { files, authentication } = this.#host;
    // Said before anybody looks for the files: without a confirmation, nothing could come of them.
    const missing = await missingConfirmation(authentication);
    if (missing) return missing;
    const chosen = await files?.read();
    if (!chosen) return said('secretsRecoveryCancelled');
    const outcome = await this.restore(chosen);
    chosen.key.fill(0);
    const words = {
      restored: 'secretsRecoveryRestored',
      invalid: 'secretsRecoveryInvalid',
      refused: 'secretsRecoveryCancelled',
      busy: 'secretsRecoveryBusy',
      unavailable: 'secretsWordsUnavailable',
      unknown: 'secretsRecoveryUnknown',
    } as const;
    return said(words[outcome]);
  }

  /**
   * Builds a whole new set of secrets beside the present one, and selects it by one write to the system's store. Nothing
   * that stands is written over, and no saved decision or enrolled device comes along.
   */
  async restore(pair: RecoveryPair): Promise<RestoreOutcome> {
    const { owner, custody, authentication } = this.#host;
    const contents = openRecovery(pair);
    if (!contents) return 'invalid';
    if (!custody) return 'unavailable';
    const opened = owner.current;
    const isBusy = () =>
      opened !== undefined && (opened.requests.isRunning() || opened.secrets.hasUncollected());
    if (isBusy()) return 'busy';
    const isConfirmed = await authentication
      ?.confirm('recovery', 'Bring back your secrets from a saved copy.')
      .catch(() => false);
    if (!isConfirmed) return 'refused';
    const goOn = await opened?.requests.pauseForRecovery();
    try {
      // An approval was taken while the person was asked.
      if (isBusy()) return 'busy';
      const outcome = await this.#replace(custody, contents, opened?.secrets.journal.ended() ?? []);
      if (outcome === 'committed' || outcome === 'unknown') owner.letGo();
      if (outcome === 'committed') return 'restored';
      return outcome === 'unknown' ? 'unknown' : 'unavailable';
    } finally {
      goOn?.();
    }
  }

  async #replace(
    custody: SecretCustody,
    contents: RecoveryContents,
    ended: readonly RestoredUse[],
  ): Promise<HomeCommit> {
    const { dir } = this.#host;
    const seen = await readCustody(custody, 'root');
    const witness = witnessOf(seen);
    if (seen.kind === 'value') seen.bytes.fill(0);
    if (!witness) return seen.kind === 'locked' ? 'locked' : 'unavailable';
    const generation = randomUUID();
    const folder = recoveredFolder(dir, generation);
    const root = randomBytes(ROOT_BYTES);
    const dispose = () => rmSync(folder, { recursive: true, force: true });
    try {
      stage(folder, root, { ...contents, ended: [...(contents.ended ?? []), ...ended] });
      // The store must never name a folder that a power cut takes away.
      for (const holder of [dirname(folder), dir]) keepNames(holder);
    } catch {
      // Its words could quote what was being written.
      console.error('[secrets] A saved copy could not be laid out in the data folder.');
      try {
        dispose();
      } catch {
        // What stands in its place isn't the app's.
      }
      root.fill(0);
      return 'unavailable';
    }
    const outcome = await commitSecretHome(custody, witness, { generation, root });
    root.fill(0);
    if (outcome !== 'committed' && outcome !== 'unknown') dispose();
    return outcome;
  }
}

function stage(
  folder: string,
  root: Uint8Array,
  { values, history, ended, createdAt }: RecoveryContents,
): void {
  makeOwnerOnlyFolder(folder);
  const keys = new RootKeys(root);
  const vault = new SecretVault(folder, keys);
  for (const { ref, value, ...facts } of values) {
    const bytes = Buffer.from(value, 'base64');
    vault.keep(vault.stage(ref, facts, bytes));
    bytes.fill(0);
  }
  const recoveredFrom = new Date(createdAt).toISOString();
  UseJournal.begin(
    folder,
    keys,
    history.map((row) => ({ ...row, recoveredFrom })),
    ended ?? [],
  );
  keys.clear();
}
