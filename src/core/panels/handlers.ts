import type { InvokeChannel } from '../../shared/ipc.ts';
import { panelSettingsNow } from '../../shared/panels/panelSettings.ts';
import { handlers } from '../dispatcher/handlers.ts';

/** `read` asks a channel without arguments, as whoever reads the settings now. */
export function panelHandlers(read: (channel: InvokeChannel) => unknown) {
  return handlers({ 'amx:plugins:settings:current': (names) => panelSettingsNow(names, read) });
}
