/*
 * Runs the real scheduler, inbox and schedule store over one database, with a hand-fed event
 * source and a clock that stands still until it is moved. A test adds titles to the source, moves
 * time on, looks at what waits, and then has it read and acknowledged. The inbox and the ticker
 * take the time from the same field, so one step moves both.
 */
import type { EventScreen } from '../../src/core/automations/eventScreen.ts';
import type { EventSource, OutsideEvents } from '../../src/core/automations/eventSource.ts';
import { EventSources } from '../../src/core/automations/eventSources.ts';
import { Scheduler, type SchedulerOptions } from '../../src/core/automations/scheduler.ts';
import { Ticker } from '../../src/core/clock/ticker.ts';
import type { AppDatabase } from '../../src/core/storage/appDatabase.ts';
import { openInMemoryDatabase } from '../../src/core/storage/database.ts';
import { InboxStore } from '../../src/core/storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../../src/core/storage/inbox/recipients.ts';
import { OutsideWordsStore } from '../../src/core/storage/outsideWordsStore.ts';
import { ScheduleStore } from '../../src/core/storage/schedules/scheduleStore.ts';
import { renderWake } from '../../src/core/wakes/renderWake.ts';

export const MINUTE_MS = 60_000;

/** A service whose events the test makes: a place is how many of them were told. */
export class HandSource implements EventSource {
  readonly integration = 'github';
  readonly name = 'GitHub';
  readonly kinds = [
    {
      event: 'workflow_run_failed',
      label: 'A workflow run fails',
      everyMinutes: 2,
      filters: [
        { id: 'repository', label: 'Repository', required: true },
        { id: 'branch', label: 'Branch', required: false },
      ],
    },
  ] as const;
  readonly words: EventSource['words'] = { label: 'github-data' };
  connected = true;
  failure: string | undefined;
  /**
   * Holds for one look: that look tells of no events, sets the place to the present end and clears
   * the flag, so whatever had not been told by then is skipped.
   */
  lost = false;
  readonly happened: string[] = [];
  /** Each look waits for this. */
  pause: Promise<void> = Promise.resolve();
  looks = 0;

  isConnected(): boolean {
    return this.connected;
  }

  refuses(): undefined {
    return undefined;
  }

  async look(_event: string, { place }: { readonly place?: string | undefined }): Promise<OutsideEvents> {
    this.looks += 1;
    // The look is counted before this wait, while failure, loss and events are read after it, so a
    // test can change them while a look hangs.
    await this.pause;
    // Thrown before `lost` is cleared, so a loss that is still to be told outlasts failing looks.
    if (this.failure !== undefined) throw new Error(this.failure);
    const next = String(this.happened.length);
    if (this.lost) {
      this.lost = false;
      return { events: [], place: next, lost: true };
    }
    // A first look has no place and only learns where the end is. With three titles and place "1",
    // the second and third are told and the new place is "3".
    const events = place === undefined ? [] : this.happened.slice(Number(place));
    // The first two characters of a title are its id, so "r1 Build broke" becomes "r1", and titles
    // that begin alike share an id.
    return { place: next, events: events.map((title) => ({ id: title.slice(0, 2), title })) };
  }

  filterOf(): { readonly repository: string } {
    return { repository: 'acme/web' };
  }
}

/** Rules over a record of their own, with a clock that the test moves. */
export class RulesWorld {
  readonly db: AppDatabase;
  readonly inbox: InboxStore;
  readonly schedules: ScheduleStore;
  readonly source = new HandSource();
  readonly feed: string[] = [];
  readonly scheduler: Scheduler;
  readonly ticker: Ticker;
  now: number;

  /**
   * Starts at nine in the morning UTC on 7 January 2030, as months count from 0. Handing over the
   * database of another world lets this one work on the same records.
   */
  constructor(
    now = Date.UTC(2030, 0, 7, 9),
    db = openInMemoryDatabase(),
    instead: Partial<SchedulerOptions> = {},
    screen: EventScreen = async (events) => events,
  ) {
    this.now = now;
    this.db = db;
    this.inbox = new InboxStore(db, () => this.now);
    this.schedules = new ScheduleStore(db);
    this.ticker = new Ticker({ now: () => this.now });
    this.scheduler = new Scheduler({
      ...{ db, screen, inbox: this.inbox, schedules: this.schedules, ticker: this.ticker },
      sources: new EventSources([this.source]),
      broadcastEvent: (event) => event.type === 'steerwright_note' && this.feed.push(event.text),
      changed() {},
      outsideReads: new OutsideWordsStore(db),
      projectNamed: (id) => `${id} "Shop"`,
      ...instead,
    });
  }

  /** Moves the clock on, and ticks once. */
  pass(minutes: number, seconds = 0): void {
    // The time between is jumped over: `pass(2, 30)` adds 150,000 ms and ticks only at the end,
    // not once a minute.
    this.now += minutes * MINUTE_MS + seconds * 1_000;
    this.scheduler.tick(this.now);
  }

  /** What waits for the steerwright, in the words that it is served. */
  served(): readonly string[] {
    return this.inbox.allFor(STEERWRIGHT_RECIPIENT).map(renderWake);
  }

  /** The steerwright reads all that waits. */
  read(cards: readonly string[] = []): void {
    const ids = this.inbox.allFor(STEERWRIGHT_RECIPIENT).map(({ id }) => id);
    this.inbox.markDelivered(ids);
    // The end of the turn and the acknowledgement are kept or rolled back together, and both
    // concern the ids taken above, which are still unacknowledged when the scheduler hears of
    // them.
    this.db.transaction(() => {
      this.scheduler.turnEnded(ids, cards);
      this.inbox.ack(ids);
    });
  }
}
