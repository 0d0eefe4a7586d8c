/*
 * Signs a person in through a server's own web page and returns the server with its keys. The
 * return address is opened first, since both the server lookup and the page's address need it.
 * Then the page opens, the answer is awaited, and its code is traded for keys. An abort ends the
 * waits for the server, the answer and the trade, and the return address is closed on every way
 * out.
 */
import { escapeHtmlAttribute, escapeHtmlText } from '../../../shared/common/htmlEscape.ts';
import {
  integrationSignedIn,
  integrationSignInDeclined,
  integrationSignInReturnClose,
  integrationSignInUndone,
  integrationSignInUnfinished,
} from '../../../shared/i18n/messages.ts';
import type { CheckedFetch } from '../../common/checkedFetch.ts';
import { orAborted } from '../../common/orAborted.ts';
import { awaitSignInReturn, type SignInAnswer } from '../../common/signInReturn.ts';
import type { OpensSignInPage } from '../integrationSignIns.ts';
import { mcpLibrary } from './mcpLibrary.ts';
import { type SignInKeys, type SignInServer, tradeCode } from './signInServer.ts';

export interface PageSignIn {
  /** What the person calls the service. */
  readonly name: string;
  /** The server, once it is known where its page leads back to: some want that registered first. */
  readonly server: (returnsTo: string) => SignInServer | Promise<SignInServer>;
  readonly scopes: readonly string[];
  /** Goes along to the page, for what only one server asks. */
  readonly asks?: Readonly<Record<string, string>>;
  readonly opens: OpensSignInPage;
  readonly signal: AbortSignal;
  readonly fetch: CheckedFetch;
}

/** Has the person sign in on a server's own page, and answers the keys that it gives. Nothing is kept. */
export async function signInOnPage(
  signIn: PageSignIn,
): Promise<{ readonly server: SignInServer; readonly keys: SignInKeys }> {
  const { name, scopes, asks = {}, opens, signal, fetch } = signIn;
  const { startAuthorization } = await mcpLibrary();
  const back = await awaitSignInReturn((answer) => returnPage(name, answer));
  try {
    const server = await orAborted(Promise.resolve(signIn.server(back.address)), signal);
    // The library also makes a fresh verifier. Only its hash goes into the page's address; the
    // verifier itself stays here until `tradeCode` sends it as proof that the same app is asking.
    const { authorizationUrl: page, codeVerifier: proof } = await startAuthorization(server.url, {
      ...{ metadata: server.endpoints, clientInformation: server.client },
      ...{ redirectUrl: back.address, state: back.state },
      ...(scopes.length > 0 && { scope: scopes.join(' ') }),
      ...(server.resource !== undefined && { resource: server.resource }),
    });
    // `set` replaces a parameter of the same name, so an entry in `asks` wins over what the
    // library put there.
    for (const [field, value] of Object.entries(asks)) page.searchParams.set(field, value);
    await opens(page.href, back.port);
    const answer = await orAborted(back.answer, signal);
    // `access_denied` is OAuth's code for a person who said no; every other refusal is told as a
    // sign-in that did not finish.
    if ('refused' in answer) {
      const isDeclined = answer.refused === 'access_denied';
      throw new Error(
        isDeclined ? integrationSignInDeclined({ name }) : integrationSignInUnfinished({ name }),
      );
    }
    const { code, issuer } = answer;
    // The trade repeats the address the page was given, because OAuth servers compare the two.
    const keys = await orAborted(
      tradeCode(server, { code, issuer, proof, returnsTo: back.address }, fetch),
      signal,
    );
    return { server, keys };
  } finally {
    back.end();
  }
}

function returnPage(name: string, answer: SignInAnswer): string {
  const words = escapeHtmlAttribute(
    'code' in answer ? integrationSignedIn({ name }) : integrationSignInUndone({ name }),
  );
  return `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>Ambrovex</title>
<style>body{font:18px/1.5 system-ui,sans-serif;max-width:30em;margin:20vh auto;padding:0 1.5em;color:#1c1c28;background:#fff}p{color:#5c5c6c}@media(prefers-color-scheme:dark){body{color:#ececf4;background:#14141c}p{color:#a0a0b0}}</style>
<h1>${words}</h1><p>${escapeHtmlText(integrationSignInReturnClose())}</p>`;
}
