/*
 * Joins a home and a work device within one process, so that tests can run both ends of their link
 * without a network. Orders and requests share one crossing, which waits a turn of the event loop
 * each way and carries only JSON. A flag, an abort controller and a promise together hold whether
 * the line stands; cut and join change them in step and then tell the listeners of both ends.
 * Until a test gives an answerer, orders and requests are rejected.
 */
import { setImmediate } from 'node:timers/promises';
import { Listeners } from '../../src/core/common/listeners.ts';
import { orAborted } from '../../src/core/common/orAborted.ts';
import {
  type Ask,
  DeviceOutOfReachError,
  type HomeLinkState,
  type WorkDeviceContact,
  type WorkDevices,
  type WorkHome,
  type WorkVersion,
} from '../../src/core/connection/workLink.ts';
import { PROTOCOL_VERSION } from '../../src/shared/contract/version.ts';

export interface JoinedWorkLink {
  readonly home: WorkDevices;
  readonly device: WorkHome;
  /** Answers what the device asks of its home. */
  answerDevice(answer: (deviceId: string, ...request: Parameters<Ask>) => Promise<unknown>): void;
  /** Breaks the line: what is under way may have arrived, and no answer comes back. */
  cut(): void;
  join(): void;
}

/** Both ends of the link to one computer that runs work, without a network between them. What crosses is plain data. */
export function joinedWorkLink(
  deviceId = 'device-1',
  version: WorkVersion = { app: '0.1.0', protocolVersion: PROTOCOL_VERSION, changes: [] },
): JoinedWorkLink {
  const contacts = new Listeners<[WorkDeviceContact]>();
  const states = new Listeners<[HomeLinkState]>();
  let line = new AbortController();
  let joined = Promise.withResolvers<void>();
  let isJoined = true;
  joined.resolve();
  let orders: Ask = () => Promise.reject(new Error('This computer takes no orders yet.'));
  let requests: Parameters<JoinedWorkLink['answerDevice']>[0] = () =>
    Promise.reject(new Error('The home answers nothing yet.'));

  const state = (): HomeLinkState => ({
    contact: isJoined ? 'in-reach' : 'closed',
    name: 'Home',
    access: 'full',
    removed: false,
    protocolVersion: PROTOCOL_VERSION,
    changes: [],
  });
  const across = async (answer: () => Promise<unknown>) => {
    // The signal is taken at the start, so a crossing belongs to the line it began on, and a later
    // join does not revive it. Aborting ends only the waiting: an answer that is already due still
    // runs.
    const { signal } = line;
    const value = orAborted(
      // One turn of the loop each way, as on a real line.
      setImmediate().then(answer),
      signal,
    );
    // An answer of undefined has no JSON text, and parsing it would throw, so it goes back as
    // undefined.
    const plain = JSON.stringify(await value) as string | undefined;
    await orAborted(setImmediate(), signal);
    return plain === undefined ? undefined : (JSON.parse(plain) as unknown);
  };
  const plainly = (args: readonly unknown[]) => JSON.parse(JSON.stringify(args)) as readonly unknown[];

  return {
    home: {
      ask: async (id, channel, args, signal) => {
        if (id !== deviceId || !isJoined) throw new DeviceOutOfReachError();
        const sent = plainly(args);
        return orAborted(
          across(() => orders(channel, sent)),
          signal,
        );
      },
      inReach: (id) => id === deviceId && isJoined,
      version: (id) => (id === deviceId && isJoined ? version : undefined),
      onWorkDevice: contacts.subscribe,
    },
    device: {
      invoke: async (channel, args, signal) => {
        // Copied once before the loop, so that each try sends the same arguments even if the
        // caller changes its own meanwhile.
        const sent = plainly(args);
        while (true) {
          await orAborted(joined.promise, signal);
          try {
            return await orAborted(
              across(() => requests(deviceId, channel, sent)),
              signal,
            );
          } catch (error) {
            // Only a lost line leads to another round, which waits for the next join. The home can
            // therefore get the same request twice.
            if (!(error instanceof DeviceOutOfReachError)) throw error;
          }
        }
      },
      answerOrders: (answer) => {
        orders = answer;
      },
      state,
      onState: states.subscribe,
    },
    answerDevice: (answer) => {
      requests = answer;
    },
    cut: () => {
      if (!isJoined) return;
      isJoined = false;
      // A resolved promise cannot be reset. Without a new one, a retrying invoke would go on at
      // once instead of waiting for join.
      joined = Promise.withResolvers();
      line.abort(new DeviceOutOfReachError());
      contacts.tell({ deviceId, contact: 'gone' });
      states.tell(state());
    },
    join: () => {
      if (isJoined) return;
      isJoined = true;
      line = new AbortController();
      joined.resolve();
      contacts.tell({ deviceId, contact: 'in-reach' });
      states.tell(state());
    },
  };
}
