/*
 * Answers the choice of where a project runs, and the requests of computers that run work for this
 * home. The choice is settled here: the words are turned into a computer, which is then stored for
 * the project. The other channels share one wrapper, which takes the asking computer from the
 * current actor and passes the request to `workAnswers` under the channel's own name.
 */
import { errorWords } from '../../shared/common/errorWords.ts';
import { projectsRunsOnFailed } from '../../shared/i18n/messages.ts';
import type { WorkInvokeChannel } from '../../shared/ipc.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import { RUNS_ON_THIS_MAC } from '../../shared/records/taskPolicies.ts';
import { currentActor } from '../actor.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import type { WorkAnswer, WorkAnswers, WorkRequest } from './workAnswers.ts';
import type { WorkPlaces } from './workPlaces.ts';

export interface PlacedServices {
  readonly workAnswers: WorkAnswers;
  readonly workPlaces: Pick<WorkPlaces, 'chosen' | 'nameOf'>;
  readonly repoRegistry: Pick<RepoRegistry, 'setRunsOn'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** Where projects run, and what only computers that run work ask. The dispatcher lets nobody else come here. */
export function placedHandlers({
  workAnswers: answers,
  workPlaces,
  repoRegistry,
  broadcastEvent,
}: PlacedServices) {
  // The channel name given here fixes the types of request and answer, so an entry below can't
  // pair one channel with the shape of another.
  const of =
    <Channel extends WorkInvokeChannel>(channel: Channel) =>
    async (request: WorkRequest<Channel>): Promise<WorkAnswer<Channel>> => {
      // The actor is read for each request, not when the table is built. The device id handed on
      // comes from it and not from the request, so what a computer writes in its request doesn't
      // decide whom it is taken for.
      const actor = currentActor();
      if (actor?.kind !== 'device') throw new Error(`${channel} is asked only by a computer that runs work`);
      return answers.answer(actor.deviceId, channel, request);
    };
  return handlers({
    'amx:devices:runs-on': (repoId, words) => {
      try {
        // Null words mean this computer, with no lookup. `chosen` can come to the same constant,
        // and both end as null in `runsOn`, which is what gets stored and answered.
        const computer = words === null ? RUNS_ON_THIS_MAC : workPlaces.chosen(words);
        const runsOn = computer === RUNS_ON_THIS_MAC ? null : computer;
        return {
          ...repoRegistry.setRunsOn(repoId, runsOn),
          computer: runsOn === null ? null : workPlaces.nameOf(runsOn),
        };
      } catch (error) {
        // A failure is told twice: as a note to whoever listens to events, and as the error itself
        // to the caller, who would otherwise take the change for made.
        const text = projectsRunsOnFailed({ reason: errorWords(error) });
        broadcastEvent({ type: 'steerwright_note', text });
        throw error;
      }
    },
    'amx:work:events': of('amx:work:events'),
    'amx:work:tasks': of('amx:work:tasks'),
    'amx:work:report': of('amx:work:report'),
    'amx:work:progress': of('amx:work:progress'),
    'amx:work:followup': of('amx:work:followup'),
    'amx:work:card': of('amx:work:card'),
    'amx:work:card-refused': of('amx:work:card-refused'),
    'amx:work:close-card': of('amx:work:close-card'),
    'amx:work:reply': of('amx:work:reply'),
    'amx:work:check-change': of('amx:work:check-change'),
    'amx:work:prepare-change': of('amx:work:prepare-change'),
    'amx:work:open-change': of('amx:work:open-change'),
    'amx:work:show-merge-card': of('amx:work:show-merge-card'),
    'amx:work:read-workflow': of('amx:work:read-workflow'),
    'amx:work:download-artifact': of('amx:work:download-artifact'),
    'amx:work:github-read': of('amx:work:github-read'),
    'amx:work:github-write': of('amx:work:github-write'),
    'amx:work:knowledge': of('amx:work:knowledge'),
    'amx:work:job-exit': of('amx:work:job-exit'),
  });
}
