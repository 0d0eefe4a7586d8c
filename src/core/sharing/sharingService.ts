/*
 * Queues diagnostic events in the settings store, sends them one at a time through the telemetry
 * client, and holds the switches for diagnostics and contribution. An event goes from record into
 * the pending list; the send loop posts the first one and, once it is taken, moves it to the sent
 * list. Switches, ID and queues live in the store and are read afresh, while the instance itself
 * keeps just a retry timer and three flags. Each change to the sharing state is saved and then
 * emitted as a fresh view. Once close was called, no further send begins.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { sharingNoTerms } from '../../shared/i18n/messages.ts';
import {
  DIAGNOSTIC_VERSION_FIELD,
  type DiagnosticEventName,
  diagnosticDataViolation,
  FTUE_MILESTONES,
} from '../../shared/records/diagnostics.ts';
import type {
  DataTerms,
  Diagnostic,
  SharingAnswer,
  SharingPreview,
  SharingState,
  SharingSwitch,
  SharingView,
} from '../../shared/records/sharing.ts';
import type { CoreEventSink } from '../events.ts';
import type { Setting } from '../storage/settings/setting.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { TelemetryClient, TelemetryConfig } from './telemetryClient.ts';

/**
 * When this many wait, a new event is dropped and the older ones stay, so an install's first steps
 * outlast a long time without sending.
 */
export const DIAGNOSTICS_PENDING_CAP = 200;
/**
 * How many sent events stay for the preview; the oldest fall off first.
 */
export const DIAGNOSTICS_SENT_KEEP = 50;
export const DIAGNOSTICS_RETRY_MS = 15 * 60_000;

/** The names by which the endpoint knows the app since its first release. */
const EVENT_TITLE = 'Steerwright 3000';
const EVENT_ADDRESS = 'app://steerwright-3000/';

type Milestone = (typeof FTUE_MILESTONES)[number];

/** Each of an install's first steps is told once, also where diagnostics were off then. */
const REACHED: Setting<readonly Milestone[]> = {
  key: 'diagnostics-milestones',
  schema: z.array(z.enum(FTUE_MILESTONES)).readonly(),
  fallback: [],
};
const sentSchema = z.array(
  z.object({
    at: z.number(),
    name: z.string(),
    data: z.record(z.string(), z.union([z.string(), z.number(), z.boolean()])),
  }),
);
const SENT: Setting<Diagnostic[]> = { key: 'diagnostics-sent', schema: sentSchema, fallback: [] };

export interface SharingServiceOptions {
  readonly settings: Pick<SettingsStore, 'get' | 'set' | 'getSharing' | 'setSharing'>;
  readonly emit: CoreEventSink;
  readonly client: TelemetryClient;
  readonly config: TelemetryConfig;
  /** Null until this build's terms are published. */
  readonly terms: DataTerms | null;
  readonly version: string;
  readonly now: () => number;
  readonly newInstallId?: () => string;
}

/**
 * What the person lets the app tell about itself. Diagnostics are a short list of events whose fields can hold no text;
 * none leaves before the person was told, and turning them off forgets all that waited.
 */
export class SharingService {
  readonly #options: SharingServiceOptions;
  readonly #newInstallId: () => string;
  #retry: NodeJS.Timeout | undefined;
  /**
   * Until start, a failed send sets no retry timer.
   */
  #isStarted = false;
  #isClosed = false;
  /**
   * Allows one send loop at a time. Without it two loops could post the same first event twice.
   */
  #isSending = false;

  constructor(options: SharingServiceOptions) {
    this.#options = options;
    this.#newInstallId = options.newInstallId ?? randomUUID;
    const { contribution, ...state } = options.settings.getSharing();
    // Whatever a row says, nothing is shared under terms that nobody has published.
    if (options.terms === null && contribution.enabled) {
      options.settings.setSharing({ ...state, contribution: { ...contribution, enabled: false } });
    }
  }

  /**
   * The question is hidden while there are no terms, but its saved flag is left alone, so it shows
   * up once a build has them.
   */
  get(): SharingView {
    const { settings, config, terms } = this.#options;
    const state = settings.getSharing();
    return {
      ...state,
      askPending: state.askPending && terms !== null,
      diagnosticsDestination: config.endpoint ?? null,
      terms,
    };
  }

  /**
   * Applies the same filter as the send loop, so it shows what could go. It removes nothing from
   * the store.
   */
  preview(): SharingPreview {
    const { diagnostics, contribution } = this.#options.settings.getSharing();
    return {
      diagnostics: {
        pending: diagnostics.pending.filter(isAllowed),
        sent: this.#options.settings.get(SENT),
      },
      contribution: { pending: contribution.pending },
    };
  }

