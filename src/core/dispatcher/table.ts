/*
 * Builds the one table in which the dispatcher looks up a channel's handler. Each area's function
 * is called once with the services it needs and gives back its handlers, and `joinHandlers`
 * flattens them into a map. `read` leads back into that same table: the dispatcher's `answer`
 * stands behind it, and that is not yet initialized while this function runs, so an area may call
 * `read` only when it handles a request, not while its handlers are being built. Such a read goes
 * straight to the handler, past the actor check, the parsing and the settings queue.
 */
import type { InvokeChannel } from '../../shared/ipc.ts';
import { customApiHandlers } from '../accounts/customApi/handlers.ts';
import { accountHandlers, signInHandlers } from '../accounts/handlers.ts';
import { activityHandlers } from '../activity/activityFeed.ts';
import { automationHandlers } from '../automations/handlers.ts';
import { batchHandlers } from '../batches/handlers.ts';
import { boardHandlers } from '../board/handlers.ts';
import { browserHandlers } from '../browser/handlers.ts';
import { cardHandlers } from '../cards/handlers.ts';
import { computerHandlers } from '../computers/handlers.ts';
import { conversationHandlers } from '../conversation/handlers.ts';
import { crewHandlers } from '../crew/handlers.ts';
import { crewmateTabHandlers } from '../crew/turns/handlersTab.ts';
import { decisionHandlers } from '../decisions/handlers.ts';
import { deviceHandlers } from '../devices/handlers.ts';
import type { CoreEventSink } from '../events.ts';
import { firstRunHandlers } from '../firstRun/firstRun.ts';
import { forgeHandlers } from '../forge/handlers.ts';
import type { HostCapabilities } from '../host.ts';
import { integrationHandlers } from '../integrations/handlers.ts';
import { knowledgeHandlers } from '../knowledge/handlers.ts';
import { priceSteps } from '../models/priceSteps.ts';
import { observeHandlers } from '../observe/handlers.ts';
import { panelHandlers } from '../panels/handlers.ts';
import { personalHandlers } from '../personal/handlers.ts';
import { placedHandlers } from '../placed/handlers.ts';
import { preferenceHandlers, settingsHandlers } from '../preferences/handlers.ts';
import { projectHandlers } from '../projects/handlers.ts';
import { quotaHandlers } from '../quota/handlers.ts';
import { usageHandlers } from '../recordReads/handlers.ts';
import { releaseNotesHandlers } from '../releaseNotes/handlers.ts';
import { resetHandlers } from '../reset/handlers.ts';
import { crewModelHandlers } from '../routing/handlers.ts';
import { runbookHandlers } from '../runbooks/handlers.ts';
import { secretHandlers } from '../secrets/handlers.ts';
import type { CoreServices } from '../services.ts';
import { sharingHandlers } from '../sharing/handlers.ts';
import { sqlHandlers } from '../sql/sqlReader.ts';
import { seatHandlers } from '../steerwright/handlers.ts';
import { taskHandlers } from '../tasks/handlers.ts';
import { updateHandlers } from '../update/handlers.ts';
import { usageConnectionHandlers } from '../usageReport/handlers.ts';
import {
  keyReminderHandlers,
  ownWindowHandlers,
  pageHandlers,
  presenceHandlers,
  viewWindowHandlers,
} from '../windows/handlers.ts';
import { appHandlers } from './appHandlers.ts';
import { AWAITED_CHANNELS } from './awaitedChannels.ts';
import { type HandlerTable, joinHandlers } from './handlers.ts';

/** Every area's handlers in one table. Each area adds one line here. */
export function coreHandlers(
  services: CoreServices,
  host: HostCapabilities,
  emit: CoreEventSink,
  read: (channel: InvokeChannel) => unknown,
): HandlerTable {
  // Taken off `services` once and passed on as a bare function, so it is called without `services`
  // as its `this`, and a later replacement on `services` would not reach the seat handlers.
  const { modelsChanged } = services;
  // The return type is what keeps this list complete. Drop an area's line and the result becomes
  // `channelsWithoutHandler`, which is no `HandlerTable`, so the compile error names the channels
  // left over. Give 'amx:cards:log' a handler while it is still awaited and it becomes
  // `channelsWithTwoPlaces`, so both edits belong together. At run time the awaited list is not
  // looked at: such a channel is simply absent from the map, and the dispatcher refuses it.
  return joinHandlers(
    [
      activityHandlers(services.activity),
      automationHandlers(services),
      computerHandlers(services),
      usageHandlers(services.recordReader),
      sqlHandlers(services.sql),
      appHandlers(host),
      ownWindowHandlers(services.ownWindow),
      presenceHandlers(services.presence),
      keyReminderHandlers(services.keyReminders),
      pageHandlers(services.pages),
      viewWindowHandlers(services.viewWindows),
      preferenceHandlers(services),
      settingsHandlers(services.settings, emit, () => priceSteps(services)),
      signInHandlers(services.signIns),
      projectHandlers(services),
      batchHandlers(services),
      forgeHandlers(services),
      boardHandlers(services),
      taskHandlers(services.tasks, services.broadcastEvent),
      crewHandlers(services),
      crewmateTabHandlers(services),
      cardHandlers(services),
      browserHandlers(services),
      conversationHandlers(services),
      resetHandlers(services),
      runbookHandlers(services),
      seatHandlers(services, modelsChanged),
      accountHandlers(services),
      customApiHandlers(services),
      crewModelHandlers(services.crewModels),
      secretHandlers(services),
      decisionHandlers(services.decisionModels),
      knowledgeHandlers(services),
      quotaHandlers(services.quota),
      firstRunHandlers(services.firstRun),
      personalHandlers(services),
      panelHandlers(services, read),
      integrationHandlers(services),
      deviceHandlers(services.devices, services.nearbyMacs),
      observeHandlers(services),
      sharingHandlers(services.sharing),
      usageConnectionHandlers(services.usageConnection),
      placedHandlers(services),
      updateHandlers(services.updateChecker),
      releaseNotesHandlers(services),
    ],
    AWAITED_CHANNELS,
  );
}
