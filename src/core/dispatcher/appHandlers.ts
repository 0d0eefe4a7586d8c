/*
 * Tells a caller this host's version, platform, protocol and capabilities, and has the host's
 * voice part get the speech model ready.
 */
import { CONTRACT_CHANGES } from '../../shared/contract/contractChanges.ts';
import { PROTOCOL_VERSION } from '../../shared/contract/version.ts';
import { coreNoSpeechModel } from '../../shared/i18n/messages.ts';
import { HOME_CAPABILITIES } from '../../shared/ipc.ts';
import type { HostCapabilities } from '../host.ts';
import { handlers, OK } from './handlers.ts';

export function appHandlers(host: HostCapabilities) {
  const { version, platform } = host.app;
  return handlers({
    'amx:app:healthcheck': () => ({
      ...OK,
      version,
      platform,
      protocolVersion: PROTOCOL_VERSION,
      capabilities: [...HOME_CAPABILITIES, ...(host.secretCustody ? ['secrets'] : [])],
      changes: [...CONTRACT_CHANGES.names],
    }),
    'amx:voice:ensure-model': async () => {
      // A host without voice is refused with a worded error before any work starts; OK is answered
      // only once `ensureModel` has resolved.
      if (host.voice === undefined) throw new Error(coreNoSpeechModel());
      await host.voice.ensureModel(() => {});
      return OK;
    },
  });
}
