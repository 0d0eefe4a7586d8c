import { excerpt } from '../../shared/common/cutText.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { sameValue } from '../../shared/common/sameValue.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import { singleFlight } from '../common/singleFlight.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';
import type { ScheduleStore } from '../storage/schedules/scheduleStore.ts';
import type { EventScreen } from './eventScreen.ts';
import type { OutsideEvent, OutsideEvents } from './eventSource.ts';
import type { EventSources, EventSpec } from './eventSources.ts';

export interface EventWatchHost {
  readonly schedules: Pick<ScheduleStore, 'cursor' | 'get' | 'list' | 'moveCursor' | 'save'>;
  readonly sources: EventSources;
  readonly screen: EventScreen;
  readonly now: () => number;
  /** Makes the write, and tells of it afterwards. */
  readonly write: (work: () => void) => void;
  /** Called within the write that moves the rule's place on. */
  readonly happened: (rule: ScheduleRule, events: readonly OutsideEvent[], screened: number) => void;
  /** The source no longer knew the rule's place. */
  readonly lostPlace: (rule: ScheduleRule, integration: string) => void;
}

interface EventRule extends ScheduleRule {
  readonly spec: EventSpec;
}

interface Seen {
  readonly found: OutsideEvents;
  readonly events: readonly OutsideEvent[];
}

const MINUTE_MS = 60_000;
/** The clock's minutes are not exact, and a look that is a moment early must not wait for the next. */
const EARLY_MS = MINUTE_MS / 2;
const REASON_CHARS = 300;

/** Looks for the events of rules. A look's end is one write: what it found is delivered, and the rule's place moved on. */
export class EventWatch {
  readonly #host: EventWatchHost;
  readonly #lookedAt = new Map<string, number>();
  readonly #looking = new Set<Promise<void>>();
  readonly #look: (ruleId: string) => Promise<void>;

  constructor(host: EventWatchHost) {
    this.#host = host;
    this.#look = singleFlight((ruleId) => this.#lookFor(ruleId));
  }

  /** Begins the looks that are due. */
  pass(rules: readonly ScheduleRule[], now: number): void {
    for (const rule of rules) {
      if (!isListening(rule)) continue;
      const every = this.#host.sources.find(rule.spec)?.kind.everyMinutes ?? 1;
      const last = this.#lookedAt.get(rule.id);
      // A clock that was set back would put the next look far off.
      if (last !== undefined && last <= now && now - last < every * MINUTE_MS - EARLY_MS) continue;
      void this.look(rule.id);
    }
  }

  /** Looks at once, or shares the look that is under way. */
  look(ruleId: string): Promise<void> {
    const look = this.#look(ruleId).catch((error: unknown) => {
      console.error(`[automations] What a look for automation ${ruleId} found could not be kept:`, error);
    });
    this.#looking.add(look);
    return look.finally(() => this.#looking.delete(look));
  }

  /** Looks for every rule that listens to a service. */
  async lookNow(integration: string): Promise<void> {
    const rules = this.#host.schedules.list().filter(isListening);
    await Promise.all(
      rules.filter(({ spec }) => spec.integration === integration).map(({ id }) => this.look(id)),
    );
  }

  /** Settles once every look that is under way has ended. */
  async settled(): Promise<void> {
    while (this.#looking.size > 0) await Promise.all(this.#looking);
  }

  /** From now on the rule begins anew with what happens next. */
  listenFromNow(ruleId: string): void {
    this.#host.schedules.moveCursor(ruleId, undefined);
    this.#lookedAt.delete(ruleId);
  }

  forget(ruleId: string): void {
    this.#lookedAt.delete(ruleId);
  }

  async #lookFor(ruleId: string): Promise<void> {
    const { schedules, now } = this.#host;
    const rule = schedules.get(ruleId);
    if (rule === undefined || !isListening(rule)) return;
    this.#lookedAt.set(ruleId, now());
    const place = schedules.cursor(ruleId);
    try {
      const seen = await this.#see(rule, place);
      this.#keep(rule, place, seen);
    } catch (error) {
      if (!(error instanceof LookFailed)) throw error;
      this.#keepFailure(rule, error.message);
    }
  }

  async #see({ spec, heldTask }: EventRule, place: string | undefined): Promise<Seen> {
    const { sources, screen } = this.#host;
    const { source } = sources.find(spec) ?? {};
    if (!source) throw new LookFailed(`Nothing connected tells "${spec.event}" from "${spec.integration}".`);
    const found = await source
      .look(spec.event, { place, filter: spec.filter ?? {}, underWay: heldTask !== undefined })
      .catch((error: unknown) => {
        throw new LookFailed(errorWords(error));
      });
    const events = spec.waitsFor === undefined ? found.events : await screen(found.events, spec.waitsFor);
    return { found, events };
  }

  #keep(before: EventRule, place: string | undefined, { found, events }: Seen): void {
    const { schedules, sources, write, happened, lostPlace } = this.#host;
    // Most looks find nothing new, and then there is nothing to write or to tell.
    if (found.place === place && found.events.length === 0 && before.failing === undefined) return;
    write(() => {
      const rule = this.#unchanged(before, place);
      if (!rule) return;
      const { failing: _, ...working } = rule;
      if (rule.failing) schedules.save(working);
      schedules.moveCursor(rule.id, found.place);
      if (found.lost && place !== undefined) {
        lostPlace(rule, sources.find(before.spec)?.source.name ?? before.spec.integration);
      }
      if (found.events.length > 0) happened(working, events, found.events.length - events.length);
    });
  }

  #keepFailure(before: EventRule, words: string): void {
    const { schedules, now, write } = this.#host;
    const reason = excerpt(redactSecretWords(words), REASON_CHARS);
    write(() => {
      const rule = schedules.get(before.id);
      if (!rule || !isListening(rule) || !sameValue(rule.spec, before.spec)) return;
      if (rule.failing?.reason === reason) return;
      schedules.save({ ...rule, failing: { since: rule.failing?.since ?? now(), reason } });
    });
  }

  /** The rule as it stands now; nothing where it was changed, stopped or deleted while the look was under way. */
  #unchanged({ id, spec }: EventRule, place: string | undefined): ScheduleRule | undefined {
    const { schedules } = this.#host;
    const rule = schedules.get(id);
    const isSame = rule && isListening(rule) && sameValue(rule.spec, spec) && schedules.cursor(id) === place;
    return isSame ? rule : undefined;
  }
}

/** Why a service could not be looked at; whatever else goes wrong is the app's own. */
class LookFailed extends Error {
  override readonly name = 'LookFailed';
}

function isListening(rule: ScheduleRule): rule is EventRule {
  return rule.state === 'enabled' && rule.spec.kind === 'event';
}
