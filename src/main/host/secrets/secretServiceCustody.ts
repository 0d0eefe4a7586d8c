/*
 * Reads, writes, removes and unlocks the app's records through the Secret Service interface on the
 * session's message bus. Each operation opens a connection of its own, searches by attributes and
 * then acts on the object path it found, so no path or session outlives a visit. Answers pass
 * through a schema before use. Failures become a plain locked or unavailable, except a write whose
 * answer was lost, which throws because the record may have changed.
 */
import { z } from 'zod';
import type { CustodyRead, CustodySlot, SecretCustody } from '../../../core/host.ts';
import { BusError, type BusPlace, type BusVisit, sessionBusAddress, visitBus } from './messageBus.ts';

const SECRETS = 'org.freedesktop.secrets';
/**
 * The path that the service gives in place of an object when there is none: no prompt needed, no
 * item created, no such collection.
 */
const NOTHING = '/';
const IS_LOCKED = 'org.freedesktop.Secret.Error.IsLocked';
const SCHEMA = 'app.ambrovex.secrets';

const at = (path: string, part: string): BusPlace => ({
  destination: SECRETS,
  path,
  interface: `org.freedesktop.Secret.${part}`,
});
const SERVICE = at('/org/freedesktop/secrets', 'Service');

const pathsSchema = z.array(z.string());
/**
 * Open items come first, locked ones second.
 */
const foundSchema = z.tuple([pathsSchema, pathsSchema]);
/**
 * Session, parameters, value and content type, in that order.
 */
const secretSchema = z.tuple([z.tuple([z.string(), z.unknown(), z.instanceof(Uint8Array), z.string()])]);
const pathSchema = z.tuple([z.string()]);
const createdSchema = z.tuple([z.string(), z.string()]);
const unlockedSchema = z.tuple([pathsSchema, z.string()]);
const sessionSchema = z.tuple([z.unknown(), z.string()]);

interface Found {
  readonly open: readonly string[];
  readonly locked: readonly string[];
}

/**
 * Keeps the app's records in the desktop's own keyring, one item a slot, under the store's name. Only `unlock` ever has
 * the desktop ask anything.
 */
export function secretServiceCustody(
  store: string,
  busAddress: () => string | undefined = sessionBusAddress,
): SecretCustody {
  // The address is asked for anew on each visit, so a bus that appears later is found.
  const visit = <Result>(work: (bus: BusVisit) => Promise<Result>) => visitBus(busAddress(), work);
  // Without a slot it finds all items of the store, which is what unlocking needs.
  const search = async (bus: BusVisit, slot?: CustodySlot): Promise<Found> => {
    const answer = await bus.call({
      ...SERVICE,
      ...{ member: 'SearchItems', signature: 'a{ss}', body: [attributesOf(store, slot)] },
    });
    const [open, locked] = foundSchema.parse(answer);
    return { open, locked };
  };
  /** The one item of a slot, or why there is none to work with. Of several, nobody could say which counts. */
  const itemOf = async (bus: BusVisit, slot: CustodySlot) => {
    const { open, locked } = await search(bus, slot);
    // Locked and open ones count together: one of each is already too many.
    if (open.length + locked.length > 1) return { kind: 'unavailable' } as const;
    if (locked.length > 0) return { kind: 'locked' } as const;
    return open[0] === undefined ? ({ kind: 'absent' } as const) : ({ kind: 'item', path: open[0] } as const);
  };
  return {
    read: async (slot): Promise<CustodyRead> => {
      try {
        return await visit(async (bus) => {
          // The two calls don't depend on each other, so they go out together. The session goes
          // unused if there is no open item.
          const [found, session] = await Promise.all([itemOf(bus, slot), openSession(bus)]);
          if (found.kind !== 'item') return found;
          const answer = await bus.call({
            ...at(found.path, 'Item'),
            ...{ member: 'GetSecret', signature: 'o', body: [session] },
          });
          const [[, , text]] = secretSchema.parse(answer);
          // The value is kept as base64 text, so 32 bytes lie there as 44 characters. Latin-1
          // turns each byte into one character before decoding.
          const bytes = Buffer.from(Buffer.from(text).toString('latin1'), 'base64');
          text.fill(0);
          return { kind: 'value', bytes };
        });
      } catch (error) {
        return { kind: refusalOf(error) };
      }
    },
    write: async (slot, bytes) => {
      // Zeroed once the call has come back: until then the connection may still hold it.
      const text = Buffer.from(Buffer.from(bytes).toString('base64'));
      try {
        return await visit(async (bus) => {
          const found = await itemOf(bus, slot);
          if (found.kind === 'locked' || found.kind === 'unavailable') return found.kind;
          // A function, so that a session is opened only once it is clear that a secret will be
          // sent.
          const secret = async () => [await openSession(bus), Buffer.alloc(0), text, 'text/plain'];
          // An item that exists is changed in place, without a look at the default collection.
          // That one may be locked or gone.
          if (found.kind === 'item') {
            const body = [await secret()];
            await sent(
              bus.call({ ...at(found.path, 'Item'), member: 'SetSecret', signature: '(oayays)', body }),
            );
            return 'stored';
          }
          const collection = await defaultCollection(bus);
          if (collection === undefined) return 'unavailable';
          // Checked before the secret goes out, so a locked collection is reported without being
          // sent anything.
          if (await isLocked(bus, collection)) return 'locked';
          const facts = [
            ['org.freedesktop.Secret.Item.Label', ['s', `${store}: ${slot}`]],
            ['org.freedesktop.Secret.Item.Attributes', ['a{ss}', attributesOf(store, slot)]],
          ];
          // The last argument lets the service replace an item with the same attributes instead of
          // adding a second, which would make the slot unavailable.
          const answer = await sent(
            bus.call({
              ...at(collection, 'Collection'),
              ...{ member: 'CreateItem', signature: 'a{sv}(oayays)b', body: [facts, await secret(), true] },
            }),
          );
          // Either the item is there at once, or its path is '/' and a prompt would have to run
          // first. Writing may not ask, so that prompt is dismissed and the answer is locked.
          const [item, prompt] = createdSchema.parse(answer);
          if (item !== NOTHING) return 'stored';
          await dismiss(bus, prompt);
          return 'locked';
        });
      } catch (error) {
        // Must come before the mapping below, which would turn an unknown outcome into
        // unavailable, as if nothing had been written.
        if (error instanceof UnknownOutcome) throw error;
        return refusalOf(error);
      } finally {
        text.fill(0);
      }
    },
    remove: async (slot) => {
      try {
        return await visit(async (bus) => {
          const found = await itemOf(bus, slot);
          if (found.kind !== 'item') return found.kind;
          const [prompt] = pathSchema.parse(await bus.call({ ...at(found.path, 'Item'), member: 'Delete' }));
          // Any other path is a prompt that has to run before the item goes, so the item still
          // stands.
          if (prompt === NOTHING) return 'removed';
          await dismiss(bus, prompt);
          return 'locked';
        });
      } catch (error) {
        return refusalOf(error);
      }
    },
    unlock: async () => {
      try {
        return await visit(async (bus) => {
          const { open, locked } = await search(bus);
          if (locked.length > 0) {
            await unlock(bus, locked);
            // What the person answered isn't looked at. A second search tells whether anything is
            // still locked, so a dismissed dialog gives false.
            return (await search(bus)).locked.length === 0;
          }
          if (open.length > 0) return true;
          // Nothing is kept yet: a first write would go there.
          const collection = await defaultCollection(bus);
          if (collection === undefined) return false;
          if (await isLocked(bus, collection)) await unlock(bus, [collection]);
          return !(await isLocked(bus, collection));
        });
      } catch {
        return false;
      }
    },
  };
}

