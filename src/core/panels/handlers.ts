/*
 * Answers the channels by which panels read settings, learn their places, ask for a settings
 * change and ask the steerwright for something. Reads go through `read`, and what comes back for
 * the layout and the panel list is parsed before it is combined. A change is handed to
 * `panelChange` with the grants of the panel concerned, while an ask ends as news in the inbox.
 */
import type { InvokeChannel } from '../../shared/ipc.ts';
import { APP_PANELS, namedPanels } from '../../shared/panels/appPanels.ts';
import { panelSettingsNow } from '../../shared/panels/panelSettings.ts';
import { personalSnapshotSchema } from '../../shared/panels/snapshot.ts';
import { layoutSchema } from '../../shared/records/layout.ts';
import type { TaskBoard } from '../../shared/records/taskBoard.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { PersonalExtensions } from '../personal/extensions/personalExtensions.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { panelAskWake } from '../wakes/panels.ts';
import { type PanelChangeHost, panelChange } from './panelChange.ts';
import { waitingPanels } from './waitingPanels.ts';

export interface PanelServices {
  readonly appRequests: Pick<PanelChangeHost, 'ask'>;
  readonly personalExtensions: Pick<PersonalExtensions, 'noteUpdateAsked' | 'snapshot'>;
  readonly inbox: Pick<InboxStore, 'enqueueNews'>;
  /**
   * A method, so each request for the places sees the board as it stands then.
   */
  readonly taskBoard: { board(): Pick<TaskBoard, 'tasks' | 'closedLeftOut'> };
}

/** `read` asks a channel without arguments, as whoever reads the settings now. */
export function panelHandlers(
  { appRequests, personalExtensions, inbox, taskBoard }: PanelServices,
  read: (channel: InvokeChannel) => unknown,
) {
  const viewOf = (id: string) => personalExtensions.snapshot.extensions.find((view) => view.id === id);
  return handlers({
    'amx:plugins:settings:current': (names) => panelSettingsNow(names, read),
    'amx:settings:panel-places:get': async () => ({
      layout: layoutSchema.parse(await read('amx:settings:layout:get')),
      panels: namedPanels(personalSnapshotSchema.parse(await read('amx:plugins:list'))),
      waiting: [...(await waitingPanels({ board: () => taskBoard.board(), read }))],
    }),
    'amx:plugins:settings:change': (asked) =>
      panelChange(asked, {
        // The app's own panels are looked up first, so a personal panel with the same id can't
        // bring its own grants. An id found in neither place gives undefined, which `panelChange`
        // takes as no grants.
        changesOf: (id) => (APP_PANELS.find((panel) => panel.id === id) ?? viewOf(id))?.changes,
        ask: (...request) => appRequests.ask(...request),
      }),
    'amx:plugins:ask': (id, about) => {
      const view = viewOf(id);
      // An unknown id gives no wake, and then nothing is queued or noted; the answer is `ok: true`
      // all the same.
      const wake = view && panelAskWake(view, about);
      if (wake) inbox.enqueueNews(STEERWRIGHT_RECIPIENT, wake, 'agent');
      // Comes after the queueing: if that throws, the update isn't noted as asked.
      if (wake && about === 'update') personalExtensions.noteUpdateAsked(id);
      return { ok: true } as const;
    },
  });
}
