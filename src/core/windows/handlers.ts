/*
 * Ties channel names to calls on the window services. Reads and changes pass on the service's own
 * result, while an answer to an earlier ask goes in by its id and returns OK.
 */
import { type BrowserViewer, currentViewer } from '../actor.ts';
import { handlers, OK } from '../dispatcher/handlers.ts';
import type { KeyReminders } from './keyReminders.ts';
import type { PageOpener } from './openExternal.ts';
import type { OwnWindow } from './ownWindow.ts';
import type { Presence } from './presence.ts';
import type { AskedWindows } from './viewWindows.ts';

export function presenceHandlers(presence: Presence) {
  return handlers({
    'amx:presence:get': () => presence.get(),
    'amx:presence:set': (wanted) => presence.set(wanted),
  });
}

export function viewWindowHandlers(windows: AskedWindows) {
  return handlers({
    'amx:window:answer': (id, answer) => {
      // Once the wait is over the id has left the map, so a late answer changes nothing and its
      // sender still gets OK.
      windows.answer(id, answer);
      return OK;
    },
  });
}

export function pageHandlers({ signInReturns }: PageOpener) {
  return handlers({ 'amx:auth:return': (id, path) => signInReturns.take(id, path) });
}

/**
 * When no window answers within the wait, get resolves to null but set rejects, so callers must
 * handle both.
 */
export function keyReminderHandlers(reminders: KeyReminders) {
  return handlers({
    'amx:settings:key-reminders:get': () => reminders.get(),
    'amx:settings:key-reminders:set': (on) => reminders.set(on),
    'amx:settings:key-reminders:answer': (id, on) => {
      reminders.answer(id, on);
      return OK;
    },
  });
}

/** The dispatcher lets these through only with the window that asks. */
export function ownWindowHandlers(ownWindow: OwnWindow) {
  const fromWindow = (act: (window: BrowserViewer) => void) => {
    const window = currentViewer();
    // Without a current viewer there is nothing to register or compare, so the call is dropped and
    // still answered with OK.
    if (window !== undefined) act(window);
    return OK;
  };
  return handlers({
    'amx:own-window:here': () => fromWindow((window) => ownWindow.register(window)),
    'amx:own-window:focused': (focused) => fromWindow((window) => ownWindow.focus(window, focused)),
    'amx:own-window:answer': (id, answer) => fromWindow((window) => ownWindow.answer(window, id, answer)),
  });
}
