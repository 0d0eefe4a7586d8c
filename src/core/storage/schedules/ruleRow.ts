import type { SQLInputValue } from 'node:sqlite';
import {
  AUTOMATION_STATES,
  type AutomationFailing,
  type AutomationSpec,
  type AutomationState,
  automationEventFilterSchema,
  automationFailingSchema,
  automationSpecSchema,
} from '../../../shared/records/automation.ts';
import {
  flagColumn,
  jsonColumn,
  numberColumn,
  optionalNumber,
  optionalText,
  type Row,
  textColumn,
} from '../columns.ts';

/** A saved automation. */
export interface ScheduleRule {
  readonly id: string;
  /** The captain's name for it. */
  readonly name?: string | undefined;
  readonly spec: AutomationSpec;
  /** The words that a fire hands the steerwright. */
  readonly prompt: string;
  readonly state: AutomationState;
  readonly captainRequested: boolean;
  readonly projectId?: string | undefined;
  /** Counts the captain's changes. */
  readonly revision: number;
  readonly createdAt: number;
  /** None for a rule on events, and for one that is done. */
  readonly nextFire?: number | undefined;
  readonly lastFired?: number | undefined;
  /** Looking for its events fails since then, with the newest answer. */
  readonly failing?: AutomationFailing | undefined;
  /** The task whose hold it ends: it wakes nobody, and goes with the hold. */
  readonly heldTask?: string | undefined;
}

/** The spec's columns in the order in which a row is written. One that doesn't belong to the rule's kind is empty. */
function specColumns(spec: AutomationSpec): Record<string, SQLInputValue> {
  const timed = spec.kind === 'daily' || spec.kind === 'weekly' ? spec : undefined;
  const event = spec.kind === 'event' ? spec : undefined;
  return {
    spec_kind: spec.kind,
    interval_minutes: spec.kind === 'every' ? spec.minutes : null,
    hour: timed?.hour ?? null,
    minute: timed?.minute ?? null,
    moment: spec.kind === 'once' ? spec.at : null,
    days: spec.kind === 'weekly' ? spec.days.toSorted((one, other) => one - other).join(',') : null,
    time_zone: timed?.timeZone ?? null,
    integration: event?.integration ?? null,
    event: event?.event ?? null,
    filter_json: event?.filter === undefined ? null : JSON.stringify(event.filter),
    waits_for: event?.waitsFor ?? null,
  };
}

export function ruleColumns(rule: ScheduleRule): Record<string, SQLInputValue> {
  return {
    id: rule.id,
    ...specColumns(rule.spec),
    prompt: rule.prompt,
    next_fire: rule.nextFire ?? null,
    created_at: rule.createdAt,
    captain_requested: Number(rule.captainRequested),
    name: rule.name ?? null,
    state: rule.state,
    revision: rule.revision,
    project_id: rule.projectId ?? null,
    last_fired: rule.lastFired ?? null,
    failing_json: rule.failing === undefined ? null : JSON.stringify(rule.failing),
    held_task: rule.heldTask ?? null,
  };
}

/** Nothing for a row whose schedule this build can't read: it never fires, and stays as saved. */
export function readRuleRow(row: Row): ScheduleRule | undefined {
  const spec = readSpec(row);
  if (spec === undefined) return undefined;
  return {
    id: textColumn(row, 'id'),
    name: optionalText(row, 'name'),
    spec,
    prompt: textColumn(row, 'prompt'),
    state: readState(row, spec),
    captainRequested: flagColumn(row, 'captain_requested'),
    projectId: optionalText(row, 'project_id'),
    revision: numberColumn(row, 'revision'),
    createdAt: numberColumn(row, 'created_at'),
    nextFire: optionalNumber(row, 'next_fire'),
    lastFired: optionalNumber(row, 'last_fired'),
    failing: jsonColumn(row, 'failing_json', automationFailingSchema),
    heldTask: optionalText(row, 'held_task'),
  };
}

/** The spec of the row's kind out of its own columns alone. */
function readSpec(row: Row): AutomationSpec | undefined {
  const clockTime = { hour: row.hour, minute: row.minute, timeZone: row.time_zone };
  const specs: Readonly<Record<AutomationSpec['kind'], object>> = {
    every: { minutes: row.interval_minutes },
    daily: clockTime,
    weekly: { days: optionalText(row, 'days')?.split(',').map(Number), ...clockTime },
    once: { at: row.moment },
    event: {
      integration: row.integration,
      event: row.event,
      filter: jsonColumn(row, 'filter_json', automationEventFilterSchema),
      waitsFor: row.waits_for,
    },
  };
  const kind = row.spec_kind;
  const own = Object.entries(specs).find(([name]) => name === kind)?.[1] ?? {};
  const filled = Object.entries(own).filter(([, value]) => value !== null && value !== undefined);
  return automationSpecSchema.safeParse({ kind, ...Object.fromEntries(filled) }).data;
}

/** A filter that can't be read would let every event through, so its rule waits for the captain's review. */
function readState(row: Row, spec: AutomationSpec): AutomationState {
  const lostFilter = spec.kind === 'event' && spec.filter === undefined && row.filter_json !== null;
  if (lostFilter && row.state !== 'completed') return 'draft';
  return AUTOMATION_STATES.find((state) => state === row.state) ?? 'draft';
}
