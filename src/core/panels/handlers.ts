import type { InvokeChannel } from '../../shared/ipc.ts';
import { namedPanels } from '../../shared/panels/appPanels.ts';
import { panelSettingsNow } from '../../shared/panels/panelSettings.ts';
import { personalSnapshotSchema } from '../../shared/panels/snapshot.ts';
import { layoutSchema } from '../../shared/records/layout.ts';
import { handlers } from '../dispatcher/handlers.ts';

/** `read` asks a channel without arguments, as whoever reads the settings now. */
export function panelHandlers(read: (channel: InvokeChannel) => unknown) {
  return handlers({
    'amx:plugins:settings:current': (names) => panelSettingsNow(names, read),
    'amx:settings:panel-places:get': async () => ({
      layout: layoutSchema.parse(await read('amx:settings:layout:get')),
      panels: namedPanels(personalSnapshotSchema.parse(await read('amx:plugins:list'))),
    }),
  });
}
