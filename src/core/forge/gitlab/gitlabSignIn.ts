/*
 * Builds a sign-in for one GitLab address out of the shared device flow. `start` gets the code,
 * `wait` polls until there is a token and `renew` trades a refresh token for a new one, all
 * through the `flow` built for that address. Whose token it is gets asked of `server`, not of the
 * flow. Codes and tokens aren't kept here, so the caller hands them from one step to the next.
 */
import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import { type DeviceFlow, pollForToken, refreshSignIn, requestDeviceCode } from '../signIns/deviceFlow.ts';
import type { ForgeApplicationSignIn, ForgeServerSignIn } from '../signIns/signInProvider.ts';
import { hostNameOf } from '../signIns/signInStore.ts';

export interface GitLabSignInOptions {
  /** Says whose a token is. */
  readonly server: ForgeServerSignIn;
  readonly fetch?: typeof fetch;
  readonly sleep?: DeviceFlow['sleep'];
}

const PATHS = { code: '/oauth/authorize_device', token: '/oauth/token' } as const;
const REQUEST_LIMIT_MS = 30_000;

/** Signs in to any GitLab by a code, through an application that the person made there and that has no secret. */
export function createGitLabSignIn({
  server,
  sleep,
  fetch: send = fetch,
}: GitLabSignInOptions): ForgeApplicationSignIn {
  return (address, applicationId) => {
    const host = hostNameOf(address);
    const name = forgePlace({ host }) ?? host;
    const page = `https://${address}/oauth/device`;
    const flow: DeviceFlow = {
      ...{ name, page, sleep, scopes: 'api' },
      // Two spaces in a row would leave an empty scope, which the filter drops.
      scopesIn: (scope) => scope.split(' ').filter(Boolean),
      async ask(what, sent, ended) {
        // Made anew for each request, so it bounds one answer and not the whole wait for the
        // person's consent.
        const limit = AbortSignal.timeout(REQUEST_LIMIT_MS);
        // The form can carry a device code or a refresh token, so a redirect fails the request
        // instead of taking it to another address.
        const response = await send(`https://${address}${PATHS[what]}`, {
          method: 'POST',
          headers: { Accept: 'application/json' },
          body: new URLSearchParams({ client_id: applicationId, ...sent }),
          redirect: 'error',
          signal: ended ? AbortSignal.any([ended, limit]) : limit,
        });
        // It refuses with such a status, and says why in the same form.
        if (!response.ok && response.status !== 400 && response.status !== 401) {
          // A 404 or 503, say, ends here, before its body is read as JSON.
          throw new Error(`answered ${response.status}`);
        }
        return response.json();
      },
    };
    return {
      host,
      name,
      start: () => requestDeviceCode(flow),
      wait: (code, signal) => pollForToken(flow, code, signal),
      whoAmI: (token) => server.signIn(address).whoAmI(token),
      renew: (refreshToken) => refreshSignIn(flow, refreshToken),
    };
  };
}
