import type { SQLInputValue } from 'node:sqlite';
import { z } from 'zod';
import { AUTOMATION_DELIVERIES, type AutomationDelivery } from '../../../shared/records/automation.ts';
import { flagColumn, jsonColumn, numberColumn, optionalNumber, type Row, textColumn } from '../columns.ts';

const runDetailsSchema = z.object({
  timeZone: z.string().optional(),
  /** How many missed times are folded into the fire. */
  missed: z.int().optional(),
  /** How many events it carries, and how many the rule's condition passed over. */
  events: z.int().optional(),
  screened: z.int().optional(),
  cancelReason: z.string().optional(),
  /** The cards that the turn it started raised. */
  cardIds: z.array(z.string()).optional(),
});

/** One fire of a rule. */
export interface ScheduleRun extends z.infer<typeof runDetailsSchema> {
  readonly id: number;
  readonly ruleId: string;
  /** None for a fire on events. */
  readonly plannedAt?: number | undefined;
  readonly firedAt: number;
  /** It makes up for times that passed while the app was closed. */
  readonly catchUp: boolean;
  readonly delivery: AutomationDelivery;
  /** The lane row that delivers it. */
  readonly inboxId?: number | undefined;
  readonly handledAt?: number | undefined;
}

export function runColumns(run: Omit<ScheduleRun, 'id'>): Record<string, SQLInputValue> {
  const { timeZone, missed, events, screened, cancelReason, cardIds } = run;
  return {
    schedule_id: run.ruleId,
    planned_at: run.plannedAt ?? null,
    fired_at: run.firedAt,
    catch_up: Number(run.catchUp),
    delivery: run.delivery,
    inbox_id: run.inboxId ?? null,
    handled_at: run.handledAt ?? null,
    details_json: JSON.stringify({ timeZone, missed, events, screened, cancelReason, cardIds }),
  };
}

export function readRunRow(row: Row): ScheduleRun {
  return {
    ...jsonColumn(row, 'details_json', runDetailsSchema),
    id: numberColumn(row, 'id'),
    ruleId: textColumn(row, 'schedule_id'),
    plannedAt: optionalNumber(row, 'planned_at'),
    firedAt: numberColumn(row, 'fired_at'),
    catchUp: flagColumn(row, 'catch_up'),
    delivery: AUTOMATION_DELIVERIES.find((delivery) => delivery === row.delivery) ?? 'sent',
    inboxId: optionalNumber(row, 'inbox_id'),
    handledAt: optionalNumber(row, 'handled_at'),
  };
}
