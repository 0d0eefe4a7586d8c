import { z } from 'zod';
import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import { askAddress } from '../signIns/askAddress.ts';
import { askWhoAmI } from '../signIns/askWhoAmI.ts';
import type { ForgeServerSignIn } from '../signIns/signInProvider.ts';
import { hostNameOf } from '../signIns/signInStore.ts';

const loginSchema = z.object({ username: z.string().min(1) }).transform(({ username }) => username);
/** What GitLab says to whoever asks without a key who they are. */
const nobodySchema = z.object({ message: z.literal('401 Unauthorized') });

export interface GitLabServerOptions {
  /** Where the API of a host lives; the host can have a port. */
  readonly apiBaseFor: (host: string) => string;
  readonly fetch?: typeof fetch;
}

/** Signs in to the public GitLab or a server of the person's own with a key. */
export function createGitLabServer({ apiBaseFor, fetch }: GitLabServerOptions): ForgeServerSignIn {
  return {
    signIn(address) {
      const host = hostNameOf(address);
      const apiBase = apiBaseFor(address);
      const place = forgePlace({ host }) ?? host;
      const loginIn = (body: unknown) => loginSchema.safeParse(body).data;
      return {
        newKeyPage: '/-/user_settings/personal_access_tokens?name=Ambrovex&scopes=api',
        gitUser: 'oauth2',
        whoAmI: (key) => askWhoAmI(key, { place, host, apiBase, path: '/user', loginIn, fetch }),
        async isThere() {
          const answer = await askAddress(`${apiBase}/user`, fetch);
          return answer?.status === 401 && nobodySchema.safeParse(answer.body).success;
        },
      };
    },
  };
}
