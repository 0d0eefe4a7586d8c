import { randomBytes } from 'node:crypto';
import { excerpt } from '../../shared/common/cutText.ts';
import type { AutomationDelivery } from '../../shared/records/automation.ts';
import { newestWithin } from '../common/newestWithin.ts';
import type { InboxRow } from '../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';
import type { ScheduleRun } from '../storage/schedules/runRow.ts';
import type { ScheduleStore } from '../storage/schedules/scheduleStore.ts';
import { factsOf, type WakeFacts } from '../wakes/wakeWords.ts';
import type { OutsideEvent } from './eventSource.ts';
import { homeZone, zoneOf } from './nextFire.ts';

export interface FiresHost {
  readonly schedules: Pick<ScheduleStore, 'addRun' | 'get' | 'runOf' | 'runs' | 'saveRun' | 'waiting'>;
  readonly inbox: Pick<InboxStore, 'enqueue' | 'get' | 'rewrite' | 'takeBack'>;
  /** What a project is called for the steerwright. */
  readonly projectNamed: (projectId: string) => string | undefined;
}

export interface TimedFire {
  readonly plannedAt: number;
  readonly now: number;
  readonly catchUp: boolean;
  readonly missed: number;
}

export interface EventFire {
  readonly events: readonly OutsideEvent[];
  /** How many others the rule's condition passed over. */
  readonly screened: number;
  readonly label: string;
  readonly integration: string;
  /** What stands on the mark around their words. */
  readonly fenceLabel: string;
  readonly now: number;
}

type Facts = Extract<WakeFacts, { kind: 'scheduled' }>;

interface Unread {
  readonly run: ScheduleRun;
  readonly row: InboxRow;
  readonly facts: Omit<Facts, 'kind'>;
}

/** How many events a delivery lists: their words come from outside, and a paused seat can leave a night of them. */
const MOST_TOLD = 100;
/** A turn that is longer than its model reads fails as a whole. */
const TOLD_CHARS = 40_000;
const FENCE_BYTES = 8;

/**
 * The runs of rules, and the rows on the steerwright's lane that deliver them. What fires again before the steerwright has
 * read the last delivery joins it. Each method is called within the write that moves the rule on.
 */
export class RuleFires {
  readonly #host: FiresHost;

  constructor(host: FiresHost) {
    this.#host = host;
  }

  timed(rule: ScheduleRule, { plannedAt, now, catchUp, missed }: TimedFire): void {
    const unread = this.#unread(rule.id, 'time');
    if (unread) {
      const { run, row, facts } = unread;
      const folded = {
        ...facts,
        ...told(rule),
        catchUp: true,
        waited: true,
        missed: missedIn(facts) + 1 + missed,
      };
      this.#rewrite(row, folded);
      this.#host.schedules.saveRun({ ...run, catchUp: true, missed: folded.missed });
      return;
    }
    const timeZone = zoneOf(rule.spec) ?? homeZone();
    this.#add(
      { ruleId: rule.id, plannedAt, firedAt: now, catchUp, delivery: 'waiting', timeZone, missed },
      { ...this.#factsOf(rule), catchUp, plannedAt, timeZone, ...(missed > 0 && { missed }) },
    );
  }

  events(rule: ScheduleRule, { events, screened, label, integration, fenceLabel, now }: EventFire): void {
    const { schedules } = this.#host;
    const { id: ruleId } = rule;
    if (events.length === 0) {
      this.#passedOver(ruleId, screened, now);
      return;
    }
    const unread = this.#unread(ruleId, 'events');
    const before = unread?.facts.events;
    const onlyIf = rule.spec.kind === 'event' ? rule.spec.waitsFor : undefined;
    const listed = {
      ...{ label, integration, fenceLabel, readAt: before?.readAt ?? now },
      count: (before?.count ?? 0) + events.length,
      told: newestOf([...(before?.told ?? []), ...events]),
      fence: before?.fence ?? randomBytes(FENCE_BYTES).toString('hex'),
      ...(onlyIf !== undefined && { onlyIf }),
    };
    if (unread) {
      const { run, row, facts } = unread;
      this.#rewrite(row, { ...facts, ...told(rule), events: listed, waited: true });
      schedules.saveRun({ ...run, events: listed.count, screened: (run.screened ?? 0) + screened });
      return;
    }
    const timeZone = homeZone();
    this.#add(
      {
        ruleId,
        firedAt: now,
        catchUp: false,
        delivery: 'waiting',
        timeZone,
        events: events.length,
        screened,
      },
      { ...this.#factsOf(rule), catchUp: false, plannedAt: now, timeZone, events: listed },
    );
  }

