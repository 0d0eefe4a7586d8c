import { sameValue } from '../../../../shared/common/sameValue.ts';
import {
  settingsAutomationPickDate,
  settingsAutomationPickDay,
  settingsAutomationPickEvent,
  settingsAutomationPickMinutes,
  settingsAutomationPickTime,
} from '../../../../shared/i18n/messages.ts';
import {
  type AutomationRule,
  type AutomationSave,
  type AutomationSpec,
  SHORTEST_INTERVAL_MINUTES,
} from '../../../../shared/records/automation.ts';

export type RuleKind = AutomationSpec['kind'];

/** A rule as its form holds it: what was typed for one kind stays while another is looked at. */
export interface RuleDraft {
  readonly name: string;
  readonly prompt: string;
  /** Empty for no project. */
  readonly projectId: string;
  readonly kind: RuleKind;
  readonly minutes: string;
  /** As fields of that type hold it: "09:30". */
  readonly time: string;
  readonly days: readonly number[];
  /** Empty for the home computer's own clock. */
  readonly timeZone: string;
  /** As fields of that type hold it, by this computer's clock: "2026-03-02T09:30". */
  readonly moment: string;
  /** The service and the event, with a slash between them. */
  readonly event: string;
  readonly filter: Readonly<Record<string, string>>;
  readonly onlyIf: string;
}

const NEW: RuleDraft = {
  ...{ name: '', prompt: '', projectId: '', kind: 'daily', minutes: '60', time: '09:00' },
  ...{ days: [1, 2, 3, 4, 5], timeZone: '', moment: '', event: '', filter: {}, onlyIf: '' },
};

export function draftOf(rule: AutomationRule | undefined): RuleDraft {
  if (rule === undefined) return NEW;
  const { name = '', prompt, projectId = '', spec } = rule;
  const draft = { ...NEW, name, prompt, projectId, kind: spec.kind };
  switch (spec.kind) {
    case 'every':
      return { ...draft, minutes: String(spec.minutes) };
    case 'daily':
    case 'weekly': {
      const time = [spec.hour, spec.minute].map(twoDigits).join(':');
      const days = spec.kind === 'weekly' ? { days: spec.days } : {};
      return { ...draft, time, timeZone: spec.timeZone ?? '', ...days };
    }
    case 'once':
      return { ...draft, moment: momentOf(spec.at) };
    case 'event': {
      const { integration, event, filter = {}, waitsFor: onlyIf = '' } = spec;
      return { ...draft, event: `${integration}/${event}`, filter, onlyIf };
    }
  }
}

/** The draft of a rule that changed elsewhere: what was typed here meanwhile stays. */
export function redrafted(draft: RuleDraft, before: RuleDraft, now: RuleDraft): RuleDraft {
  const known = new Map<string, unknown>(Object.entries(before));
  const typed = Object.entries(draft).filter(([field, value]) => !sameValue(value, known.get(field)));
  return { ...now, ...Object.fromEntries(typed) };
}

/** When the drafted rule runs, or in words what is still to be picked. */
export function specOf(draft: RuleDraft): AutomationSpec | string {
  const { kind, days, moment, timeZone } = draft;
  const [hour = Number.NaN, minute = Number.NaN] = draft.time.split(':').map(Number);
  const clock = { hour, minute, ...(timeZone !== '' && { timeZone }) };
  switch (kind) {
    case 'every': {
      const minutes = Number(draft.minutes);
      if (Number.isInteger(minutes) && minutes >= SHORTEST_INTERVAL_MINUTES) return { kind, minutes };
      return settingsAutomationPickMinutes({ minutes: String(SHORTEST_INTERVAL_MINUTES) });
    }
    case 'daily':
      return Number.isNaN(hour + minute) ? settingsAutomationPickTime() : { kind, ...clock };
    case 'weekly':
      if (Number.isNaN(hour + minute)) return settingsAutomationPickTime();
      return days.length === 0 ? settingsAutomationPickDay() : { kind, days: [...days], ...clock };
    case 'once': {
      const at = new Date(moment).getTime();
      return Number.isNaN(at) ? settingsAutomationPickDate() : { kind, at };
    }
    case 'event':
      return draft.event === '' ? settingsAutomationPickEvent() : eventSpec(draft);
  }
}

/** The request that saves the drafted rule. */
export function saveOf(draft: RuleDraft, spec: AutomationSpec, id: string | undefined): AutomationSave {
  const { name, prompt, projectId } = draft;
  return { ...(id !== undefined && { id }), name: name.trim(), spec, prompt, projectId: projectId || null };
}

function eventSpec({ event: named, filter, onlyIf }: RuleDraft): AutomationSpec {
  const [integration = '', event = ''] = named.split(/\/(.*)/s);
  const set = Object.entries(filter).flatMap(([id, value]) => (value.trim() ? [[id, value.trim()]] : []));
  const condition = onlyIf.trim();
  return {
    ...{ kind: 'event', integration, event },
    ...(set.length > 0 && { filter: Object.fromEntries(set) }),
    ...(condition !== '' && { waitsFor: condition }),
  };
}

function momentOf(at: number): string {
  const date = new Date(at);
  const day = [date.getFullYear(), date.getMonth() + 1, date.getDate()].map(twoDigits).join('-');
  return `${day}T${[date.getHours(), date.getMinutes()].map(twoDigits).join(':')}`;
}

function twoDigits(part: number): string {
  return String(part).padStart(2, '0');
}
