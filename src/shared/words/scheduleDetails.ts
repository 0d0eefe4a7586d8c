/** What a prompt can name of the run that sends it. */
export const SCHEDULE_DETAILS = [
  { id: 'time', token: '{{time}}' },
  { id: 'zone', token: '{{zone}}' },
  { id: 'missed', token: '{{missed}}' },
  { id: 'events', token: '{{events}}' },
] as const;
export type ScheduleDetailId = (typeof SCHEDULE_DETAILS)[number]['id'];

export interface ScheduledRun {
  readonly plannedAt: number;
  readonly timeZone: string;
  readonly missed: number;
  /** The events that it carries; none for a schedule. */
  readonly events?: string | undefined;
}

const EVENTS_TOKEN = '{{events}}';
const TOKENS = new RegExp(SCHEDULE_DETAILS.map(({ token }) => token).join('|'), 'g');

/**
 * The prompt as it is sent. All details are filled in one pass: what an event says is never read for further ones. Events
 * that the prompt doesn't name stand after it.
 */
export function fillScheduleDetails(prompt: string, run: ScheduledRun): string {
  const values: Readonly<Record<string, string>> = {
    '{{time}}': scheduledTimeWords(run.plannedAt, run.timeZone),
    '{{zone}}': run.timeZone,
    '{{missed}}': String(run.missed),
    [EVENTS_TOKEN]: run.events ?? 'none',
  };
  const isNamed = run.events === undefined || prompt.includes(EVENTS_TOKEN);
  const whole = isNamed ? prompt : `${prompt}\n\n${EVENTS_TOKEN}`;
  return whole.replace(TOKENS, (token) => values[token] ?? token);
}

/** The planned time as the steerwright reads it, whatever language the captain's window speaks. */
export function scheduledTimeWords(at: number, timeZone: string): string {
  return new Intl.DateTimeFormat('en-GB', {
    ...{ weekday: 'long', year: 'numeric', month: 'long', day: 'numeric' },
    ...{ hour: '2-digit', minute: '2-digit', timeZone },
  }).format(at);
}
