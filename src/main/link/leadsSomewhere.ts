import type { ZwEvent } from '../../shared/records/event.ts';

const LEADS: ReadonlySet<string> = new Set<ZwEvent['type']>([
  'settings_shown',
  'task_record_shown',
  'open_card_shown',
  'past_card_shown',
]);

/** Whether an event that comes late would move the window back to where somebody was led earlier. */
export function leadsSomewhere({ type }: ZwEvent): boolean {
  return LEADS.has(type);
}
