import { join } from 'node:path';
import { customApiChangeInSettings, customApiNotChecked } from '../../../shared/i18n/messages.ts';
import { CustomApiClient } from '../../pi/customApi/client.ts';
import { setCustomCompaction } from '../../pi/customCompaction.ts';
import { createModelRuntime, type ModelRuntime } from '../../pi/modelRuntime.ts';
import type { AccountBackend, AccountRef, CredentialHealth, RenewalOutcome } from '../accountBackend.ts';
import type { AccountBinding, OfferedModel } from '../accountReader.ts';
import { isUsable, readConnection, type SavedConnection, writeConnection } from './savedConnection.ts';

interface Live {
  readonly connection: SavedConnection;
  readonly client: CustomApiClient;
  readonly runtime: Promise<ModelRuntime>;
}

/** The accounts that are servers of the person's own. Each keeps its connection, and the key in it, in its own folder. */
export class CustomApiBackend implements AccountBackend {
  readonly id = 'custom-api';
  readonly #connections = new Map<string, SavedConnection>();
  /** By account, the newest last: sessions go on with the connection that they began with. */
  readonly #live = new Map<string, readonly Live[]>();

  /** Called before anything of a connection that is disconnected goes: a late check would write its key anew. */
  onLogout: (accountId: string) => void = () => {};

  authTypes = () => [];

  async login(): Promise<never> {
    throw new Error(customApiChangeInSettings());
  }

  async logout({ accountId, providerId }: AccountRef): Promise<undefined> {
    this.onLogout(accountId);
    await this.settled(accountId);
    this.#connections.delete(accountId);
    setCustomCompaction(providerId, []);
  }

  async health(account: AccountRef): Promise<CredentialHealth> {
    const connection = this.connection(account);
    return connection ? { state: 'healthy', authType: 'api_key' } : { state: 'degraded', reason: 'unknown' };
  }

  async renew(): Promise<RenewalOutcome> {
    return { outcome: 'unsupported' };
  }

  binding({ dir }: AccountRef): AccountBinding {
    return { via: 'pi-runtime', authPath: join(dir, 'auth.json'), modelsPath: join(dir, 'models.json') };
  }

  /** Closes the connection: whatever still runs on it ends, and nothing is sent any more. */
  async settled(accountId: string): Promise<void> {
    const live = this.#live.get(accountId) ?? [];
    this.#live.delete(accountId);
    for (const { client } of live) client.close();
    await Promise.all(live.map(async ({ runtime }) => (await runtime.catch(() => undefined))?.dispose()));
  }

  /** Nothing for one whose file can't be read. */
  connection(account: AccountRef): SavedConnection | undefined {
    const known = this.#connections.get(account.accountId);
    if (known) return known;
    try {
      const connection = readConnection(account.dir);
      this.#take(account, connection);
      return connection;
    } catch {
      return undefined;
    }
  }

  /** Sessions that begin from now on use what was saved; those that run go on with what they began with. */
  save(account: AccountRef, connection: SavedConnection): void {
    writeConnection(account.dir, connection);
    this.#take(account, connection);
  }

  /** The models that are offered for work: all of a connection's, or none. */
  modelsOf(account: AccountRef): readonly OfferedModel[] {
    const connection = this.connection(account);
    if (!connection || !isUsable(connection)) return [];
    return connection.input.models.map(({ id, name = id }) => ({
      provider: account.providerId,
      id,
      name,
      readsPictures: connection.proofs[id]?.readsPictures === true,
    }));
  }

  /** Rejects while a model is unchecked, or the connection held. */
  runtimeOf(account: AccountRef): Promise<ModelRuntime> {
    const connection = this.connection(account);
    if (!connection || !isUsable(connection)) return Promise.reject(new Error(customApiNotChecked()));
    const live = this.#live.get(account.accountId) ?? [];
    const newest = live.at(-1);
    if (newest?.connection === connection) return newest.runtime;
    const { input, proofs } = connection;
    const client = new CustomApiClient(account.providerId, {
      ...input,
      models: input.models.map((model) => ({
        ...model,
        input: proofs[model.id]?.readsPictures ? ['text', 'image'] : ['text'],
      })),
    });
    const { authPath, modelsPath } = storesOf(account);
    const runtime = client
      .provider()
      .then((provider) => createModelRuntime({ authPath, modelsPath, clients: [provider] }));
    this.#live.set(account.accountId, [...live, { connection, client, runtime }]);
    return runtime;
  }

  async runtimes(): Promise<readonly ModelRuntime[]> {
    const made = await Promise.allSettled(
      [...this.#live.values()].flatMap((live) => live.at(-1)?.runtime ?? []),
    );
    return made.flatMap((one) => (one.status === 'fulfilled' ? one.value : []));
  }

  #take({ accountId, providerId }: AccountRef, connection: SavedConnection): void {
    this.#connections.set(accountId, connection);
    setCustomCompaction(
      providerId,
      connection.input.models.map(({ id, compaction = {} }) => [id, compaction]),
    );
  }
}

function storesOf({ dir }: AccountRef) {
  return { authPath: join(dir, 'auth.json'), modelsPath: join(dir, 'models.json') };
}
