/*
 * Builds tables that map channel names to handlers over the services passed in. Nothing is kept
 * here between calls: a handler hands its arguments on and answers with the service's result, a
 * plain OK or, for the health check, the app's versions and abilities.
 */
import { CONTRACT_CHANGES } from '../shared/contract/contractChanges.ts';
import { PROTOCOL_VERSION } from '../shared/contract/version.ts';
import { coreNoSpeechModel } from '../shared/i18n/messages.ts';
import { HOME_CAPABILITIES } from '../shared/ipc.ts';
import { type BrowserViewer, currentViewer } from './actor.ts';
import type { HandlersFor } from './dispatcher/handlers.ts';
import type { HostCapabilities } from './host.ts';
import type { OwnWindow } from './ownWindow.ts';
import type { Presence } from './presence.ts';
import type { SignIns } from './signIns.ts';

const OK = { ok: true } as const;

export function appHandlers(
  host: HostCapabilities,
): HandlersFor<'amx:app:healthcheck' | 'amx:voice:ensure-model'> {
  const { version, platform } = host.app;
  return {
    'amx:app:healthcheck': () => ({
      ...OK,
      version,
      platform,
      protocolVersion: PROTOCOL_VERSION,
      capabilities: [...HOME_CAPABILITIES],
      changes: [...CONTRACT_CHANGES.names],
    }),
    'amx:voice:ensure-model': async () => {
      // Looked up at each call. Being async, the handler rejects here instead of throwing at its
      // caller.
      if (host.voice === undefined) throw new Error(coreNoSpeechModel());
      // The callback drops whatever is reported through it; the answer waits until the promise
      // settles.
      await host.voice.ensureModel(() => {});
      return OK;
    },
  };
}

export function presenceHandlers(presence: Presence): HandlersFor<'amx:presence:get' | 'amx:presence:set'> {
  return {
    'amx:presence:get': () => presence.get(),
    'amx:presence:set': (wanted) => presence.set(wanted),
  };
}

type OwnWindowChannels = 'amx:own-window:here' | 'amx:own-window:focused' | 'amx:own-window:answer';

/** The dispatcher lets these through only with the window that asks. */
export function ownWindowHandlers(ownWindow: OwnWindow): HandlersFor<OwnWindowChannels> {
  const fromWindow = (act: (window: BrowserViewer) => void) => {
    // The viewer is that of the current call, so it is read here and not when the table is built.
    // Without one nothing happens, and the answer is still OK.
    const window = currentViewer();
    if (window !== undefined) act(window);
    return OK;
  };
  return {
    'amx:own-window:here': () => fromWindow((window) => ownWindow.register(window)),
    'amx:own-window:focused': (focused) => fromWindow((window) => ownWindow.focus(window, focused)),
    'amx:own-window:answer': (id, answer) => fromWindow((window) => ownWindow.answer(window, id, answer)),
  };
}

export function signInHandlers(signIns: SignIns): HandlersFor<'amx:auth:prompt-reply' | 'amx:auth:stop'> {
  return {
    'amx:auth:prompt-reply': (promptId, value) => {
      // A null becomes undefined, while an empty string goes through as a reply.
      signIns.reply(promptId, value ?? undefined);
      return OK;
    },
    'amx:auth:stop': (signInId) => {
      signIns.stop(signInId);
      return OK;
    },
  };
}
