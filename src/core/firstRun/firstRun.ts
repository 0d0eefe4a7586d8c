import type { CrewWord, FirstRunRecord, FirstRunView, FreshCheck } from '../../shared/records/firstRun.ts';
import { handlers } from '../dispatcher/handlers.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';

/** What an install goes through from its first window to its first message. */
export type FirstRunStep = 'gate_shown' | 'signed_in' | 'first_turn';

/** What is read afresh whenever the first run is looked at. */
export interface FirstRunFacts {
  /** Nothing can answer for the steerwright yet. */
  readonly gateOpen: () => boolean;
  /** A connection of the person's own that only has to be checked again. */
  readonly freshCheck: () => FreshCheck | undefined;
  /** The steerwright can serve a turn now, and not only has something to think with. */
  readonly usable: () => boolean;
  /** Something was ever done in this install. */
  readonly hasActivity: () => boolean;
  /** Puts the welcome up. `record` keeps that with its card's id, together with the card or not at all. */
  readonly createWelcome: (record: (cardId: string) => void) => void;
  /** Whether a crewmate has worked on anything but this task. */
  readonly hasCrewHistory: (taskId: string) => boolean;
  /** When a third crewmate had finished its work; null while fewer have. */
  readonly thirdCrewmateDone: () => number | null;
  /** Tells the captain what a crewmate at work means for them. */
  readonly createFirstCrewmateNote: () => void;
}

export interface FirstRunOptions {
  readonly settings: Pick<SettingsStore, 'getFirstRun' | 'setFirstRun'>;
  readonly facts: FirstRunFacts;
  readonly now: () => number;
  /** Hears each step once. */
  readonly report?: (step: FirstRunStep) => void;
}

const CREW_WORD_STAMPS = { working: 'workingWordAt', idle: 'idleWordAt' } as const satisfies Readonly<
  Record<CrewWord, keyof FirstRunRecord>
>;

/** Leads from nothing to a working steerwright: the gate, the one welcome behind it, and the first of everything. */
export class FirstRunService {
  readonly #options: FirstRunOptions;
  /** The gate as a window last saw it. */
  #shownOpen = false;
  #hasCrew = false;

  constructor(options: FirstRunOptions) {
    this.#options = options;
  }

  /** The first run as it stands. The welcome is up before a closed gate is answered. */
  view(): FirstRunView {
    this.reconcile();
    const { settings, facts } = this.#options;
    if (settings.getFirstRun().thirdCrewmateDoneAt === null) {
      const thirdCrewmateDoneAt = facts.thirdCrewmateDone();
      if (thirdCrewmateDoneAt !== null) this.#stamp({ thirdCrewmateDoneAt });
    }
    const record = settings.getFirstRun();
    const gateOpen = facts.gateOpen();
    const freshCheck = gateOpen ? facts.freshCheck() : undefined;
    if (gateOpen !== this.#shownOpen) this.#options.report?.(gateOpen ? 'gate_shown' : 'signed_in');
    this.#shownOpen = gateOpen;
    return {
      ...record,
      gateOpen,
      ...(freshCheck && { freshCheck }),
      untouched: record.firstTurnAt === null && record.welcomedAt === null && !facts.hasActivity(),
    };
  }

  /** Greets the captain once, as soon as the steerwright can answer them. */
  reconcile(): void {
    const { settings, facts, now } = this.#options;
    if (settings.getFirstRun().welcomeState !== 'pending' || facts.gateOpen() || !facts.usable()) return;
    // A home that was talked in before needs none either, whether or not its record says so.
    if (facts.hasActivity()) this.#stamp({ welcomeState: 'skipped' });
    else {
      facts.createWelcome((welcomeCardId) => {
        this.#stamp({ welcomeState: 'consumed', welcomeCardId, welcomedAt: now() });
      });
    }
  }

  /** The captain wrote to the steerwright. Whoever talks already needs no welcome. */
  noteCaptainTurn(): void {
    const { settings, now, report } = this.#options;
    const { firstTurnAt, welcomeState } = settings.getFirstRun();
    if (firstTurnAt !== null) return;
    this.#stamp({ firstTurnAt: now(), ...(welcomeState === 'pending' && { welcomeState: 'skipped' }) });
    report?.('first_turn');
  }

  /** A crewmate has started on a task; the first of an install is explained. */
  noteCrewmateStart(taskId: string): void {
    const { facts } = this.#options;
    if (!this.#hasCrew && !facts.hasCrewHistory(taskId)) facts.createFirstCrewmateNote();
    this.#hasCrew = true;
  }

  /** The stage taught what a word of the crew's means. */
  noteCrewWord(word: CrewWord): FirstRunView {
    const stamp = CREW_WORD_STAMPS[word];
    if (this.#options.settings.getFirstRun()[stamp] === null) this.#stamp({ [stamp]: this.#options.now() });
    return this.view();
  }

  #stamp(change: Partial<FirstRunRecord>): void {
    const { settings } = this.#options;
    settings.setFirstRun({ ...settings.getFirstRun(), ...change });
  }
}

export function firstRunHandlers(firstRun: FirstRunService) {
  return handlers({
    'amx:app:first-run': () => firstRun.view(),
    'amx:app:note-crew-word': (word) => firstRun.noteCrewWord(word),
  });
}