  /** Whether a fire of the rule's is still on the lane, read by a running turn or by none yet. */
  isOnLane(ruleId: string): boolean {
    return this.#onLane(ruleId).length > 0;
  }

  /** What nobody has read yet of a rule that was stopped is not delivered any more. */
  cancelWaiting(ruleId: string, cancelReason: string): void {
    const { schedules, inbox } = this.#host;
    for (const { run, row } of this.#onLane(ruleId)) {
      if (row.deliveredAt !== undefined) continue;
      inbox.takeBack([row.id]);
      schedules.saveRun({ ...run, delivery: 'cancelled', cancelReason });
    }
  }

  /** The runs that these rows deliver. */
  among(rowIds: readonly number[]): readonly ScheduleRun[] {
    return rowIds.flatMap((rowId) => this.#host.schedules.runOf(rowId) ?? []);
  }

  /** The steerwright's turn that read these runs has ended, having raised these cards. */
  handled(runs: readonly ScheduleRun[], cardIds: readonly string[], now: number): void {
    for (const run of runs) {
      this.#host.schedules.saveRun({ ...run, delivery: 'handled', handledAt: now, cardIds: [...cardIds] });
    }
  }

  /** Where a run's delivery stands now. */
  deliveryOf({ delivery, inboxId }: ScheduleRun): AutomationDelivery {
    if (delivery !== 'waiting' || inboxId === undefined) return delivery;
    const row = this.#host.inbox.get(inboxId);
    if (row === undefined || row.deliveredAt !== undefined) return 'sent';
    return row.failures > 0 ? 'retrying' : 'waiting';
  }

  /** What the condition passed over, one after the other, is one line of the history. */
  #passedOver(ruleId: string, screened: number, now: number): void {
    const { schedules } = this.#host;
    if (screened === 0) return;
    const [last] = schedules.runs(ruleId, 1);
    const skip = { firedAt: now, screened, delivery: 'cancelled' } as const;
    if (last?.events === 0)
      schedules.saveRun({ ...last, ...skip, screened: (last.screened ?? 0) + screened });
    else schedules.addRun({ ...skip, ruleId, catchUp: false, events: 0, timeZone: homeZone() });
  }

  #factsOf({ id, name, prompt, projectId }: ScheduleRule): Omit<Facts, 'kind' | 'catchUp'> {
    const project = projectId === undefined ? undefined : this.#host.projectNamed(projectId);
    return {
      prompt,
      rule: { id, ...(name !== undefined && { name }) },
      ...(project !== undefined && { project }),
    };
  }

  /** Each delivery names its run, so that no two are the same words to the lane. */
  #add(run: Omit<ScheduleRun, 'id'>, facts: Omit<Facts, 'kind'>): void {
    const { schedules, inbox } = this.#host;
    const added = schedules.addRun(run);
    const wake = { facts: { kind: 'scheduled', ...facts, run: added.id } } as const;
    const inboxId = inbox.enqueue(STEERWRIGHT_RECIPIENT, wake, laneRefOf(run.ruleId), 'scheduled');
    schedules.saveRun({ ...added, inboxId });
  }

  #rewrite({ id }: InboxRow, facts: Omit<Facts, 'kind'>): void {
    this.#host.inbox.rewrite(id, { facts: { kind: 'scheduled', ...facts } });
  }

  /** The captain may have made a rule on events into one by the clock meanwhile: those two don't mix. */
  #unread(ruleId: string, by: 'time' | 'events'): Unread | undefined {
    const last = this.#onLane(ruleId).at(-1);
    const facts = last && factsOf(last.row, 'scheduled');
    if (!facts || last.row.deliveredAt !== undefined) return undefined;
    return (facts.events === undefined) === (by === 'time') ? { ...last, facts } : undefined;
  }

  #onLane(ruleId: string): readonly Pick<Unread, 'run' | 'row'>[] {
    const { schedules, inbox } = this.#host;
    return schedules.waiting(ruleId).flatMap((run) => {
      const row = run.inboxId === undefined ? undefined : inbox.get(run.inboxId);
      return row ? [{ run, row }] : [];
    });
  }
}

/** What the rows about a rule are about. */
export function laneRefOf(ruleId: string): string {
  return `automation:${ruleId}`;
}

function newestOf(events: readonly Pick<OutsideEvent, 'id' | 'title'>[]) {
  const told = events.slice(-MOST_TOLD).map(({ id, title }) => ({ id, title: excerpt(title, TOLD_CHARS) }));
  return newestWithin(told, TOLD_CHARS, ({ title }) => title.length);
}

/** The captain may have changed the words since. */
function told({ prompt }: ScheduleRule): Pick<Facts, 'prompt'> {
  return { prompt };
}

function missedIn({ missed = 0 }: Pick<Facts, 'missed'>): number {
  return missed;
}
