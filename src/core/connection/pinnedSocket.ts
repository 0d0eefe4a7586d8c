import type { IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { connect, type TLSSocket } from 'node:tls';
import { splitDialAddress } from '../../shared/link/dialAddress.ts';
import { readBoundedBody } from '../common/boundedBody.ts';
import { pinOfCertificate } from './keyIdentity.ts';

/** How long one address gets to answer. */
export const HOME_DIAL_TIMEOUT_MS = 10_000;
/** The path on which a device uses its pairing link. */
export const CLAIM_PATH = '/claim';

const ANSWER_BYTES = 64 * 1024;

export interface PostOptions {
  readonly answerBytes?: number;
  /** How long nothing may come before it counts as lost; 0 for an answer that may take any time. */
  readonly silenceMs?: number;
}

/** Somebody answers at the address, and it isn't the one whose key was expected. */
export class HomeKeyMismatchError extends Error {
  override readonly name = 'HomeKeyMismatchError';

  constructor() {
    super('Another computer answers at that address.');
  }
}

export interface PinnedDial {
  readonly address: string;
  /** The pin of the only key that is spoken with. */
  readonly homeKey: string;
  /** Shown to the other end. */
  readonly identity?: { readonly key: string; readonly cert: string } | undefined;
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal | undefined;
}

/**
 * A connection on which nothing was said yet, to whoever holds the expected key. The key is compared before a single byte
 * leaves: an impostor would read whatever came first.
 */
export async function dialPinned(dial: PinnedDial): Promise<TLSSocket> {
  const { address, homeKey, identity, timeoutMs = HOME_DIAL_TIMEOUT_MS, signal } = dial;
  const target = splitDialAddress(address);
  if (!target) throw new Error(`${address} is no address to connect to.`);
  signal?.throwIfAborted();
  const socket = connect({
    ...target,
    ...identity,
    // The key that it shows is what counts, whoever signed for it.
    rejectUnauthorized: false,
    checkServerIdentity: () => undefined,
    servername: nameOfKey(homeKey),
    ALPNProtocols: ['http/1.1'],
    // A resumed session shows no certificate.
    session: undefined,
  });
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const timer = setTimeout(() => reject(new Error('Nobody answered in time.')), timeoutMs);
  const abort = () => reject(signal?.reason);
  signal?.addEventListener('abort', abort, { once: true });
  socket.once('secureConnect', resolve);
  socket.once('error', reject);
  socket.once('close', () => reject(new Error('The other side closed the connection.')));
  try {
    await promise;
    const shown = socket.getPeerX509Certificate();
    if (!shown || pinOfCertificate(shown) !== homeKey) throw new HomeKeyMismatchError();
    socket.removeAllListeners('close');
    return socket;
  } catch (error) {
    socket.on('error', () => {});
    socket.destroy();
    throw error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', abort);
  }
}

/** One computer can answer for several keys; the dialler names the one that it expects. */
export function nameOfKey(pin: string): string {
  return `${Buffer.from(pin, 'base64url').subarray(0, 16).toString('hex')}.ambrovex.invalid`;
}

/** Posts one JSON body on a checked socket, and answers the status and the text that came back. */
export async function postOver(
  socket: TLSSocket,
  path: string,
  body: unknown,
  headers: Readonly<Record<string, string>> = {},
  { answerBytes = ANSWER_BYTES, silenceMs = HOME_DIAL_TIMEOUT_MS }: PostOptions = {},
): Promise<{ readonly status: number; readonly text: string }> {
  const text = JSON.stringify(body);
  const sent = httpsRequest({
    ...{ method: 'POST', path, createConnection: () => socket, timeout: silenceMs },
    headers: {
      ...headers,
      ...{ host: 'home.ambrovex.invalid', connection: 'close', 'content-type': 'application/json' },
      'content-length': Buffer.byteLength(text),
    },
  });
  try {
    const { promise, resolve, reject } = Promise.withResolvers<IncomingMessage>();
    sent.on('error', reject);
    sent.on('timeout', () => sent.destroy(new Error('No answer came in time.')));
    sent.on('response', resolve);
    sent.end(text);
    const response = await promise;
    const answer = await readBoundedBody(response, answerBytes);
    return { status: response.statusCode ?? 0, text: answer.toString('utf8') };
  } finally {
    socket.destroy();
  }
}
