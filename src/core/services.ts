/*
 * Puts the core of a home together from a ground of host, database, event bus and closing stack.
 * `createServices` lays the areas over that ground in one chain, beginning with the paths and the
 * event sender of `sharedFacts`, and then starts the finished chain with the services it gathered.
 * Building and starting are two passes: a create function has only what came before it, while the
 * start functions run once everything is built. `CoreServices` is inferred from the chain, so a
 * new area appears in that type without being listed a second time.
 */
import type { ZwEvent } from '../shared/records/event.ts';
import { createConnectionFile } from './accounts/customApi/createConnectionFile.ts';
import { startConnectionFile } from './accounts/customApi/startConnectionFile.ts';
import { createActivity } from './activity/createActivity.ts';
import { agentAreas } from './agentAreas.ts';
import { createAttachments } from './attachments/createAttachments.ts';
import { createAutomations } from './automations/createAutomations.ts';
import { startAutomations } from './automations/startAutomations.ts';
import { createBatches } from './batches/createBatches.ts';
import { startBatches } from './batches/startBatches.ts';
import { createBoard } from './board/createBoard.ts';
import { startBoard } from './board/startBoard.ts';
import { createBrowsers } from './browser/createBrowsers.ts';
import { startBrowsers } from './browser/startBrowsers.ts';
import { createCards } from './cards/createCards.ts';
import { createClock } from './clock/createClock.ts';
import { appPathsFor } from './common/paths.ts';
import { createComputers } from './computers/createComputers.ts';
import { startComputers } from './computers/startComputers.ts';
import { createConversation } from './conversation/createConversation.ts';
import { createCrew } from './crew/createCrew.ts';
import { startCrew } from './crew/startCrew.ts';
import { createDecisions } from './decisions/createDecisions.ts';
import { createResetWeigher } from './decisions/savedResets/createResetWeigher.ts';
import { createTagging } from './decisions/tagging/createTagging.ts';
import { startTagging } from './decisions/tagging/startTagging.ts';
import { createDevices } from './devices/createDevices.ts';
import type { CoreEventBus } from './events.ts';
import { createFirstRun } from './firstRun/createFirstRun.ts';
import { startFirstRun } from './firstRun/startFirstRun.ts';
import { startFreeze } from './freeze/startFreeze.ts';
import type { HostCapabilities } from './host.ts';
import { createIntegrations } from './integrations/createIntegrations.ts';
import { createOutsideWords } from './integrations/outsideWords/createOutsideWords.ts';
import { startOutsideWords } from './integrations/outsideWords/startOutsideWords.ts';
import { startIntegrations } from './integrations/startIntegrations.ts';
import { createCorrections } from './knowledge/corrections/createCorrections.ts';
import { startCorrections } from './knowledge/corrections/startCorrections.ts';
import { createKnowledge } from './knowledge/createKnowledge.ts';
import { createModels } from './models/createModels.ts';
import { startModels } from './models/startModels.ts';
import { createObserve } from './observe/createObserve.ts';
import { createOutside } from './outside/createOutside.ts';
import { startOutside } from './outside/startOutside.ts';
import { createPersonal } from './personal/createPersonal.ts';
import { startPersonal } from './personal/startPersonal.ts';
import { createPlaced } from './placed/createPlaced.ts';
import { startPlaced } from './placed/startPlaced.ts';
import { createPlugins } from './plugins/createPlugins.ts';
import { startPlugins } from './plugins/startPlugins.ts';
import { createPreferences } from './preferences/createPreferences.ts';
import { createPrograms } from './programs/createPrograms.ts';
import { startPrograms } from './programs/startPrograms.ts';
import { createProjects } from './projects/createProjects.ts';
import { startProjects } from './projects/startProjects.ts';
import { createHomeQuota } from './quota/createHomeQuota.ts';
import { createQuota } from './quota/createQuota.ts';
import { startHomeQuota } from './quota/startHomeQuota.ts';
import { startQuota } from './quota/startQuota.ts';
import { createRecordReader } from './recordReads/createRecordReader.ts';
import { createReleaseNotes } from './releaseNotes/createReleaseNotes.ts';
import { startReleaseNotes } from './releaseNotes/startReleaseNotes.ts';
import { createReset } from './reset/createReset.ts';
import { createRouting } from './routing/createRouting.ts';
import { startRouting } from './routing/startRouting.ts';
import { createRunbooks } from './runbooks/createRunbooks.ts';
import { createSecrets } from './secrets/createSecrets.ts';
import { startSecrets } from './secrets/startSecrets.ts';
import { createSettling } from './settling/createSettling.ts';
import { startSettling } from './settling/startSettling.ts';
import { createSharing } from './sharing/createSharing.ts';
import { startSharing } from './sharing/startSharing.ts';
import { createSql } from './sql/createSql.ts';
import { createSteerwright } from './steerwright/createSteerwright.ts';
import { startSteerwright } from './steerwright/startSteerwright.ts';
import { createStores } from './storage/createStores.ts';
import type { AppDatabase } from './storage/database.ts';
import { startStores } from './storage/startStores.ts';
import { createTasks } from './tasks/createTasks.ts';
import { startTasks } from './tasks/startTasks.ts';
import { createUpdate } from './update/createUpdate.ts';
import { createUsageReport } from './usageReport/createUsageReport.ts';
import { startUsageReport } from './usageReport/startUsageReport.ts';
import { createWindows } from './windows/createWindows.ts';
import { Areas } from './wiring.ts';

