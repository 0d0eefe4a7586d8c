/*
 * Connects a page's requests about its own window to the keyboard, overlay and notification parts,
 * which hold the state. The handlers keep nothing themselves: they look up the asking window's
 * commands, pass the arguments on and shape the answer.
 */
import type { HostPlatform } from '../../core/host.ts';
import type { CardOverlay } from '../cardOverlay.ts';
import type { CardNotices } from '../host/notifications.ts';
import type { PanelKeys } from '../keyboard/panelKeys.ts';
import type { WindowCommands } from '../keyboard/windowCommands.ts';
import type { WebWindow } from '../webview/webview.ts';
import { hostHandlers, OK } from './hostHandlers.ts';

export interface WindowHandlersOptions {
  readonly notices: Pick<CardNotices, 'takeNotifiedCard'>;
  /**
   * Undefined for a window without commands; the keyboard handlers then skip that step and still
   * answer OK.
   */
  readonly commandsOf: (window: WebWindow) => WindowCommands | undefined;
  readonly panelKeys: Pick<PanelKeys, 'offer'>;
  readonly overlay: CardOverlay;
  readonly platform: HostPlatform;
}

/** What a window's page asks about the window itself. */
export function windowHandlers(options: WindowHandlersOptions) {
  const { notices, commandsOf, panelKeys, overlay, platform } = options;
  return hostHandlers({
    'amx:cards:take-notified': () => ({ cardId: notices.takeNotifiedCard() }),
    'amx:keyboard:offer': (window, key, frame) => {
      commandsOf(window)?.offerWindowKey(key, frame);
      return OK;
    },
    'amx:keyboard:panels': async (window, commands) => {
      // Stored before the refresh, so that whatever the refresh reads from the panel keys already
      // holds the new commands.
      panelKeys.offer(window, commands);
      await commandsOf(window)?.refresh();
      return OK;
    },
    'amx:keyboard:record': async (window, recording) => {
      // Awaited, so the page hears OK only once the switch to or from recording is done.
      await commandsOf(window)?.recordWindowKeys(recording);
      return OK;
    },
    'amx:overlay:open': async (window, start) => ({ lent: await overlay.open(window, start) }),
    'amx:overlay:start': () => {
      // With no start, both answers are null. A start with only a text "hi" gives cardId null and
      // lent { text: "hi" }.
      const { cardId = null, text } = overlay.start ?? {};
      return { cardId, lent: text === undefined ? null : { text } };
    },
    'amx:overlay:keep': (_, text) => {
      overlay.keep(text);
      return OK;
    },
    // Linux asks nobody; elsewhere the system decides for the browser, and tells nobody else.
    'amx:voice:mic-access': () => ({ access: platform === 'linux' ? 'granted' : 'unknown' }),
  });
}
