import { randomBytes, randomUUID } from 'node:crypto';
import {
  customApiDraftGone,
  customApiNotChecked,
  customApiOnlyCustom,
} from '../../../shared/i18n/messages.ts';
import { isCustomApiProvider } from '../../../shared/providers.ts';
import type { AccountRecord } from '../../../shared/records/account.ts';
import type {
  CheckedDraft,
  CustomApiDraft,
  CustomApiView,
  CustomCertificates,
  CustomFileConnection,
  CustomListedModel,
  PreparedConnection,
} from '../../../shared/records/customApi.ts';
import { type Resolver, resolveBySystem } from '../../common/checkedLookup.ts';
import { reviewCustomApiCertificates } from '../../pi/customApi/certificates.ts';
import { CustomApiError } from '../../pi/customApi/customApiError.ts';
import { transportOptions } from '../../pi/customApi/modelCheck.ts';
import { listCustomApiModels } from '../../pi/customApi/modelList.ts';
import { createCustomApiTransport } from '../../pi/customApi/transport.ts';
import type { AccountRef } from '../accountBackend.ts';
import { type CheckFailures, checkPass } from './checkPass.ts';
import type { CustomApiBackend } from './customApiBackend.ts';
import { Drafts } from './drafts.ts';
import { followDefinition } from './followDefinition.ts';
import { isChecked, isUsable, type SavedConnection } from './savedConnection.ts';

export interface CustomConnectionsOptions {
  readonly backend: Pick<CustomApiBackend, 'connection' | 'save' | 'settled' | 'onLogout'>;
  readonly accounts: {
    list(): readonly AccountRecord[];
    get(accountId: string): AccountRecord | undefined;
    refOf(account: Pick<AccountRecord, 'id' | 'providerId'>): AccountRef;
    /** Puts a connection on record whose store is written by `write`. */
    keep(account: Pick<AccountRecord, 'id' | 'providerId' | 'label' | 'enabled'>, write: () => void): void;
    rename(accountId: string, label: string): void;
    setEnabled(accountId: string, enabled: boolean): void;
    /** What the account offers may have changed. */
    noteModelList(accountId: string): void;
  };
  readonly resolve?: Resolver;
}

/** The person's own model servers: their drafts, their checks, and what their connection file says of them. */
export class CustomConnections {
  readonly #options: CustomConnectionsOptions;
  readonly #drafts: Drafts;
  /** The newest check pass of each connection or draft. */
  readonly #passes = new Map<string, AbortController>();
  readonly #failures = new Map<string, CheckFailures>();
  /** By entry, as last read; null where none is chosen. */
  #file: readonly CustomFileConnection[] | null = null;

  constructor(options: CustomConnectionsOptions) {
    this.#options = options;
    this.#drafts = new Drafts(options.resolve ?? resolveBySystem);
    options.backend.onLogout = (accountId) => this.#endPass(accountId, 'closed');
  }

  views(): readonly CustomApiView[] {
    return this.#accounts().flatMap((account) => this.#viewOf(account) ?? []);
  }

  /** Whether an enabled connection's model passed its check. */
  checked(accountId: string, modelId: string): boolean {
    const connection = this.#connectionOf(accountId);
    const model = connection?.input.models.find(({ id }) => id === modelId);
    return connection !== undefined && model !== undefined && isChecked(connection, model);
  }

  unchecked(accountId: string): readonly string[] {
    const connection = this.#connectionOf(accountId);
    if (!connection) return [];
    return connection.input.models.flatMap((model) => (isChecked(connection, model) ? [] : model.id));
  }

  prepare(draft: CustomApiDraft): Promise<PreparedConnection> {
    return this.#drafts.prepare(draft, draft.replaces ? this.#connectionOf(draft.replaces) : undefined);
  }

