import type { Message } from 'dbus-native';

/** Where a method is found on a message bus. */
export interface BusPlace {
  readonly destination: string;
  readonly path: string;
  readonly interface: string;
}

export interface BusCall extends BusPlace {
  readonly member: string;
  /** The types of the arguments, as the bus writes them. */
  readonly signature?: string;
  readonly body?: readonly unknown[];
  /** How long its answer may take; 0 for as long as a person likes. */
  readonly limitMs?: number;
}

/** A few calls over one connection. */
export interface BusVisit {
  /** The values that came back. Throws `BusError`. */
  call(call: BusCall): Promise<readonly unknown[]>;
  /** The name under which the bus knows this connection. */
  ownName(): Promise<string>;
  /** Begins to listen for a signal; what is answered resolves with its values, and rejects once the bus has gone. */
  signal(place: BusPlace, member: string): Promise<{ readonly came: Promise<readonly unknown[]> }>;
}

export class BusError extends Error {
  override readonly name = 'BusError';
  /** What the other side called the error. */
  readonly kind: string | undefined;

  constructor(kind: string | undefined) {
    // The words of the other side could quote what it was sent.
    super(`The call over the message bus failed: ${kind ?? 'no reason given'}.`);
    this.kind = kind;
  }

  /** The call went out, and nobody knows what became of it. */
  get isAnswerLost(): boolean {
    return this.kind !== undefined && LOST.has(this.kind);
  }
}

const LOST: ReadonlySet<string> = new Set([
  'org.freedesktop.DBus.Error.NoReply',
  'org.freedesktop.DBus.Error.Timeout',
  'org.freedesktop.DBus.Error.TimedOut',
  'org.freedesktop.DBus.Error.Disconnected',
]);
const CALL_MS = 20_000;

/**
 * Connects for as long as the work takes. A connection that was kept would die with its bus, and hold open on the other
 * side whatever was begun over it.
 */
export async function visitBus<Result>(
  busAddress: string | undefined,
  work: (bus: BusVisit) => Promise<Result>,
): Promise<Result> {
  if (busAddress === undefined) throw new BusError('there is no message bus');
  const { createClient } = await import('dbus-native');
  const bus = createClient({ busAddress, variants: 'plain', timeout: CALL_MS });
  const { connection } = bus;
  const lost = Promise.withResolvers<never>();
  lost.promise.catch(() => {});
  const end = () => {
    connection.stream.destroy();
    lost.reject(new BusError('org.freedesktop.DBus.Error.Disconnected'));
  };
  connection.on('error', end);
  connection.on('close', end);
  const call = ({ limitMs, signature, body, ...place }: BusCall) =>
    new Promise<readonly unknown[]>((resolve, reject) => {
      const message: Message = { ...place, ...(signature && { signature, body: [...(body ?? [])] }) };
      const options = limitMs === undefined ? {} : { timeout: limitMs };
      bus.invoke(message, options, (error, ...values) => {
        if (error) reject(new BusError(error.dbusName));
        else resolve(values);
      });
    });
  const ofBus = { destination: BUS, path: '/org/freedesktop/DBus', interface: BUS };
  try {
    return await work({
      call,
      ownName: async () => {
        // The name comes before the answer to any call.
        await call({ ...ofBus, member: 'GetId' });
        return bus.name ?? '';
      },
      signal: async ({ destination, path, interface: from }, member) => {
        const came = Promise.withResolvers<readonly unknown[]>();
        connection.on('message', (message) => {
          if (message.path !== path || message.interface !== from || message.member !== member) return;
          if (message.type === SIGNAL) came.resolve(message.body ?? []);
        });
        const rule = `type='signal',sender='${destination}',path='${path}',interface='${from}',member='${member}'`;
        await call({ ...ofBus, member: 'AddMatch', signature: 's', body: [rule] });
        return { came: Promise.race([came.promise, lost.promise]) };
      },
    });
  } finally {
    connection.end();
    connection.stream.destroy();
  }
}

const BUS = 'org.freedesktop.DBus';
const SIGNAL = 4;

/** The bus of the person's own session, as the desktop's programs find it. */
export function sessionBusAddress(
  env: Readonly<Record<string, string | undefined>> = process.env,
): string | undefined {
  if (env.DBUS_SESSION_BUS_ADDRESS) return env.DBUS_SESSION_BUS_ADDRESS;
  return env.XDG_RUNTIME_DIR ? `unix:path=${env.XDG_RUNTIME_DIR}/bus` : undefined;
}
