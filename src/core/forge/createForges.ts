import type { HostCapabilities } from '../host.ts';
import { githubApiBaseUrl } from './github/githubApiBase.ts';
import { HomeForges } from './homeForges.ts';

export interface ForgesGround {
  readonly host: { readonly app: Pick<HostCapabilities['app'], 'packaged'> };
}

/** The code hosts on which the captain's projects live. */
export function createForges({ host }: ForgesGround) {
  const forges = new HomeForges({
    endpoints: { github: githubApiBaseUrl(host.app.packaged, process.env) },
    // No runbook names changes yet.
    namingRule: () => null,
    beforeAct: async () => {},
  });
  return { forges };
}
