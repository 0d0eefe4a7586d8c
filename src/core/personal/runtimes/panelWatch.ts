export interface PanelClock {
  /** The time of day, in milliseconds. */
  now(): number;
  /** The milliseconds since some moment, whatever happens to the time of day. */
  elapsed(): number;
  /** Answers what ends it. */
  every(ms: number, run: () => void): () => void;
}

export interface RuntimeSettings {
  /** How often a process says that its event loop is free, and how often that is looked at. */
  readonly beatMs: number;
  /** A process that is silent for so long is stopped. */
  readonly silenceMs: number;
  /** How long a process may take until its first beat, and from there until its module has loaded. */
  readonly startMs: number;
  /** How long the end of a killed process is waited for. */
  readonly killWaitMs: number;
}

/** Far beyond what a busy computer delays: a panel that is stopped by mistake stays so until somebody notices. */
export const RUNTIME_SETTINGS: RuntimeSettings = {
  beatMs: 5_000,
  silenceMs: 30_000,
  startMs: 60_000,
  killWaitMs: 10_000,
};

export const SYSTEM_CLOCK: PanelClock = {
  now: Date.now,
  elapsed: () => performance.now(),
  every(ms, run) {
    const timer = setInterval(run, ms).unref();
    return () => clearInterval(timer);
  },
};

type Stage = 'starting' | 'loading' | 'running';

/** Notices when a process has been silent for too long, or never gets its module loaded. */
export class PanelWatch {
  readonly end: () => void;
  readonly #settings: RuntimeSettings;
  readonly #clock: PanelClock;
  readonly #tooLong: (silentMs: number) => void;
  /** Nothing of the panel runs before the first beat, so a slow start is no silence. */
  #stage: Stage = 'starting';
  #stageSince: number;
  #lastBeat: number;
  #lastCheck: number;

  constructor(settings: RuntimeSettings, clock: PanelClock, tooLong: (silentMs: number) => void) {
    this.#settings = settings;
    this.#clock = clock;
    this.#tooLong = tooLong;
    const now = clock.elapsed();
    this.#stageSince = now;
    this.#lastBeat = now;
    this.#lastCheck = now;
    this.end = clock.every(settings.beatMs, () => this.#check());
  }

  beat(): void {
    this.#lastBeat = this.#clock.elapsed();
    if (this.#stage === 'starting') this.#enter('loading');
  }

  loaded(): void {
    this.beat();
    this.#enter('running');
  }

  #enter(stage: Stage): void {
    this.#stage = stage;
    this.#stageSince = this.#lastBeat;
  }

  #check(): void {
    const { silenceMs, startMs } = this.#settings;
    const now = this.#clock.elapsed();
    const hasSlept = now - this.#lastCheck > silenceMs / 2;
    this.#lastCheck = now;
    if (hasSlept) {
      // The whole computer slept, or the app was held up: no process could be heard.
      this.#lastBeat = now;
      this.#stageSince = now;
    } else if (this.#stage !== 'starting' && now - this.#lastBeat >= silenceMs) this.#tooLong(silenceMs);
    else if (this.#stage !== 'running' && now - this.#stageSince >= startMs) this.#tooLong(startMs);
  }
}
