/*
 * Plays the Secret Service over D-Bus for a test: a broker listens on a socket in the test's
 * folder, and a client on it owns the service's name and exports the objects. A caller searches by
 * attributes, then reads, changes or deletes items at the paths it got back. For locked ones it
 * calls Unlock, which hands out a prompt's path, and the locks open once Prompt is called there.
 * The handlers read the same items, collection and flags that the test sets, so what a test
 * changes shows in the next call.
 */
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { createBroker, createClient, defineInterface, type MessageBus } from 'dbus-native';
import { testFolder } from './testCore.ts';

const ROOT = '/org/freedesktop/secrets';
/**
 * D-Bus has no empty object path, so the root path stands for "no prompt needed" and "no such
 * collection".
 */
const NOTHING = '/';

interface Item {
  readonly attributes: Readonly<Record<string, string>>;
  value: Buffer;
  isLocked: boolean;
}

interface NewItem {
  readonly properties: { readonly 'org.freedesktop.Secret.Item.Attributes': Item['attributes'] };
  /**
   * Session path, parameters, value and content type, as the signature (oayays) lays them out; the
   * handlers here read just the value, at index 2.
   */
  readonly secret: readonly [string, Uint8Array, Uint8Array, string];
}

/** The desktop's keyring on a bus of the test's own, which can be locked between two calls. */
export class SecretServiceStandin {
  readonly items = new Map<string, Item>();
  /** Absent where the person never made a keyring. */
  collection: { isLocked: boolean } | undefined = { isLocked: false };
  /** Each call that came, with the paths that it was about. */
  readonly calls: string[] = [];
  /** What the person does at the keyring's own prompt. */
  unlocksWhenAsked = true;
  /** Runs before the call of that name is answered. */
  before: Readonly<Record<string, () => void>> = {};
  /**
   * Only counts up, so the path of a deleted item is never given to a later one.
   */
  #made = 0;
  address = '';

  static async start(t: TestContext): Promise<SecretServiceStandin> {
    const standin = new SecretServiceStandin();
    const broker = createBroker();
    t.after(() => broker.close());
    const socket = join(testFolder(t), 'bus');
    standin.address = await new Promise<string>((resolve, reject) =>
      broker.listen({ socket }, (error, address) => (error ? reject(error) : resolve(address))),
    );
    const bus = createClient({ busAddress: standin.address, variants: 'plain' });
    // An emitter throws an error event that nobody listens for, which would end the test run when
    // the connection breaks.
    bus.connection.on('error', () => {});
    t.after(() => bus.close());
    await bus.ownName('org.freedesktop.secrets');
    await standin.#serve(bus);
    return standin;
  }

  add(attributes: Item['attributes'], value: string, isLocked = false): string {
    this.#made += 1;
    const path = `${ROOT}/collection/login/${this.#made}`;
    this.items.set(path, { attributes, value: Buffer.from(value), isLocked });
    return path;
  }

  /** The next change is made, and its answer lost. */
  losesAnswer = false;

