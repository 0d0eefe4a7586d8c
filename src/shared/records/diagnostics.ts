import { fieldNames } from '../common/fieldNames.ts';

/** What a field of a diagnostics event can be. There is no text: nothing a person wrote can leave the computer. */
type DiagnosticField =
  | { readonly type: 'enumeration'; readonly values: readonly string[] }
  | { readonly type: 'boolean' }
  | { readonly type: 'number' };

type DiagnosticEventSpec = Readonly<Record<string, DiagnosticField>>;

/** The field of every event that carries the app's version. */
export const DIAGNOSTIC_VERSION_FIELD = 'version';

/** The milestones of an install's first run, each recorded once. */
export const FTUE_MILESTONES = [
  'ftue_first_launch',
  'ftue_gate_shown',
  'ftue_signed_in',
  'ftue_first_turn',
] as const;

/** Everything that diagnostics can send. */
export const DIAGNOSTIC_EVENTS = {
  ftue_first_launch: {},
  app_launch: {},
  ftue_gate_shown: {},
  ftue_signed_in: {},
  ftue_first_turn: {},
  main_agent_turn_end: {
    trigger: { type: 'enumeration', values: ['captain', 'operational'] },
    failed: { type: 'boolean' },
  },
} as const satisfies Readonly<Record<string, DiagnosticEventSpec>>;

export type DiagnosticEventName = keyof typeof DIAGNOSTIC_EVENTS;
export const DIAGNOSTIC_EVENT_NAMES: readonly DiagnosticEventName[] = fieldNames(DIAGNOSTIC_EVENTS);

/** A code word, which nobody's own text can pass for. */
const CODE_WORD = /^[a-z][a-z0-9_]{0,31}$/;
const VERSION = /^\d+\.\d+\.\d+(?:-[0-9A-Za-z.-]{1,32})?$/;

/** What keeps an event from being sent, or nothing when it fits what its name declares. */
export function diagnosticDataViolation(
  name: string,
  data: Readonly<Record<string, unknown>>,
): string | null {
  const spec: DiagnosticEventSpec | undefined = isDiagnosticEvent(name) ? DIAGNOSTIC_EVENTS[name] : undefined;
  if (spec === undefined) return `${name} is no diagnostics event`;
  for (const [field, value] of Object.entries(data)) {
    if (field === DIAGNOSTIC_VERSION_FIELD) {
      if (typeof value !== 'string' || !VERSION.test(value)) return `${name} has a version that is none`;
    } else if (!Object.hasOwn(spec, field)) return `${name} declares no ${field}`;
    else if (!fits(spec[field], value)) return `${name} declares another kind of ${field}`;
  }
  return null;
}

function fits(field: DiagnosticField | undefined, value: unknown): boolean {
  if (field?.type !== 'enumeration') return field !== undefined && typeof value === field.type;
  return typeof value === 'string' && CODE_WORD.test(value) && field.values.includes(value);
}

function isDiagnosticEvent(name: string): name is DiagnosticEventName {
  return Object.hasOwn(DIAGNOSTIC_EVENTS, name);
}