/**
 * A search matches items that have at least these attributes. Leaving out the slot therefore
 * widens it to the whole store, and changing the schema or store name would lose sight of items
 * already kept.
 */
function attributesOf(store: string, slot?: CustodySlot): Readonly<Record<string, string>> {
  return { 'xdg:schema': SCHEMA, store, ...(slot && { slot }) };
}

/** The way that values take: over the person's own bus, as the keyring hands them to any of their programs. */
async function openSession(bus: BusVisit): Promise<string> {
  const answer = await bus.call({
    ...SERVICE,
    ...{ member: 'OpenSession', signature: 'sv', body: ['plain', ['s', '']] },
  });
  return sessionSchema.parse(answer)[1];
}

async function defaultCollection(bus: BusVisit): Promise<string | undefined> {
  const answer = await bus.call({ ...SERVICE, member: 'ReadAlias', signature: 's', body: ['default'] });
  const [path] = pathSchema.parse(answer);
  return path === NOTHING ? undefined : path;
}

async function isLocked(bus: BusVisit, collection: string): Promise<boolean> {
  const answer = await bus.call({
    ...{ destination: SECRETS, path: collection, interface: 'org.freedesktop.DBus.Properties' },
    ...{ member: 'Get', signature: 'ss', body: ['org.freedesktop.Secret.Collection', 'Locked'] },
  });
  return z.tuple([z.boolean()]).parse(answer)[0];
}

/** Returns once the person has answered, whatever they said. */
async function unlock(bus: BusVisit, paths: readonly string[]): Promise<void> {
  const answer = await bus.call({ ...SERVICE, member: 'Unlock', signature: 'ao', body: [paths] });
  const [, prompt] = unlockedSchema.parse(answer);
  if (prompt === NOTHING) return;
  // Listening starts before the prompt is shown. The other way round, a quick answer could arrive
  // unheard and the wait would last until the connection is lost.
  const { came } = await bus.signal(at(prompt, 'Prompt'), 'Completed');
  await bus.call({ ...at(prompt, 'Prompt'), member: 'Prompt', signature: 's', body: [''] });
  await came;
}

/**
 * A failed dismissal is swallowed, since the caller reports locked either way.
 */
async function dismiss(bus: BusVisit, prompt: string): Promise<void> {
  if (prompt !== NOTHING) await bus.call({ ...at(prompt, 'Prompt'), member: 'Dismiss' }).catch(() => {});
}

/**
 * Marks the one failure that a write passes on to its caller instead of turning it into a refusal.
 */
class UnknownOutcome extends Error {}

/** A change whose answer was lost may have been made. */
async function sent<Answer>(call: Promise<Answer>): Promise<Answer> {
  try {
    return await call;
  } catch (error) {
    // Other errors go on unchanged: an IsLocked answer, for example, must still reach the mapping
    // to locked.
    if (error instanceof BusError && error.isAnswerLost) {
      throw new UnknownOutcome('The keyring did not answer, so the write outcome is unknown.');
    }
    throw error;
  }
}

/**
 * Whatever isn't the service's own word for locked counts as unavailable, including a missing bus
 * and an answer that fails its schema.
 */
function refusalOf(error: unknown): 'locked' | 'unavailable' {
  return error instanceof BusError && error.kind === IS_LOCKED ? 'locked' : 'unavailable';
}
