import { givenFields } from '../../shared/common/givenFields.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { type AutomationSpec, HEARTBEAT_RULE_ID } from '../../shared/records/automation.ts';
import type { ZwEvent } from '../../shared/records/event.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import { randomId } from '../common/randomId.ts';
import type { AppDatabase } from '../storage/appDatabase.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { OutsideWordsStore } from '../storage/outsideWordsStore.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';
import type { ScheduleRun } from '../storage/schedules/runRow.ts';
import type { RuleNotes, ScheduleStore } from '../storage/schedules/scheduleStore.ts';
import { OUTSIDE_EVENTS_LABEL } from '../wakes/scheduled.ts';
import { checkPrompt, checkSpec } from './checkRule.ts';
import type { EventScreen } from './eventScreen.ts';
import { type EventSources, eventWords } from './eventSources.ts';
import { EventWatch } from './eventWatch.ts';
import { type FiresHost, RuleFires } from './fires.ts';
import { computeNextFire, homeZone, missedSince } from './nextFire.ts';
import { RULE_LINES, scheduleWords } from './ruleLines.ts';

export interface SchedulerOptions extends Omit<FiresHost, 'schedules'> {
  readonly db: Pick<AppDatabase, 'afterCommit' | 'transaction'>;
  readonly schedules: ScheduleStore;
  readonly sources: EventSources;
  readonly screen: EventScreen;
  readonly ticker: SessionClock;
  readonly broadcastEvent: (event: ZwEvent) => void;
  /** Notes that the steerwright reads words which may be kept for some days only. */
  readonly outsideReads: Pick<OutsideWordsStore, 'noteRead'>;
  /** Told once something about the rules or their runs has changed. */
  readonly changed: () => void;
}

/** A caller that keeps its own trail gets the line of a change; without one Activity does. */
export interface ChangeOptions {
  readonly say?: ((line: string) => void) | undefined;
}

export interface RuleEdits {
  readonly name?: string | undefined;
  readonly spec?: AutomationSpec | undefined;
  readonly prompt?: string | undefined;
  /** Null takes the project off. */
  readonly projectId?: string | null | undefined;
  readonly reconnect?: boolean | undefined;
}

/** What ends a task's hold sooner; handed over by whoever keeps the holds. */
export interface HeldTasks {
  /** Called within the write of the event's arrival. */
  end(taskId: string): void;
  isHeld(taskId: string): boolean;
}

/** The rule that a runbook brings, as long as one asks for it. It comes due each minute. */
export interface Heartbeat {
  isAsked(): boolean;
  readonly name: string;
  readonly prompt: string;
  /** What tells the news that there is, within the write of the fire, and answers the row that does; nothing without news. */
  news(now: number): ((rule: ScheduleRule) => number) | undefined;
}

const ID_LENGTH = 8;
/** A planned moment that is this far gone was slept through. */
const LATE_MS = 10 * 60_000;
/** Why a delivery was taken back. */
const PAUSED = 'paused';

/** The owner of the captain's rules: it keeps them, fires the timed ones by the clock, and follows the others' events. */
export class Scheduler {
  readonly #options: SchedulerOptions;
  readonly #fires: RuleFires;
  readonly #watch: EventWatch;
  #held: HeldTasks | undefined;
  #heartbeat: Heartbeat | undefined;
  #unregister: (() => void) | undefined;
  #lastTick = 0;

