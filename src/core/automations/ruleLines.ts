/*
 * Words the lines that tell of changes to automation rules, and the phrase for when a rule fires.
 * Some lines name a rule by its title, others quote its prompt, shortened and put on one line. The
 * phrase for the schedule is made separately and handed in by the caller.
 */
import { excerpt } from '../../shared/common/cutText.ts';
import type { AutomationSpec } from '../../shared/records/automation.ts';
import { automationTitle } from '../../shared/words/automations.ts';
import type { ScheduleRule } from '../storage/schedules/ruleRow.ts';

/**
 * The order is fixed by the day numbers of a weekly rule, where 0 is Sunday: days 1 and 3 read
 * "Monday, Wednesday".
 */
const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'] as const;

/** A prompt can be pages long, and each change is one line. */
const PROMPT_CHARS = 200;

/** What Activity says of a change of the rules. Its lines are kept in English. */
export const RULE_LINES = {
  created: (rule: ScheduleRule, when: string) =>
    rule.state === 'draft'
      ? `Automation saved as a draft - ${when}: ${promptLine(rule)}`
      : `Scheduled - ${when}: ${promptLine(rule)}`,
  turnedOn: (rule: ScheduleRule, when: string) => `Automation turned on - ${when}: ${promptLine(rule)}`,
  changed: (rule: ScheduleRule) => `Automation changed - ${automationTitle(rule)}`,
  paused: (rule: ScheduleRule) => `Automation paused - ${automationTitle(rule)}`,
  resumed: (rule: ScheduleRule) => `Automation resumed - ${automationTitle(rule)}`,
  allPaused: (count: number) => `Automation paused - ${count} ${count === 1 ? 'rule' : 'rules'}`,
  cancelled: (rule: ScheduleRule) => `Schedule cancelled - ${promptLine(rule)}`,
  finished: (rule: ScheduleRule) => `Automation finished and removed - ${automationTitle(rule)}`,
  lostPlace: (rule: ScheduleRule, integration: string) =>
    `Automation lost its place in ${integration} and listens again from now; nothing was sent for the gap - ${automationTitle(rule)}`,
} as const;

/** When a rule fires, as its lines say it. */
export function scheduleWords(spec: AutomationSpec, event: string | undefined): string {
  // There is no default case, so a new kind of schedule needs its own words here.
  switch (spec.kind) {
    case 'every':
      return `every ${spec.minutes} minutes`;
    case 'daily':
      return `every day at ${clock(spec)}`;
    case 'weekly':
      return `every ${spec.days.map((day) => DAYS[day]).join(', ')} at ${clock(spec)}`;
    case 'once':
      // Written in UTC, unlike the daily and weekly times, which are in the rule's own zone.
      return `once at ${new Date(spec.at).toISOString()}`;
    case 'event':
      // The caller's words for the event win; without them the raw names are quoted.
      return event ?? `each "${spec.event}" from ${spec.integration}`;
  }
}

function promptLine({ prompt }: ScheduleRule): string {
  // Line breaks and runs of spaces become one space before the cut, so the limit counts what is
  // shown.
  return excerpt(prompt.replace(/\s+/g, ' '), PROMPT_CHARS);
}

function clock({
  hour,
  minute,
  timeZone,
}: {
  readonly hour: number;
  readonly minute: number;
  readonly timeZone?: string | undefined;
}): string {
  // Hour 9 and minute 5 give "09:05". The zone follows only if the rule names one.
  const time = [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
  return timeZone === undefined ? time : `${time} (${timeZone})`;
}
