import { isProgressTool } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import { overlay } from '../common/overlay.ts';
import { requestTimeoutErrorMessage, turnTimeoutErrorMessage } from './boundWords.ts';
import type { ModelSession, SessionEvent, SessionFactory, WatchedBounds } from './contract.ts';

/**
 * Cuts turns that outlive the time bounds of their session's spec. One watcher wraps every backend's factory,
 * and one pass on the home's clock serves all watched sessions.
 */
export class BoundsWatcher {
  readonly #clock: SessionClock;
  readonly #live = new Set<WatchedTurns>();
  #unregister: (() => void) | undefined;

  constructor(clock: SessionClock) {
    this.#clock = clock;
  }

  /** The backend's factory, whose sessions are watched when their spec names bounds. */
  factory(backend: SessionFactory): SessionFactory {
    return {
      backend: backend.backend,
      controlProfile: backend.controlProfile,
      open: async (spec) => {
        const session = await backend.open(spec);
        const { requestTimeoutMs = 0, turnTimeoutMs = 0 } = spec.bounds?.watched ?? {};
        if (requestTimeoutMs === 0 && turnTimeoutMs === 0) return session;
        return this.#watch(session, { requestTimeoutMs, turnTimeoutMs });
      },
    };
  }

  #watch(session: ModelSession, bounds: WatchedBounds): ModelSession {
    const turns = new WatchedTurns(session, bounds, this.#clock);
    this.#live.add(turns);
    this.#unregister ??= this.#clock.register('session-bounds', TICK_PERIOD_MS, (now) => {
      for (const watched of this.#live) watched.check(now);
    });
    return overlay(session, {
      prompt: (text, pictures) => turns.during(() => session.prompt(text, pictures)),
      dispose: () => {
        session.dispose();
        const leave = () => this.#leave(turns);
        void session.closed().then(leave, leave);
      },
    });
  }

  #leave(turns: WatchedTurns): void {
    this.#live.delete(turns);
    if (this.#live.size > 0) return;
    this.#unregister?.();
    this.#unregister = undefined;
  }
}

/** The clocks of one session's pending prompt: of its present model request and of its present turn. */
class WatchedTurns {
  readonly #session: ModelSession;
  readonly #bounds: WatchedBounds;
  readonly #clock: SessionClock;
  readonly #callsInFlight = new Set<string>();
  #state: 'idle' | 'watching' | 'cut' = 'idle';
  #requestSince = 0;
  #turnSince = 0;

  constructor(session: ModelSession, bounds: WatchedBounds, clock: SessionClock) {
    this.#session = session;
    this.#bounds = bounds;
    this.#clock = clock;
    session.subscribe((event) => this.#hear(event));
  }

  async during(prompt: () => Promise<void>): Promise<void> {
    const first = this.#state === 'idle';
    if (first) this.#startTurn();
    try {
      await prompt();
    } finally {
      if (first) this.#state = 'idle';
    }
  }

  check(now: number): void {
    if (this.#state !== 'watching') return;
    const reason = this.#overdue(now);
    if (reason === undefined) return;
    this.#state = 'cut';
    this.#session.abort(reason).catch(() => {
      // The turn goes on; its prompt's end starts the watch again, and the owner hears of the failure there.
    });
  }

  #overdue(now: number): string | undefined {
    const { requestTimeoutMs = 0, turnTimeoutMs = 0 } = this.#bounds;
    const requestRuns = requestTimeoutMs > 0 && this.#callsInFlight.size === 0;
    if (requestRuns && now - this.#requestSince >= requestTimeoutMs) {
      return requestTimeoutErrorMessage(requestTimeoutMs);
    }
    if (turnTimeoutMs > 0 && now - this.#turnSince >= turnTimeoutMs)
      return turnTimeoutErrorMessage(turnTimeoutMs);
    return undefined;
  }

  #hear(event: SessionEvent): void {
    if (event.type === 'turn_closed') {
      if (this.#state !== 'idle') this.#startTurn();
    } else if (event.type === 'request_started') {
      this.#requestSince = this.#clock.now();
    } else if (event.type === 'tool_start' && !isProgressTool(event.toolName)) {
      this.#callsInFlight.add(event.callId);
    } else if (event.type === 'tool_end' && this.#callsInFlight.delete(event.callId)) {
      this.#requestSince = this.#clock.now();
    }
  }

  /** A cut turn may never tell the end of its calls, so each turn begins without any. */
  #startTurn(): void {
    this.#state = 'watching';
    this.#callsInFlight.clear();
    this.#turnSince = this.#clock.now();
    this.#requestSince = this.#turnSince;
  }
}