  constructor(options: SchedulerOptions) {
    this.#options = options;
    const { schedules, sources, screen, ticker, inbox, projectNamed } = options;
    this.#fires = new RuleFires({ schedules, inbox, projectNamed });
    this.#watch = new EventWatch({
      ...{ schedules, sources, screen, now: ticker.now },
      write: (work) => this.#write(work),
      happened: (rule, events, screened) => {
        if (rule.heldTask !== undefined) {
          if (events.length > 0) this.#endHold(rule, rule.heldTask);
          return;
        }
        const told = rule.spec.kind === 'event' ? sources.find(rule.spec) : undefined;
        const now = ticker.now();
        const { label: fenceLabel = OUTSIDE_EVENTS_LABEL, keptDays } = told?.source.words ?? {};
        if (keptDays !== undefined && events.length > 0) {
          this.#options.outsideReads.noteRead(STEERWRIGHT_RECIPIENT, { label: fenceLabel, keptDays }, now);
        }
        const named = { label: told?.kind.label ?? 'An event', integration: told?.source.name ?? '' };
        this.#fires.events(rule, { events, screened, now, fenceLabel, ...named });
        if (events.length > 0) schedules.save({ ...rule, lastFired: now });
      },
      lostPlace: (rule, integration) => this.#say(RULE_LINES.lostPlace(rule, integration)),
    });
  }

  /** Fires what came due while nobody was there to, and from then on whatever the clock brings. */
  start(): void {
    const { ticker } = this.#options;
    this.#unregister ??= ticker.register('schedules', TICK_PERIOD_MS, (now) => this.tick(now));
    this.#followClock(ticker.now());
    this.tick(ticker.now(), { catchUp: true });
  }

  stop(): void {
    this.#unregister?.();
    this.#unregister = undefined;
  }

  /** Who keeps holds hands them over here: a rule that was placed for one only ends it. */
  holdsTasks(held: HeldTasks): void {
    this.#held = held;
  }

  beats(heartbeat: Heartbeat): void {
    this.#heartbeat = heartbeat;
  }

  /** What fails for one rule stops no other. */
  tick(now: number, { catchUp = false }: { readonly catchUp?: boolean } = {}): void {
    if (now < this.#lastTick) this.#followClock(now);
    this.#lastTick = now;
    this.#attempt('the heartbeat', () => this.#beat(now));
    const rules = this.#options.schedules.list();
    for (const rule of rules) {
      this.#attempt(`automation ${rule.id}`, () => {
        if (rule.state === 'enabled' && (rule.nextFire ?? Number.POSITIVE_INFINITY) <= now) {
          this.#fire(rule, rule.nextFire ?? now, now, catchUp);
        } else if (rule.state === 'completed' && !this.#fires.isOnLane(rule.id)) this.#finish(rule);
        else if (rule.heldTask !== undefined && !this.#held?.isHeld(rule.heldTask)) this.complete(rule.id);
      });
    }
    this.#watch.pass(rules, now);
  }

  /** Makes a rule. One that the captain did not ask for is a draft until they turn it on. */
  create(
    spec: AutomationSpec,
    prompt: string,
    captainRequested = true,
    name?: string,
    projectId?: string,
    {
      draft = false,
      heldTask,
      say,
    }: ChangeOptions & { readonly draft?: boolean; readonly heldTask?: string } = {},
  ): ScheduleRule {
    const { schedules, ticker, sources } = this.#options;
    const now = ticker.now();
    checkPrompt(prompt);
    checkSpec(spec, now, sources);
    const rule: ScheduleRule = {
      id: this.#newId(),
      spec,
      prompt: prompt.trim(),
      state: draft || !captainRequested ? 'draft' : 'enabled',
      captainRequested,
      revision: 1,
      createdAt: now,
      ...givenFields({
        name: name?.trim() || undefined,
        projectId,
        heldTask,
        nextFire: computeNextFire(spec, now),
      }),
    };
    this.#write(() => schedules.insert(rule));
    if (heldTask === undefined) this.#say(RULE_LINES.created(rule, this.whenOf(rule)), say);
    return rule;
  }

  /** Makes the captain's changes. What changes nothing leaves no line, and moves no plan. */
  update(
    ruleId: string,
    { name, spec, prompt, projectId, reconnect }: RuleEdits,
    { enable = false, say }: ChangeOptions & { readonly enable?: boolean } = {},
  ): ScheduleRule {
    const { schedules, ticker, sources } = this.#options;
    const rule = this.#mustGet(ruleId);
    const now = ticker.now();
    const turnsOn = enable && rule.state === 'draft';
    const next: ScheduleRule = {
      ...rule,
      ...(name !== undefined && { name: name.trim() || undefined }),
      ...(prompt !== undefined && { prompt: prompt.trim() }),
      ...(projectId !== undefined && { projectId: projectId ?? undefined }),
      ...(spec && { spec }),
    };
    const isPlanned = turnsOn || !sameValue(next.spec, rule.spec);
    const isChanged = isPlanned || !sameValue(givenFields(next), givenFields(rule));
    if (reconnect && rule.spec.kind === 'event') void this.#watch.look(ruleId);
    if (!isChanged) return rule;
    if (rule.state === 'completed') throw new Error('This automation has run, and is about to be removed.');
    if (ruleId === HEARTBEAT_RULE_ID && !sameValue(next.spec, rule.spec)) {
      throw new Error('A runbook says when this automation runs.');
    }
    checkPrompt(next.prompt);
    if (isPlanned) checkSpec(next.spec, now, sources);
    const saved: ScheduleRule = {
      ...next,
      revision: rule.revision + 1,
      ...(turnsOn && { state: 'enabled', captainRequested: true }),
      ...(isPlanned && { nextFire: computeNextFire(next.spec, now), failing: undefined }),
    };
    this.#write(() => {
      schedules.save(saved);
      if (turnsOn || !sameValue(streamOf(next.spec), streamOf(rule.spec))) this.#watch.listenFromNow(ruleId);
    });
    const line = turnsOn ? RULE_LINES.turnedOn(saved, this.whenOf(saved)) : RULE_LINES.changed(saved);
    this.#say(line, say);
    return saved;
  }

  /** Stops a rule; what it sent and nobody has read yet is taken back. */
  pause(ruleId: string, { say }: ChangeOptions = {}): ScheduleRule {
    const rule = this.#mustGet(ruleId);
    if (rule.state !== 'enabled') return rule;
    const paused = this.#pause(rule);
    this.#say(RULE_LINES.paused(rule), say);
    return paused;
  }

  /** Lets a rule run again. It begins anew: what its pause passed over stays passed over. */
  resume(ruleId: string, { say }: ChangeOptions = {}): ScheduleRule {
    const { schedules, ticker, sources } = this.#options;
    const rule = this.#mustGet(ruleId);
    if (rule.state !== 'paused') return rule;
    const now = ticker.now();
    if (rule.spec.kind === 'once') checkSpec(rule.spec, now, sources);
    const resumed: ScheduleRule = {
      ...rule,
      state: 'enabled',
      nextFire: computeNextFire(rule.spec, now),
      failing: undefined,
    };
    this.#write(() => {
      schedules.save(resumed);
      this.#watch.listenFromNow(ruleId);
    });
    this.#say(RULE_LINES.resumed(rule), say);
    return resumed;
  }

  /** Pauses every rule that runs; answers how many that were. */
  pauseAll({ say }: ChangeOptions = {}): number {
    const running = this.rules().filter(
      ({ state, heldTask }) => state === 'enabled' && heldTask === undefined,
    );
    this.#write(() => {
      for (const rule of running) this.#pause(rule);
    });
    if (running.length > 0) this.#say(RULE_LINES.allPaused(running.length), say);
    return running.length;
  }

  /** Deletes a rule with its notes and its history; false when there was none. */
  cancel(ruleId: string, { say }: ChangeOptions = {}): boolean {
    const rule = this.rule(ruleId);
    if (rule === undefined) return false;
    if (ruleId === HEARTBEAT_RULE_ID && this.#heartbeat?.isAsked()) {
      throw new Error('A runbook brings this automation. Pause it here, or turn the runbook off.');
    }
    this.#remove(rule);
    this.#say(RULE_LINES.cancelled(rule), say);
    return true;
  }

  /** The rule of a hold that has ended: it has nothing left to do. */
  complete(ruleId: string): void {
    const { schedules } = this.#options;
    const rule = this.rule(ruleId);
    if (rule === undefined || rule.state === 'completed') return;
    this.#write(() =>
      schedules.save({ ...rule, state: 'completed', nextFire: undefined, failing: undefined }),
    );
  }

  rules(): readonly ScheduleRule[] {
    return this.#options.schedules.list();
  }

  list(): readonly ScheduleRule[] {
    return this.rules();
  }

  rule(ruleId: string): ScheduleRule | undefined {
    return this.#options.schedules.get(ruleId);
  }

  /** The rule's latest runs, the newest first, each with where its delivery stands. */
  history(ruleId: string): readonly ScheduleRun[] {
    const runs = this.#options.schedules.runs(ruleId);
    return runs.map((run) => ({ ...run, delivery: this.#fires.deliveryOf(run) }));
  }

  /** The next moments of a timed rule; none for one on events, and for a moment that has passed. */
  preview(spec: AutomationSpec, count = 3): readonly number[] {
    const now = this.#options.ticker.now();
    const dates: number[] = [];
    for (let at = computeNextFire(spec, now); at !== undefined && at > now; at = computeNextFire(spec, at)) {
      dates.push(at);
      if (dates.length === count || spec.kind === 'once') break;
    }
    return dates;
  }

  computeNextFire(spec: AutomationSpec, after: number): number | undefined {
    return computeNextFire(spec, after);
  }

  /** When the rule fires, in words. */
  whenOf({ spec }: Pick<ScheduleRule, 'spec'>): string {
    return scheduleWords(spec, this.eventOf(spec));
  }

  /** What an event rule waits for, in words; nothing where no source tells it. */
  eventOf(spec: AutomationSpec): string | undefined {
    const told = spec.kind === 'event' ? this.#options.sources.find(spec) : undefined;
    return told && spec.kind === 'event' ? eventWords(told, spec) : undefined;
  }

  /** Answers the rule once it has its place among the events that it waits for, or why it can't be looked for them. */
  async armed({ id }: Pick<ScheduleRule, 'id'>): Promise<ScheduleRule> {
    const { schedules } = this.#options;
    const isPlaced = () => {
      const rule = this.#mustGet(id);
      const waits = rule.spec.kind === 'event' && rule.state === 'enabled';
      return !waits || schedules.cursor(id) !== undefined || rule.failing !== undefined;
    };
    // A look that was under way while the rule changed has found nothing for it.
    for (let looks = 0; !isPlaced() && looks < 2; looks += 1) await this.#watch.look(id);
    return this.#mustGet(id);
  }

  lookNow(integration: string): Promise<void> {
    return this.#watch.lookNow(integration);
  }

  settled(): Promise<void> {
    return this.#watch.settled();
  }

  /** The page that the rule's next run gets; nothing where there is none, or where it was cleared. */
  notes(ruleId: string): RuleNotes | undefined {
    const [newest] = this.notesHistory(ruleId);
    return newest?.text ? newest : undefined;
  }

  notesHistory(ruleId: string): readonly RuleNotes[] {
    return this.#options.schedules.notesHistory(ruleId);
  }

  saveNotes(ruleId: string, text: string, author: string): void {
    const { schedules, ticker } = this.#options;
    const { revision } = this.#mustGet(ruleId);
    this.#write(() =>
      schedules.addNotes(ruleId, { text: text.trim(), author, at: ticker.now(), ruleRevision: revision }),
    );
  }

  /** A turn of the steerwright's has ended that read these rows. Called within the write of its end. */
  turnEnded(rowIds: readonly number[], cardIds: readonly string[]): void {
    const runs = this.#fires.among(rowIds);
    if (runs.length === 0) return;
    this.#write(() => this.#fires.handled(runs, cardIds, this.#options.ticker.now()));
  }

  /** One fire is one write: its run, its row on the lane, and what the rule does next. */
  #fire(rule: ScheduleRule, plannedAt: number, now: number, isStart: boolean): void {
    const { schedules } = this.#options;
    const missed = missedSince(rule.spec, plannedAt, now);
    const catchUp = isStart || now - plannedAt >= LATE_MS;
    const isOnce = rule.spec.kind === 'once';
    this.#write(() => {
      const next: ScheduleRule = {
        ...rule,
        nextFire: isOnce ? undefined : computeNextFire(rule.spec, now),
        ...(isOnce && { state: 'completed' }),
      };
      this.#fires.timed(rule, { plannedAt, now, catchUp, missed });
      schedules.save({ ...next, lastFired: now });
    });
  }

  /** A minute without news writes nothing, and news waits until the steerwright has read the last. */
  #beat(now: number): void {
    const { schedules } = this.#options;
    const rule = this.#keepHeartbeat(now);
    if (rule?.state !== 'enabled' || this.#fires.isOnLane(rule.id)) return;
    const tell = this.#heartbeat?.news(now);
    if (tell === undefined) return;
    this.#write(() => {
      const run = { ruleId: rule.id, plannedAt: now, firedAt: now, catchUp: false, inboxId: tell(rule) };
      schedules.addRun({ ...run, timeZone: homeZone(), delivery: 'waiting' });
      schedules.save({ ...rule, lastFired: now });
    });
  }

  /** There is one such rule for as long as a runbook that is on asks for it. */
  #keepHeartbeat(now: number): ScheduleRule | undefined {
    const heartbeat = this.#heartbeat;
    const known = this.rule(HEARTBEAT_RULE_ID);
    if (!heartbeat?.isAsked()) {
      if (known) this.#remove(known);
      return undefined;
    }
    if (known) return known;
    const { name, prompt } = heartbeat;
    const rule: ScheduleRule = {
      ...{ id: HEARTBEAT_RULE_ID, name, prompt, spec: { kind: 'every', minutes: 1 }, state: 'enabled' },
      ...{ captainRequested: false, revision: 1, createdAt: now },
    };
    this.#write(() => this.#options.schedules.insert(rule));
    return rule;
  }

  #pause(rule: ScheduleRule): ScheduleRule {
    const paused: ScheduleRule = { ...rule, state: 'paused', failing: undefined };
    this.#write(() => {
      this.#options.schedules.save(paused);
      this.#takeBack(rule.id, PAUSED);
    });
    return paused;
  }

  /** What the heartbeat has told counts as told, so it is read in any case. */
  #takeBack(ruleId: string, why: string): void {
    if (ruleId !== HEARTBEAT_RULE_ID) this.#fires.cancelWaiting(ruleId, why);
  }

  #remove({ id }: ScheduleRule): void {
    this.#write(() => {
      this.#takeBack(id, 'deleted');
      this.#options.schedules.delete(id);
    });
    this.#watch.forget(id);
  }

  #finish(rule: ScheduleRule): void {
    this.#remove(rule);
    if (rule.heldTask === undefined) this.#say(RULE_LINES.finished(rule));
  }

  #endHold(rule: ScheduleRule, taskId: string): void {
    if (this.#held?.isHeld(taskId)) this.#held.end(taskId);
    this.complete(rule.id);
  }

  /**
   * Plans anew what the computer's clock left behind: it may stand in another zone since the last run, or have been set back
   * from a date far ahead.
   */
  #followClock(now: number): void {
    const { schedules } = this.#options;
    for (const rule of schedules.list()) {
      const { spec, nextFire, state } = rule;
      if (state !== 'enabled' || spec.kind === 'once' || nextFire === undefined || nextFire <= now) continue;
      const next = computeNextFire(spec, now);
      const stands = next === undefined || (spec.kind === 'every' ? nextFire <= next : nextFire === next);
      if (!stands) this.#write(() => schedules.save({ ...rule, nextFire: next }));
    }
  }

  #newId(): string {
    const id = randomId(ID_LENGTH);
    return this.rule(id) ? this.#newId() : id;
  }

  #mustGet(ruleId: string): ScheduleRule {
    const rule = this.rule(ruleId);
    if (rule) return rule;
    throw new Error(`There is no automation ${ruleId}: it may already be deleted.`);
  }

  #say(line: string, say?: (line: string) => void): void {
    const { db, broadcastEvent } = this.#options;
    if (say) say(line);
    else db.afterCommit(() => broadcastEvent({ type: 'steerwright_note', text: line }));
  }

  #write(work: () => void): void {
    const { db, changed } = this.#options;
    db.transaction(() => {
      work();
      db.afterCommit(changed);
    });
  }

  #attempt(what: string, work: () => void): void {
    try {
      work();
    } catch (error) {
      console.error(`[automations] ${what} could not be served:`, error);
    }
  }
}

/** What a rule hears: another condition weighs the same events. */
function streamOf(spec: AutomationSpec): object {
  if (spec.kind !== 'event') return { kind: spec.kind };
  const { integration, event, filter = {} } = spec;
  return { integration, event, filter };
}