  /** The models that a draft's server lists. */
  async listModels(draftId: string): Promise<readonly CustomListedModel[]> {
    const { connection } = this.#draft(draftId);
    const transport = createCustomApiTransport(transportOptions(connection.input, 'check'));
    try {
      return await listCustomApiModels(transport);
    } finally {
      transport.close();
    }
  }

  /** A chosen file's certificates, for a server on a private network. */
  review(destination: string, pem: string): CustomCertificates {
    return { destination, certificates: [...reviewCustomApiCertificates(pem)] };
  }

  /** Checks a draft's models, so that it can be saved ready for work. */
  async check(draftId: string): Promise<CheckedDraft> {
    const { connection, replaces } = this.#draft(draftId);
    const proofs = { ...connection.proofs };
    const failures = await this.#pass(draftId, { ...connection, proofs }, undefined, (modelId, proof) => {
      proofs[modelId] = proof;
      this.#drafts.set(draftId, { connection: { ...connection, proofs }, replaces });
    });
    const checked = { ...connection, proofs };
    return {
      models: connection.input.models.map((model) => ({
        id: model.id,
        checked: isChecked(checked, model),
        failure: failures.get(model.id),
      })),
    };
  }

  /** The account that a draft would take the place of. */
  replacement(draftId: string): string | undefined {
    return this.#draft(draftId).replaces;
  }

  /** Makes an account of a draft, or puts it in the place of the one that it was made from. */
  async save(draftId: string, paused: boolean): Promise<string> {
    const { connection, replaces } = this.#draft(draftId);
    if (!paused && !isUsable(connection)) throw new Error(customApiNotChecked());
    const { accounts, backend } = this.#options;
    const { label, file } = connection.input;
    const entry = this.#file?.find(({ name }) => name === file);
    // The file may have changed while the form was open. What it says now isn't what the person approved.
    const saved = file === undefined || !this.#file ? connection : followDefinition(connection, entry);
    const there = replaces === undefined ? undefined : accounts.get(replaces);
    const id = there?.id ?? randomUUID();
    const providerId = there?.providerId ?? `zw-custom-${randomBytes(8).toString('hex')}`;
    const ref = accounts.refOf({ id, providerId });
    this.#endPass(id, 'cancelled');
    this.#endPass(draftId, 'cancelled');
    this.#failures.delete(id);
    if (there) {
      // Nothing goes on to the old server, and nothing begins on the new one before it is enabled.
      accounts.setEnabled(id, false);
      await backend.settled(id);
      try {
        backend.save(ref, saved);
      } catch (error) {
        accounts.setEnabled(id, there.enabled);
        throw error;
      }
      accounts.rename(id, label);
      accounts.setEnabled(id, !paused);
      accounts.noteModelList(id);
    } else {
      accounts.keep({ id, providerId, label, enabled: !paused }, () => backend.save(ref, saved));
    }
    this.#drafts.delete(draftId);
    return id;
  }

  /** One fresh check of a saved connection's models, or of those that are named. */
  async recheck(accountId: string, only?: readonly string[]): Promise<CustomApiView> {
    const connection = this.#connectionOf(accountId);
    if (!connection) throw new Error(customApiOnlyCustom());
    await this.#recheck(accountId, connection, only);
    const account = this.#options.accounts.get(accountId);
    const view = account && this.#viewOf(account);
    if (!view) throw new CustomApiError('closed');
    return view;
  }

  /**
   * Follows what the connection file says now; nothing when none is chosen. Answers a promise for each connection that
   * this changes, which settles when its checks are through.
   */
  applyFile(read: readonly CustomFileConnection[] | null): readonly Promise<void>[] {
    this.#file = read;
    return this.#accounts().flatMap((account) => {
      const connection = this.#connectionOf(account.id);
      const name = connection?.input.file;
      if (!connection || name === undefined) return [];
      const entry = read?.find((one) => one.name === name);
      const next = read === null ? released(connection) : followDefinition(connection, entry);
      return next === connection ? [] : this.#follow(account, connection, next);
    });
  }

  /** Ends the checks that run. */
  close(): void {
    for (const key of this.#passes.keys()) this.#endPass(key, 'closed');
  }

  async #follow(account: AccountRecord, before: SavedConnection, next: SavedConnection): Promise<void> {
    const { backend, accounts } = this.#options;
    backend.save(accounts.refOf(account), next);
    if (next.input.label !== before.input.label) accounts.rename(account.id, next.input.label);
    accounts.noteModelList(account.id);
    // What the person saved unchecked waits for their own check.
    const stale = next.input.models.filter((model, place) => {
      const was = before.input.models[place];
      return was !== undefined && isChecked(before, was) && !isChecked(next, model);
    });
    if (!account.enabled || next.held || stale.length === 0) return;
    await this.#recheck(
      account.id,
      next,
      stale.map(({ id }) => id),
    ).catch(() => {
      // A newer pass took over.
    });
  }

  async #recheck(
    accountId: string,
    connection: SavedConnection,
    only: readonly string[] | undefined,
  ): Promise<void> {
    const { backend, accounts } = this.#options;
    const failures = await this.#pass(accountId, connection, only, (modelId, proof) => {
      const account = accounts.get(accountId);
      const current = this.#connectionOf(accountId);
      if (!account || !current) throw new CustomApiError('closed');
      backend.save(accounts.refOf(account), {
        ...current,
        proofs: { ...current.proofs, [modelId]: proof },
      });
    });
    this.#failures.set(accountId, failures);
    if (accounts.get(accountId)) accounts.noteModelList(accountId);
  }

  /** A newer pass calls the one before it off. */
  async #pass(
    key: string,
    connection: SavedConnection,
    only: readonly string[] | undefined,
    prove: Parameters<typeof checkPass>[1]['prove'],
  ): Promise<CheckFailures> {
    this.#endPass(key, 'cancelled');
    const pass = new AbortController();
    this.#passes.set(key, pass);
    try {
      return await checkPass(connection, { only, signal: pass.signal, prove });
    } finally {
      if (this.#passes.get(key) === pass) this.#passes.delete(key);
    }
  }

  #endPass(key: string, why: 'cancelled' | 'closed'): void {
    this.#passes.get(key)?.abort(new CustomApiError(why));
  }

  #accounts(): readonly AccountRecord[] {
    return this.#options.accounts.list().filter(({ providerId }) => isCustomApiProvider(providerId));
  }

  #connectionOf(accountId: string): SavedConnection | undefined {
    const { accounts, backend } = this.#options;
    const account = accounts.get(accountId);
    if (!account || !isCustomApiProvider(account.providerId)) return undefined;
    return backend.connection(accounts.refOf(account));
  }

  #draft(draftId: string) {
    const draft = this.#drafts.get(draftId);
    if (!draft) throw new Error(customApiDraftGone());
    return draft;
  }

  #viewOf({ id, providerId, label, enabled }: AccountRecord): CustomApiView | undefined {
    const connection = this.#connectionOf(id);
    if (!connection) return undefined;
    const { input, proofs, held = 'current' } = connection;
    const { credential, headers, models, file, ...shown } = input;
    const failures = this.#failures.get(id);
    return {
      ...shown,
      accountId: id,
      providerId,
      label,
      enabled,
      credential:
        credential.kind === 'command'
          ? { kind: 'command', ...credential.settings }
          : { kind: credential.kind },
      headers: headers.map(({ name, value, secret }) => (secret ? { name, secret } : { name, value })),
      models: models.map((model) => ({
        ...model,
        checked: isChecked(connection, model),
        readsPictures: proofs[model.id]?.readsPictures,
        failure: failures?.get(model.id),
      })),
      ...(file && { file: { name: file, state: held } }),
    };
  }
}

function released(connection: SavedConnection): SavedConnection {
  const { held, ...free } = connection;
  return held === undefined ? connection : free;
}