/** What a home's core is built over. */
export interface CoreGround {
  /**
   * `sharedFacts` derives the home's paths from its `app.userDataDir`, so that folder has to be
   * settled before the core is built.
   */
  readonly host: HostCapabilities;
  /**
   * Nothing in `createServices` itself touches the database; it travels with the ground to the
   * areas that store something.
   */
  readonly db: AppDatabase;
  /**
   * `sharedFacts` wraps its `emit` for the areas, so whoever listens on this same bus receives
   * what they broadcast.
   */
  readonly events: CoreEventBus;
  /** Whoever holds something open registers its end here; the ends run in reverse order when the core stops. */
  readonly closing: AsyncDisposableStack;
  /**
   * Has to cope with `undefined` too, which stands for no language given.
   */
  readonly speak: (language: string | undefined) => void;
}

/** Every service of the home, by the name that handlers and other areas know it under. */
export type CoreServices = ReturnType<typeof createServices>;

/** Builds the home area by area, each from the ground and what stands above it, and then sets all of them going. */
export function createServices(ground: CoreGround) {
  // The order of this chain is the order of dependency: an area that needs another has to stand
  // below it, so moving a line up can take away what its create function reads. The second
  // argument, where there is one, is the area's start function, which is only handed over here and
  // runs later. `createDecisions`, for example, has none, while `createTagging` brings
  // `startTagging`. `sharedFacts` comes first because it needs the ground alone. The last link
  // adds no services, hence its empty object; it is there for `startFreeze`, which is handed over
  // after the other start functions.
  const home = Areas.over(ground)
    .with(sharedFacts)
    .with(createClock)
    .with(createStores, startStores)
    .with(createRunbooks)
    .with(createPreferences)
    .with(createWindows)
    .with(createAttachments)
    .withAll(agentAreas)
    .with(createRecordReader)
    .with(createSql)
    .with(createActivity)
    .with(createModels, startModels)
    .with(createConnectionFile, startConnectionFile)
    .with(createQuota, startQuota)
    .with(createRouting, startRouting)
    .with(createDecisions)
    .with(createTasks, startTasks)
    .with(createTagging, startTagging)
    .with(createResetWeigher)
    .with(createBrowsers, startBrowsers)
    .with(createCards)
    .with(createSecrets, startSecrets)
    .with(createComputers, startComputers)
    .with(createDevices)
    .with(createProjects, startProjects)
    .with(createPlaced, startPlaced)
    .with(createKnowledge)
    .with(createPersonal, startPersonal)
    .with(createPlugins, startPlugins)
    .with(createOutsideWords, startOutsideWords)
    .with(createIntegrations, startIntegrations)
    .with(createBoard, startBoard)
    .with(createConversation)
    .with(createCrew, startCrew)
    .with(createPrograms, startPrograms)
    .with(createSettling, startSettling)
    .with(createBatches, startBatches)
    .with(createOutside, startOutside)
    .with(createAutomations, startAutomations)
    .with(createCorrections, startCorrections)
    .with(createSteerwright, startSteerwright)
    .with(createHomeQuota, startHomeQuota)
    .with(createFirstRun, startFirstRun)
    .with(createReset)
    .with(createObserve)
    .with(createUpdate)
    .with(createReleaseNotes, startReleaseNotes)
    .with(createUsageReport, startUsageReport)
    .with(createSharing, startSharing)
    .with(() => ({}), startFreeze);
  // Comes after the whole chain, because the start functions get the complete set of services.
  // `startStores`, from near the top, is thereby given areas that were built long after the
  // stores, which `createStores` could not have had. An error thrown here reaches the caller of
  // `createServices`, who then gets no services, though the areas are already built.
  home.start(home.services);
  // Nothing above is awaited, so work that a start function leaves pending can still be under way
  // when the caller receives the services.
  return home.services;
}

/**
 * Asks for just these two parts of the ground and for no other area, which is what lets it stand
 * at the head of the chain.
 */
function sharedFacts({ host, events }: Pick<CoreGround, 'host' | 'events'>) {
  // The keys of this object are the names under which the areas further down find these two, so
  // renaming one changes `CoreServices` as well.
  return {
    paths: appPathsFor(host.app.userDataDir),
    // Closes over the bus, so an area can send an event without knowing the bus or the name of its
    // channel. Every event sent this way goes out under the one name `amx:event`, and its own type
    // has to tell listeners what it is.
    broadcastEvent: (event: ZwEvent) => events.emit('amx:event', event),
  };
}
