/*
 * Builds the first-run service from the core's live parts. Each fact is a function that asks
 * settings, accounts, tasks or cards anew when the service calls it, so no answer is kept here
 * between two looks. The gate and the connection to be checked rest on the same helper and
 * therefore speak of the same account.
 */
import { FIRST_CREWMATE_NOTE } from '../../shared/firstCrewmateNote.ts';
import { isCustomApiProvider } from '../../shared/providers.ts';
import type { FreshCheck } from '../../shared/records/firstRun.ts';
import { WELCOME_NOTE } from '../../shared/welcome/welcomeNote.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { CustomConnections } from '../accounts/customApi/customConnections.ts';
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { SharingService } from '../sharing/sharingService.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type FirstRunOptions, FirstRunService } from './firstRun.ts';

export interface FirstRunGround {
  readonly settings: FirstRunOptions['settings'] & Pick<SettingsStore, 'getSteerwrightModel'>;
  readonly accounts: Pick<AccountVault, 'list'>;
  readonly customConnections: Pick<CustomConnections, 'unchecked'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly tasks: Pick<TaskService, 'capture' | 'list'>;
  readonly cards: Pick<CardService, 'addRecordedSteerwrightNote'>;
  readonly thinking: {
    readonly isProvided: (besides?: string) => boolean;
    readonly isReady: () => boolean;
  };
}

export interface FirstRunAwaits {
  readonly sharing: Pick<SharingService, 'reached'>;
}

/**
 * `later` is called at each report and not while building, so what it returns need not exist yet
 * when the service is made.
 */
export function createFirstRun(ground: FirstRunGround, later: () => FirstRunAwaits) {
  const { settings, ticker, tasks, cards, thinking } = ground;
  const firstRun = new FirstRunService({
    settings,
    now: ticker.now,
    report: (step) => later().sharing.reached(`ftue_${step}`),
    facts: {
      gateOpen: () => !thinking.isProvided(freshCheckOf(ground)?.accountId),
      freshCheck: () => freshCheckOf(ground),
      usable: thinking.isReady,
      hasActivity: () => tasks.capture.lastTurn() !== null,
      createWelcome: (record) =>
        cards.addRecordedSteerwrightNote(WELCOME_NOTE, record, { onTop: true, replies: false }),
      // The task that is just starting is left out by its id, since it may already carry a start
      // time when this is asked. Work that never started doesn't count.
      hasCrewHistory: (taskId) =>
        tasks
          .list()
          .some(({ id, kind, startedAt }) => kind === 'work' && startedAt !== null && id !== taskId),
      // Sorts the closing times of finished work in ascending order and takes the third: 30, 10,
      // 40 and 20 give 30. With fewer than three the index finds nothing, which becomes null.
      thirdCrewmateDone: () =>
        tasks
          .list()
          .flatMap(({ kind, startedAt, status, closedAt }) =>
            kind === 'work' && startedAt !== null && status === 'done' && closedAt !== null ? closedAt : [],
          )
          .toSorted((one, other) => one - other)[2] ?? null,
      // The recorder does nothing because no card id is kept for this note; the service itself
      // decides whether it is put up.
      createFirstCrewmateNote: () =>
        void cards.addRecordedSteerwrightNote(FIRST_CREWMATE_NOTE, () => {}, { onTop: true, replies: false }),
    },
  });
  return { firstRun };
}

/** The connection that the steerwright is to think with, while models of it were not checked since they were saved. */
function freshCheckOf({
  settings,
  accounts,
  customConnections,
}: Pick<FirstRunGround, 'accounts' | 'customConnections' | 'settings'>): FreshCheck | undefined {
  const { provider = '' } = settings.getSteerwrightModel() ?? {};
  if (!isCustomApiProvider(provider)) return undefined;
  // The first enabled account of the provider decides, and a disabled one is never offered for a
  // check.
  const account = accounts.list(provider).find(({ enabled }) => enabled);
  const models = account ? customConnections.unchecked(account.id) : [];
  return account && models.length > 0
    ? { accountId: account.id, label: account.label, models: [...models] }
    : undefined;
}
