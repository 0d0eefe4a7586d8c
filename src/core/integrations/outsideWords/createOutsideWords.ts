/*
 * Wires up what deletes words from outside once their days are over. A PanelReads takes care of
 * what panels stored and printed, and a SavedOutsideData gets it along with the database, paths
 * and clock; the latter alone is returned. What is in `ground` is used at once, while `later` is
 * called inside callbacks, so nothing in this function itself needs those services yet.
 */
import type { CardService } from '../../cards/cardService.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import { dataPath } from '../../common/dataFolder.ts';
import type { AppPaths } from '../../common/paths.ts';
import type { PersonalExtensions } from '../../personal/extensions/personalExtensions.ts';
import type { PersonalStore } from '../../personal/personalStore.ts';
import { panelLogAside } from '../../personal/runtimes/panelLog.ts';
import type { KeepsConversations } from '../../session/outsideWords/cleanConversation.ts';
import type { AppDatabase } from '../../storage/appDatabase.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { OutsideWordsStore } from '../../storage/outsideWordsStore.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { IntegrationsService } from '../integrationsService.ts';
import { PanelReads } from './panelReads.ts';
import { SavedOutsideData, type SavedOutsideDataHost, type WhileAside } from './savedOutsideData.ts';

export interface OutsideWordsGround {
  readonly db: AppDatabase;
  readonly paths: AppPaths;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly outsideReads: OutsideWordsStore;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly cards: Pick<CardService, 'readAnew'>;
  readonly personalStore: PersonalStore;
  readonly personalExtensions: Pick<PersonalExtensions, 'reaching'>;
  readonly claudeTranscripts: KeepsConversations;
  readonly placedWords: SavedOutsideDataHost['elsewhere'];
}

/**
 * Fetched anew through `later()` at each use, so a callback must not run before these exist.
 */
export interface OutsideWordsAwaits {
  readonly integrations: Pick<IntegrationsService, 'keptWords'>;
  readonly whileCrewmateAside: SavedOutsideDataHost['whileAside'];
  readonly steerwright: { readonly whileAside: WhileAside };
}

/** What came from outside, is saved here, and may be kept for some days only. */
export function createOutsideWords(ground: OutsideWordsGround, later: () => OutsideWordsAwaits) {
  const { db, paths, outsideReads: reads, tasks, personalExtensions } = ground;
  // Taken off its clock and passed on bare, so `now` has to work without a `this`.
  const { now } = ground.ticker;
  const log = dataPath(paths.userData, 'panels.log');
  const panels = new PanelReads({
    folder: dataPath(paths.userData, 'integrations'),
    store: ground.personalStore,
    logs: [log, panelLogAside(log)],
    kinds: () => later().integrations.keptWords(),
    // PanelReads asks this when its record can't be read and it must assume who read what. A label
    // leads to the names of its kept words, and a panel counts once its reach has one of those
    // names as an own key; inherited ones such as `constructor` don't match.
    readersOf(label) {
      const kept = later().integrations.keptWords();
      const names = kept.filter((words) => words.label === label).flatMap((words) => words.names);
      return personalExtensions
        .reaching()
        .filter(({ reach }) => names.some((name) => Object.hasOwn(reach, name)))
        .map(({ key }) => key);
    },
    now,
  });
  const savedOutsideData = new SavedOutsideData({
    ...{ db, paths, reads, tasks, panels, now },
    client: ground.claudeTranscripts,
    // The steerwright has its own way of being set aside; any other reader is passed on as a
    // crewmate's id.
    whileAside: (reader, work) =>
      reader === STEERWRIGHT_RECIPIENT
        ? later().steerwright.whileAside(work)
        : later().whileCrewmateAside(reader, work),
    elsewhere: ground.placedWords,
    recordChanged: () => ground.cards.readAnew(),
  });
  return { savedOutsideData };
}
