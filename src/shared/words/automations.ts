import { excerpt } from '../common/cutText.ts';
import { formatDate, formatDateTime, formatDateTimeIn, formatTime } from '../i18n/formats.ts';
import {
  automationActive,
  automationDaysAt,
  automationEventUnknown,
  automationEveryDay,
  automationEveryHours,
  automationEveryMinutes,
  automationFridays,
  automationLooksFailing,
  automationMondays,
  automationNewestAnswer,
  automationOnce,
  automationPause,
  automationPausedCount,
  automationResume,
  automationRunSkipped,
  automationSaturdays,
  automationSundays,
  automationThursdays,
  automationTuesdays,
  automationTurnOnAsk,
  automationUnreadableSummary,
  automationWednesdays,
  automationWeekdays,
  automationWeekends,
  settingsAutomationMissedEvent,
  settingsAutomationMissedEventThere,
  settingsAutomationMissedOnce,
  settingsAutomationMissedOnceThere,
  settingsAutomationMissedRepeats,
  settingsAutomationMissedRepeatsThere,
  settingsAutomationNoteCancelled,
  settingsAutomationNoteHandledAt,
  settingsAutomationNoteHandledOn,
  settingsAutomationNotePaused,
  settingsAutomationNoteRetrying,
  settingsAutomationNoteScreened,
  settingsAutomationNoteWaiting,
  settingsAutomationPreviewEvents,
  settingsAutomationRunCatchingUp,
  settingsAutomationRunCatchingUpMissed,
  settingsAutomationRunEvents,
  settingsAutomationRunPlanned,
  settingsAutomationSkipped,
} from '../i18n/messages.ts';
import type {
  AutomationEvent,
  AutomationFailing,
  AutomationRule,
  AutomationRun,
  AutomationSpec,
} from '../records/automation.ts';
import { fillScheduleDetails } from './scheduleDetails.ts';

const HOUR_MINUTES = 60;
const MOMENT = {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
} as const;
/** The days of a week, as people count them; 0 is Sunday. */
export const WEEK: readonly number[] = [1, 2, 3, 4, 5, 6, 0];
const WEEKDAYS_PLURAL = [
  automationSundays,
  automationMondays,
  automationTuesdays,
  automationWednesdays,
  automationThursdays,
  automationFridays,
  automationSaturdays,
] as const;
/** Why a delivery was taken back, by the reason that its run keeps. */
const CANCEL_WORDS: Readonly<Record<string, () => string>> = { paused: settingsAutomationNotePaused };

const TITLE_CHARS = 80;

/** The captain's name for a rule, else what it sends. */
export function automationTitle({ name, prompt }: Pick<AutomationRule, 'name' | 'prompt'>): string {
  return name ?? excerpt(prompt.replace(/\s+/g, ' '), TITLE_CHARS);
}

/** With the app closed: on this computer, and on another one. */
const MISSED_WORDS = {
  event: [settingsAutomationMissedEvent, settingsAutomationMissedEventThere],
  once: [settingsAutomationMissedOnce, settingsAutomationMissedOnceThere],
  repeats: [settingsAutomationMissedRepeats, settingsAutomationMissedRepeatsThere],
} as const;

/** When a rule runs. `when` words what an event rule waits for; without it nothing tells that now. */
export function automationWhenWords(spec: AutomationSpec, when?: string): string {
  switch (spec.kind) {
    case 'event':
      return when ?? automationEventUnknown();
    case 'every': {
      const hours = spec.minutes / HOUR_MINUTES;
      return Number.isInteger(hours)
        ? automationEveryHours({ count: hours })
        : automationEveryMinutes({ count: spec.minutes });
    }
    case 'daily':
      return automationDaysAt({ days: automationEveryDay(), time: clockWords(spec) });
    case 'weekly':
      return automationDaysAt({ days: automationDaysWords(spec.days), time: clockWords(spec) });
    case 'once':
      return automationOnce({ date: automationDateWords(spec.at) });
  }
}

export function automationDaysWords(days: readonly number[]): string {
  const chosen = [...new Set(days)].sort((one, other) => one - other);
  const key = chosen.join('');
  if (key === '0123456') return automationEveryDay();
  if (key === '12345') return automationWeekdays();
  if (key === '06') return automationWeekends();
  const [only = 0, ...others] = chosen;
  if (others.length === 0) return WEEKDAYS_PLURAL[only]?.() ?? '';
  return chosen.map((day) => weekdayName(day, 'short')).join(', ');
}

/** A moment by this computer's clock, or by that of a zone which differs and is then named. */
export function automationDateWords(at: number, timeZone: string = ownZone()): string {
  return timeZone === ownZone() ? formatDateTime(at, MOMENT) : formatDateTimeIn(timeZone, at, MOMENT);
}

/** The zone by whose clock a rule runs. */
export function automationZoneOf(spec: AutomationSpec): string {
  return ((spec.kind === 'daily' || spec.kind === 'weekly') && spec.timeZone) || ownZone();
}

/** How many rules run, and how many don't. */
export function automationSummary(
  rules: readonly Pick<AutomationRule, 'state'>[],
  unreadable = false,
): string {
  const count = (state: AutomationRule['state']) => rules.filter((rule) => rule.state === state).length;
  const paused = count('paused');
  return [
    automationActive({ count: count('enabled') }),
    ...(paused > 0 ? [automationPausedCount({ count: paused })] : []),
    ...(unreadable ? [automationUnreadableSummary()] : []),
  ].join(', ');
}

