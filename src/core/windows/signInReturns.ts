import { randomUUID } from 'node:crypto';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import { coreSignInCancelled, coreSignInReturnLost } from '../../shared/i18n/messages.ts';
import type { SignInReturn } from '../../shared/records/signInReturn.ts';
import type { WaitingSignIn } from '../accounts/signIns.ts';
import { readBoundedBody } from '../common/boundedBody.ts';

const ANSWER_MS = 30_000;
const ANSWER_BYTES = 256 * 1024;
/** Where a browser can be led, in the signs that it sends. */
const PATH = /^\/[\x21-\x7e]*$/;

/**
 * The sign-ins that wait for their provider's answer on a port of this computer, while their page opened on another. That
 * computer takes the answer, and it is handed on here as if the page had led back.
 */
export class SignInReturns {
  readonly #ports = new Map<string, number>();

  /** Answers the id under which the other computer hands the answer over, and when that is over. */
  await({ port, ended }: WaitingSignIn, tellEnd: (id: string) => void): string {
    const id = randomUUID();
    this.#ports.set(id, port);
    const end = () => {
      this.#ports.delete(id);
      tellEnd(id);
    };
    if (ended.aborted) setImmediate(end);
    else ended.addEventListener('abort', end, { once: true });
    return id;
  }

  /** Hands the sign-in the path that the provider led back to, and answers the page that it shows then. */
  async take(id: string, path: string): Promise<SignInReturn> {
    const port = this.#ports.get(id);
    if (port === undefined) throw new Error(coreSignInCancelled());
    if (!PATH.test(path)) throw new Error(coreSignInReturnLost());
    for (const host of ['127.0.0.1', '::1']) {
      const response = await led(host, port, path);
      if (!response) continue;
      const body = await readBoundedBody(response, ANSWER_BYTES);
      const { 'content-type': type = 'text/html; charset=utf-8', location } = response.headers;
      return {
        ...{ status: response.statusCode ?? 200, type, body: body.toString('utf8') },
        ...(location !== undefined && { location }),
      };
    }
    throw new Error(coreSignInReturnLost());
  }
}

/** What the listener there says; nothing where none is. */
function led(host: string, port: number, path: string): Promise<IncomingMessage | undefined> {
  const { promise, resolve } = Promise.withResolvers<IncomingMessage | undefined>();
  const sent = httpRequest({ host, port, path, headers: { host: `localhost:${port}` }, timeout: ANSWER_MS });
  sent.on('response', resolve);
  sent.on('error', () => resolve(undefined));
  sent.on('timeout', () => sent.destroy());
  sent.end();
  return promise;
}
