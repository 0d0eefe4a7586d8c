import { type BrowserViewer, currentViewer } from '../actor.ts';
import type { HandlersFor } from '../dispatcher/handlers.ts';
import type { OwnWindow } from './ownWindow.ts';
import type { Presence } from './presence.ts';

const OK = { ok: true } as const;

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