  /**
   * Any choice about contribution, also a no, ends the question. Switching it on without terms
   * throws before anything is saved.
   */
  setSwitch(name: SharingSwitch, enabled: boolean): SharingView {
    if (name === 'contribution') {
      if (enabled && this.#options.terms === null) throw new Error(sharingNoTerms());
      const { contribution } = this.#options.settings.getSharing();
      return this.#change({ contribution: { ...contribution, enabled }, askPending: false });
    }
    // Switching on keeps an ID that exists; switching off discards it, so a later switching on
    // makes a new one and the two periods share no ID.
    const installId = enabled ? (this.#diagnostics.installId ?? this.#newInstallId()) : null;
    const view = this.#changeDiagnostics({ enabled, installId, ...(!enabled && { pending: [] }) });
    void this.#send();
    return view;
  }

  /** The person was told what diagnostics are, once for all. */
  markViewed(): SharingView {
    // The first time stays, however often this is called.
    const viewedAt = this.#diagnostics.viewedAt ?? this.#options.now();
    const view = this.#changeDiagnostics({ viewedAt });
    void this.#send();
    return view;
  }

  answerAsk(answer: SharingAnswer): SharingView {
    return this.setSwitch('contribution', answer === 'contribute');
  }

  /** Keeps an event until it can go. */
  record(name: DiagnosticEventName, data: Diagnostic['data'] = {}): void {
    const { config, version, now } = this.#options;
    const { enabled, pending, installId } = this.#diagnostics;
    // Dropped for good, not held back: switching diagnostics on later doesn't bring such events
    // back.
    if (!enabled || config.endpoint === undefined) return;
    if (pending.length < DIAGNOSTICS_PENDING_CAP) {
      // The version comes last in the spread, so data can't replace it.
      const event = { at: now(), name, data: { ...data, [DIAGNOSTIC_VERSION_FIELD]: version } };
      this.#changeDiagnostics({
        pending: [...pending, event],
        installId: installId ?? this.#newInstallId(),
      });
    }
    void this.#send();
  }

  /** Records one of an install's first steps, the first time that it comes to it. */
  reached(milestone: Milestone): void {
    const { settings } = this.#options;
    const before = settings.get(REACHED);
    if (before.includes(milestone)) return;
    // Saved before recording, and whether or not record keeps the event. A step reached while
    // diagnostics were off is therefore not told later.
    settings.set(REACHED, [...before, milestone]);
    this.record(milestone);
  }

  start(): void {
    this.#isStarted = true;
    this.reached('ftue_first_launch');
    this.record('app_launch');
  }

  async close(ms: number): Promise<void> {
    // The flag goes first: a loop that is waiting for an answer then stops after it, and sets no
    // new retry timer. An event whose send is cut off counts as not taken and stays in the store.
    this.#isClosed = true;
    clearTimeout(this.#retry);
    await this.#options.client.close(ms);
  }

  get #diagnostics(): SharingState['diagnostics'] {
    return this.#options.settings.getSharing().diagnostics;
  }

  /**
   * Replaces the named fields within diagnostics. #change merges only the top level, so passing it
   * a partial diagnostics object would lose the rest.
   */
  #changeDiagnostics(change: Partial<SharingState['diagnostics']>): SharingView {
    return this.#change({ diagnostics: { ...this.#diagnostics, ...change } });
  }

  #change(change: Partial<SharingState>): SharingView {
    const { settings, emit } = this.#options;
    settings.setSharing({ ...settings.getSharing(), ...change });
    const view = this.get();
    emit('amx:settings:sharing', view);
    return view;
  }

  /** Sends what waits, one after the other. One that isn't taken stays first in line. */
  async #send(): Promise<void> {
    if (this.#isSending || this.#isClosed) return;
    this.#isSending = true;
    // This attempt stands in for the planned retry; otherwise the old timer would stay beside a
    // new one.
    clearTimeout(this.#retry);
    try {
      for (;;) {
        // Read again in each round, since the person may have switched diagnostics off, or new
        // events may have come, during the last await.
        const { enabled, viewedAt, installId, pending } = this.#diagnostics;
        if (this.#isClosed || !enabled || viewedAt === null || installId === null) return;
        const allowed = pending.filter(isAllowed);
        // Removes disallowed events from the store too, so that the first one saved is the one
        // sent and #taken can drop it by position.
        if (allowed.length < pending.length) this.#changeDiagnostics({ pending: allowed });
        const [next] = allowed;
        if (next === undefined || this.#options.config.endpoint === undefined) return;
        const isTaken = await this.#options.client.send(this.#bodyOf(next, installId));
        if (!isTaken) {
          this.#retryLater();
          return;
        }
        this.#taken(next, installId);
      }
    } finally {
      this.#isSending = false;
    }
  }

  #retryLater(): void {
    if (!this.#isStarted || this.#isClosed) return;
    // unref keeps this timer from holding the process open for a quarter of an hour.
    this.#retry = setTimeout(() => void this.#send(), DIAGNOSTICS_RETRY_MS).unref();
  }

  /** What waited may have been dropped since, with the install that it belonged to. */
  #taken(event: Diagnostic, sentFor: string): void {
    const { settings, now } = this.#options;
    // Listed as sent in any case, since it did leave, even if diagnostics were switched off
    // meanwhile.
    settings.set(SENT, [...settings.get(SENT), event].slice(-DIAGNOSTICS_SENT_KEEP));
    const { pending, installId } = this.#diagnostics;
    // A different ID means that the old queue was cleared during the send, so the first event now
    // waiting would be another one. With the same ID, events were only added at the end, and the
    // first is still the one sent.
    if (installId !== sentFor) return;
    this.#changeDiagnostics({ pending: pending.slice(1), sentAt: now() });
  }

  /**
   * The time goes out in whole seconds, rounded down: 5_500 ms becomes 5.
   */
  #bodyOf({ at, name, data }: Diagnostic, id: string): object {
    return {
      type: 'event',
      payload: {
        website: this.#options.config.websiteId,
        hostname: 'app',
        title: EVENT_TITLE,
        url: `${EVENT_ADDRESS}${name}`,
        name,
        data,
        id,
        timestamp: Math.floor(at / 1_000),
      },
    };
  }
}

function isAllowed({ name, data }: Diagnostic): boolean {
  return diagnosticDataViolation(name, data) === null;
}