export function automationLooksFailingWords({ since, reason }: AutomationFailing): string {
  const { weekday: _, ...day } = MOMENT;
  return `${automationLooksFailing({ time: formatDateTime(since, day) })} ${automationNewestAnswer({ reason })}`;
}

/** What a run was, in its history. */
export function runWords(run: AutomationRun): string {
  const { plannedAt, firedAt, timeZone, missed, catchUp, events, screened } = run;
  const sent = automationDateWords(firedAt, timeZone);
  if (events === 0 && screened > 0) return automationRunSkipped({ count: screened, date: sent });
  if (events !== undefined) {
    const words = settingsAutomationRunEvents({ count: events, sent });
    return screened > 0 ? `${words}, ${settingsAutomationSkipped({ count: screened })}` : words;
  }
  const planned = automationDateWords(plannedAt ?? firedAt, timeZone);
  if (missed > 0) return settingsAutomationRunCatchingUpMissed({ count: missed, planned, sent });
  return catchUp
    ? settingsAutomationRunCatchingUp({ planned, sent })
    : settingsAutomationRunPlanned({ planned, sent });
}

/** What became of a run; nothing where its state says it all. */
export function deliveryNote(run: AutomationRun): string | undefined {
  switch (run.delivery) {
    case 'waiting':
      return settingsAutomationNoteWaiting();
    case 'retrying':
      return settingsAutomationNoteRetrying();
    case 'handled':
      return handledNote(run);
    case 'cancelled': {
      const why = CANCEL_WORDS[run.cancelReason ?? ''];
      if (why) return why();
      return run.screened > 0 ? settingsAutomationNoteScreened() : settingsAutomationNoteCancelled();
    }
    case 'sent':
      return undefined;
  }
}

export function handledNote({
  settledAt,
  firedAt,
}: Pick<AutomationRun, 'settledAt' | 'firedAt'>): string | undefined {
  if (settledAt === null) return undefined;
  return new Date(settledAt).toDateString() === new Date(firedAt).toDateString()
    ? settingsAutomationNoteHandledAt({ time: formatTime(settledAt) })
    : settingsAutomationNoteHandledOn({ date: automationDateWords(settledAt) });
}

/** What becomes of a run that falls into a time with the app closed. `where` names another computer that the rule runs on. */
export function reviewMissedWords({ kind }: Pick<AutomationSpec, 'kind'>, where?: string): string {
  const [here, there] = MISSED_WORDS[kind === 'event' || kind === 'once' ? kind : 'repeats'];
  return where === undefined ? here() : there({ where });
}

export type RuleActionId = 'pause' | 'resume' | 'review';

/** The one thing to do with a rule where it is listed. */
export function ruleAction({
  state,
}: Pick<AutomationRule, 'state'>): { readonly id: RuleActionId; readonly label: string } | undefined {
  switch (state) {
    case 'enabled':
      return { id: 'pause', label: automationPause() };
    case 'paused':
      return { id: 'resume', label: automationResume() };
    case 'draft':
      return { id: 'review', label: automationTurnOnAsk() };
    case 'completed':
      return undefined;
  }
}

/** What an event rule listens to, as long as something connected tells it. */
export function listenedOf(
  { spec, when }: Pick<AutomationRule, 'spec' | 'when'>,
  events: readonly AutomationEvent[],
):
  | { readonly words: string; readonly every: number; readonly filter?: Readonly<Record<string, string>> }
  | undefined {
  if (spec.kind !== 'event') return undefined;
  const told = events.find(
    ({ integration, event }) => integration === spec.integration && event === spec.event,
  );
  if (told === undefined) return undefined;
  const { label, integrationName, every } = told;
  const words = when ?? `${label} · ${integrationName}`;
  return { words, every, ...(spec.filter && { filter: spec.filter }) };
}

/** The days that a rule can be given, each with its short and its full name. */
export function weekdayToggles(): readonly {
  readonly day: number;
  readonly label: string;
  readonly name: string;
}[] {
  return WEEK.map((day) => ({ day, label: weekdayName(day, 'short'), name: weekdayName(day, 'long') }));
}

/** Whether turning a rule on would ever have it run. */
export function reviewCanTurnOn({ kind }: Pick<AutomationSpec, 'kind'>, dates: readonly number[]): boolean {
  return kind === 'event' || dates.length > 0;
}

/** The prompt as the next run would send it. */
export function previewPrompt(
  spec: AutomationSpec,
  prompt: string,
  dates: readonly number[],
  now: number,
): string {
  const isEvent = spec.kind === 'event';
  const plannedAt = isEvent ? now : dates[0];
  if (plannedAt === undefined) return prompt.trim();
  return fillScheduleDetails(prompt.trim(), {
    ...{ plannedAt, timeZone: automationZoneOf(spec), missed: 0 },
    ...(isEvent && { events: settingsAutomationPreviewEvents() }),
  });
}

function clockWords({ hour, minute }: { readonly hour: number; readonly minute: number }): string {
  return formatTime(new Date(2024, 0, 7, hour, minute).getTime());
}

/** The 7th of January 2024 was a Sunday. */
function weekdayName(day: number, weekday: 'short' | 'long'): string {
  return formatDate(new Date(2024, 0, 7 + day, 12).getTime(), { weekday });
}

function ownZone(): string {
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}