  /**
   * Called after the change is made, so the caller gets an error although the item is stored. The
   * flag is cleared before the throw, so one answer is lost and the following one arrives.
   */
  #answer<Answer>(answer: Answer): Answer {
    if (!this.losesAnswer) return answer;
    this.losesAnswer = false;
    throw refusal('org.freedesktop.DBus.Error.NoReply');
  }

  #note(call: string): void {
    this.calls.push(call);
    // The first word is the name that the hook goes by: "Unlock /a /b" runs before.Unlock.
    this.before[call.split(' ')[0] ?? '']?.();
  }

  async #serve(bus: MessageBus): Promise<void> {
    const served = new Set<string>();
    const serveItem = async (path: string) => {
      // Items are exported when a search first finds them, and once per path. The exported object
      // looks its item up by path, so it needs no second export when the item changes.
      if (served.has(path)) return;
      served.add(path);
      await bus.export(path, this.#item(path));
    };
    await bus.export(
      ROOT,
      defineInterface({
        name: 'org.freedesktop.Secret.Service',
        methods: {
          OpenSession: {
            in: { algorithm: 's', input: 'v' },
            out: { output: 'v', session: 'o' },
            handler: () => ({ output: ['s', ''], session: `${ROOT}/session/1` }),
          },
          SearchItems: {
            in: { attributes: 'a{ss}' },
            out: { unlocked: 'ao', locked: 'ao' },
            handler: async ({ attributes }: { attributes: Item['attributes'] }) => {
              const wanted = Object.entries(attributes);
              // An item matches when it has all the wanted pairs, and may have more: { a: '1' }
              // finds { a: '1', b: '2' }. A search for no attributes finds everything.
              const found = [...this.items].filter(([, item]) =>
                wanted.every(([name, value]) => item.attributes[name] === value),
              );
              // Exported before the answer goes out, because the caller may call these paths as
              // soon as it has them.
              for (const [path] of found) await serveItem(path);
              const paths = (isLocked: boolean) =>
                found.filter(([, item]) => item.isLocked === isLocked).map(([path]) => path);
              const answer = { unlocked: paths(false), locked: paths(true) };
              // The hook runs once the answer is fixed. A test that locks an item here makes the
              // search report it as unlocked and the next call on it refuse.
              this.#note('SearchItems');
              return answer;
            },
          },
          ReadAlias: {
            in: { name: 's' },
            out: { collection: 'o' },
            handler: () => (this.collection ? `${ROOT}/collection/login` : NOTHING),
          },
          Unlock: {
            in: { objects: 'ao' },
            out: { unlocked: 'ao', prompt: 'o' },
            handler: ({ objects }: { objects: readonly string[] }) => {
              this.#note(`Unlock ${objects.join(' ')}`);
              // Nothing is unlocked yet. The paths wait for Prompt, and another Unlock before that
              // replaces them.
              this.#asked = objects;
              return { unlocked: [], prompt: `${ROOT}/prompt/1` };
            },
          },
        },
      }),
    );
    await bus.export(
      `${ROOT}/collection/login`,
      defineInterface({
        name: 'org.freedesktop.Secret.Collection',
        properties: { Locked: { type: 'b', get: () => this.collection?.isLocked ?? false } },
        methods: {
          CreateItem: {
            in: { properties: 'a{sv}', secret: '(oayays)', replace: 'b' },
            out: { item: 'o', prompt: 'o' },
            handler: ({ properties, secret }: NewItem) => {
              this.#note('CreateItem');
              const attributes = properties['org.freedesktop.Secret.Item.Attributes'];
              const path = this.add(attributes, Buffer.from(secret[2]).toString());
              return this.#answer({ item: path, prompt: NOTHING });
            },
          },
        },
      }),
    );
    const prompt = defineInterface({
      name: 'org.freedesktop.Secret.Prompt',
      signals: { Completed: { args: { dismissed: 'b', result: 'v' } } },
      methods: {
        Prompt: {
          in: { window: 's' },
          out: {},
          handler: () => {
            // The locks open before the signal goes out, so a caller that reads as soon as it
            // hears Completed isn't refused.
            if (this.unlocksWhenAsked) this.#unlock();
            prompt.emit.Completed?.(!this.unlocksWhenAsked, ['s', '']);
            return null;
          },
        },
      },
    });
    await bus.export(`${ROOT}/prompt/1`, prompt);
  }

  #asked: readonly string[] = [];

  #unlock(): void {
    for (const path of this.#asked) {
      const item = this.items.get(path);
      // A path that names no item is taken for the collection's. The two kinds of lock are
      // separate: opening the collection leaves a locked item locked.
      if (item) item.isLocked = false;
      else if (this.collection) this.collection.isLocked = false;
    }
  }

  #item(path: string) {
    // Looked up afresh in each call, so an item that was deleted or locked since the search is
    // refused with the error that fits.
    const item = () => {
      const found = this.items.get(path);
      if (!found) throw refusal('org.freedesktop.Secret.Error.NoSuchObject');
      if (found.isLocked) throw refusal('org.freedesktop.Secret.Error.IsLocked');
      return found;
    };
    return defineInterface({
      name: 'org.freedesktop.Secret.Item',
      methods: {
        GetSecret: {
          in: { session: 'o' },
          out: { secret: '(oayays)' },
          handler: ({ session }: { session: string }) => {
            this.#note('GetSecret');
            return [session, Buffer.alloc(0), Buffer.from(item().value), 'text/plain'];
          },
        },
        SetSecret: {
          in: { secret: '(oayays)' },
          out: {},
          handler: ({ secret }: { secret: readonly [string, Uint8Array, Uint8Array, string] }) => {
            this.#note('SetSecret');
            // The lookup comes after the hook and throws on a locked item, which then keeps its
            // old value.
            item().value = Buffer.from(secret[2]);
            return this.#answer(null);
          },
        },
        Delete: {
          in: {},
          out: { prompt: 'o' },
          handler: () => {
            // Called for its refusals alone; without it, a locked item could be deleted.
            item();
            this.items.delete(path);
            return NOTHING;
          },
        },
      },
    });
  }
}

/**
 * The message is the same for each refusal, so dbusName is what tells them apart.
 */
function refusal(dbusName: string): Error {
  return Object.assign(new Error('Refused.'), { dbusName });
}
