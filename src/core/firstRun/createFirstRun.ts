import { FIRST_CREWMATE_NOTE } from '../../shared/firstCrewmateNote.ts';
import { WELCOME_NOTE } from '../../shared/welcome/welcomeNote.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type FirstRunOptions, FirstRunService } from './firstRun.ts';

export interface FirstRunGround {
  readonly settings: FirstRunOptions['settings'];
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: Pick<TaskService, 'capture' | 'list'>;
  readonly cards: Pick<CardService, 'addRecordedSteerwrightNote'>;
  readonly thinking: { readonly isProvided: () => boolean; readonly isReady: () => boolean };
}

export function createFirstRun({ settings, ticker, tasks, cards, thinking }: FirstRunGround) {
  const firstRun = new FirstRunService({
    settings,
    now: ticker.now,
    facts: {
      gateOpen: () => !thinking.isProvided(),
      freshCheck: () => undefined,
      usable: thinking.isReady,
      hasActivity: () => tasks.capture.lastTurn() !== null,
      createWelcome: (record) =>
        cards.addRecordedSteerwrightNote(WELCOME_NOTE, record, { onTop: true, replies: false }),
      hasCrewHistory: (taskId) =>
        tasks
          .list()
          .some(({ id, kind, startedAt }) => kind === 'work' && startedAt !== null && id !== taskId),
      thirdCrewmateDone: () =>
        tasks
          .list()
          .flatMap(({ kind, startedAt, status, closedAt }) =>
            kind === 'work' && startedAt !== null && status === 'done' && closedAt !== null ? closedAt : [],
          )
          .toSorted((one, other) => one - other)[2] ?? null,
      createFirstCrewmateNote: () =>
        void cards.addRecordedSteerwrightNote(FIRST_CREWMATE_NOTE, () => {}, { onTop: true, replies: false }),
    },
  });
  return { firstRun };
}
