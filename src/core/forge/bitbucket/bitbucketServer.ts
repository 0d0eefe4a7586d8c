import { z } from 'zod';
import { BITBUCKET_ORG } from '../../../shared/forge/forgeKinds.ts';
import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import { USER_HEADER, USER_PATH } from '../dataCenter/dataCenterClient.ts';
import { askAddress } from '../signIns/askAddress.ts';
import { askWhoAmI } from '../signIns/askWhoAmI.ts';
import type { ForgeServerSignIn } from '../signIns/signInProvider.ts';
import { hostNameOf } from '../signIns/signInStore.ts';

const accountSchema = z.object({
  username: z.string().min(1).optional(),
  nickname: z.string().min(1).optional(),
  display_name: z.string().min(1).optional(),
});
/** What a server says of itself to everybody. */
const serverSchema = z.object({ displayName: z.literal('Bitbucket') });

export interface BitbucketServerOptions {
  /** Where Bitbucket Cloud's API lives. */
  readonly apiBaseFor: (host: string) => string;
  /** The web origin of a Data Center server; the host can have a port. */
  readonly dataCenterBaseFor: (host: string) => string;
  readonly fetch?: typeof fetch;
}

/** Signs in with a key to Bitbucket Cloud or, at any other address, to a Data Center server. */
export function createBitbucketServer(options: BitbucketServerOptions): ForgeServerSignIn {
  const { apiBaseFor, dataCenterBaseFor, fetch } = options;
  return {
    signIn(address) {
      const host = hostNameOf(address);
      const asked = { place: forgePlace({ host }) ?? host, host, fetch };
      if (host === BITBUCKET_ORG) {
        const question = { ...asked, apiBase: apiBaseFor(host), path: '/user', loginIn: cloudLoginIn };
        return {
          newKeyPage: 'https://id.atlassian.com/manage-profile/security/api-tokens',
          // The access tokens of a repository or a workspace belong to nobody.
          gitUser: 'x-token-auth',
          gitUserWithEmail: 'x-bitbucket-api-token-auth',
          whoAmI: (key) => askWhoAmI(key, question),
          isThere: async () => true,
        };
      }
      const apiBase = dataCenterBaseFor(address);
      const loginIn = (_body: unknown, headers: Headers) => headers.get(USER_HEADER) ?? undefined;
      return {
        newKeyPage: '/plugins/servlet/access-tokens/manage',
        whoAmI: (key) => askWhoAmI(key, { ...asked, apiBase, path: USER_PATH, loginIn }),
        async isThere() {
          const answer = await askAddress(apiBase + USER_PATH, fetch);
          return answer?.status === 200 && serverSchema.safeParse(answer.body).success;
        },
      };
    },
  };
}

function cloudLoginIn(body: unknown): string | undefined {
  const { username, nickname, display_name: name } = accountSchema.safeParse(body).data ?? {};
  return username ?? nickname ?? name;
}
