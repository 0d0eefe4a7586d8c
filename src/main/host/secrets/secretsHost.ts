import { fileURLToPath } from 'node:url';
import type { HostApp, HostCapabilities } from '../../../core/host.ts';
import { shellWord } from '../../../shared/common/shellWord.ts';
import { keyringStoreName } from './keyringNames.ts';
import { polkitAuthentication } from './polkitAuthentication.ts';
import { secretServiceCustody } from './secretServiceCustody.ts';

const POLICY = fileURLToPath(
  new URL('../../../../resources/polkit/app.ambrovex.secrets.approve.policy', import.meta.url),
);

/** What this computer's system does for the secrets. Nobody could try it on others than Linux, so those keep none yet. */
export function secretsHost(
  app: Pick<HostApp, 'flavor' | 'userDataDir'>,
): Pick<HostCapabilities, 'secretCustody' | 'freshAuthentication'> {
  if (process.platform !== 'linux') return {};
  return {
    secretCustody: ({ store }) => secretServiceCustody(keyringStoreName(store, app)),
    freshAuthentication: polkitAuthentication(
      `sudo install -m 644 ${shellWord(POLICY)} /usr/share/polkit-1/actions/`,
    ),
  };
}
