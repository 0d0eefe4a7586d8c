/*
 * Draws the fields that say when a rule runs: a row of pills for the kind, then the inputs that
 * kind needs. No state is held here; each input shows a value of the draft and reports a partial
 * change to the owner, which merges it. Because the draft holds the values of all kinds side by
 * side, switching kind and back loses nothing. The labelled Field wrapper is shared with the rest
 * of the form.
 */
import { type ReactNode, useId } from 'react';
import {
  settingsAutomationByHours,
  settingsAutomationByHoursOf,
  settingsAutomationDate,
  settingsAutomationKindDaily,
  settingsAutomationKindEvent,
  settingsAutomationKindEvery,
  settingsAutomationKindOnce,
  settingsAutomationKindWeekly,
  settingsAutomationLooks,
  settingsAutomationMinutes,
  settingsAutomationNoEvents,
  settingsAutomationOnlyIf,
  settingsAutomationOnlyIfHint,
  settingsAutomationOptional,
  settingsAutomationOwnZone,
  settingsAutomationTime,
  settingsAutomationUnconnected,
  settingsAutomationWhat,
  settingsAutomationWhen,
  settingsAutomationZone,
} from '../../../../shared/i18n/messages.ts';
import type { AutomationEvent } from '../../../../shared/records/automation.ts';
import { weekdayToggles } from '../../../../shared/words/automations.ts';
import { ChoicePills, TextField } from '../../design/index.ts';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import { isView } from '../../state/home/place.ts';
import { useShellStore } from '../../state/shell.ts';
import type { RuleDraft, RuleKind } from './ruleDraft.ts';

export interface WhenFieldsProps {
  readonly draft: RuleDraft;
  /** What rules can listen to now. */
  readonly events: readonly AutomationEvent[];
  /**
   * Takes only the fields that differ. Nested values such as days and filter must be passed whole,
   * because the owner merges at the top level only.
   */
  readonly change: (changes: Partial<RuleDraft>) => void;
}

/**
 * The order here is the order of the pills. Labels are functions, called at render.
 */
const KINDS: readonly (readonly [RuleKind, () => string])[] = [
  ['daily', settingsAutomationKindDaily],
  ['weekly', settingsAutomationKindWeekly],
  ['every', settingsAutomationKindEvery],
  ['once', settingsAutomationKindOnce],
  ['event', settingsAutomationKindEvent],
];

/** When a rule runs: its kind, and what that kind asks for. */
export function WhenFields(props: WhenFieldsProps) {
  // Picking a pill changes the kind alone; the fields of the kind left behind keep their values in
  // the draft.
  const { draft, change } = props;
  return (
    <>
      <ChoicePills
        label={settingsAutomationWhen()}
        options={KINDS.map(([id, label]) => ({ id, label: label() }))}
        value={draft.kind}
        onChange={(kind) => change({ kind })}
      />
      <div className="automation-fields">
        <KindFields {...props} />
      </div>
    </>
  );
}

function KindFields(props: WhenFieldsProps) {
  const { draft, change } = props;
  // Only the inputs of the chosen kind are mounted. Daily and weekly share the clock fields, and
  // weekly adds the days above them.
  switch (draft.kind) {
    // The minutes stay as typed text, so a half-typed or empty number can stand in the box;
    // nothing is parsed here.
    case 'every':
      return (
        <Field label={settingsAutomationMinutes()}>
          {(id) => (
            <TextField
              id={id}
              inputMode="numeric"
              value={draft.minutes}
              onChange={({ target }) => change({ minutes: target.value })}
            />
          )}
        </Field>
      );
    case 'daily':
      return <ClockFields {...props} />;
    case 'weekly':
      return (
        <>
          <Weekdays {...props} />
          <ClockFields {...props} />
        </>
      );
    // A datetime-local input gives a date and time with no zone attached, such as
    // 2030-01-15T09:30, and the draft keeps that text.
    case 'once':
      return (
        <Field label={settingsAutomationDate()}>
          {(id) => (
            <TextField
              id={id}
              type="datetime-local"
              value={draft.moment}
              onChange={({ target }) => change({ moment: target.value })}
            />
          )}
        </Field>
      );
    case 'event':
      return <EventFields {...props} />;
  }
}

/**
 * Days are kept in the order they were ticked, not in week order. With a and c ticked, ticking b
 * gives a, c, b, and unticking a then leaves c, b. A new array is built each time, so the draft's
 * own list is not altered.
 */
function Weekdays({ draft: { days }, change }: WhenFieldsProps) {
  return (
    <fieldset className="automation-days kit-pills" aria-label={settingsAutomationKindWeekly()}>
      {weekdayToggles().map(({ day, label, name }) => (
        <label key={day} className="kit-pill">
          <input
            type="checkbox"
            className="kit-unseen"
            aria-label={name}
            checked={days.includes(day)}
            onChange={({ target }) =>
              change({ days: target.checked ? [...days, day] : days.filter((other) => other !== day) })
            }
          />
          {label}
        </label>
      ))}
    </fieldset>
  );
}

/**
 * An empty time zone is a real choice: the rule goes by the hours of its home, and the first
 * option says so.
 */
function ClockFields({ draft: { time, timeZone }, change }: WhenFieldsProps) {
  const thisMac = useShellStore((state) => state.thisMac);
  // The zone this window runs in, marked as the reader's own in the list. It is only offered, not
  // chosen for them.
  const own = Intl.DateTimeFormat().resolvedOptions().timeZone;
  // When this machine is a view of another, the option names that other machine; otherwise the
  // general words are used.
  const home = isView(thisMac)
    ? settingsAutomationByHoursOf({ where: thisMac.name })
    : settingsAutomationByHours();
  // A Set keeps the first place of each value and drops repeats. With Europe/Paris chosen and
  // Asia/Tokyo as the own zone, those two lead the list and do not appear again further down.
  // Adding the chosen zone also keeps it selectable if the platform's list lacks it. An empty zone
  // is left out, since it already has its own option.
  const zones = new Set([...(timeZone ? [timeZone] : []), own, ...Intl.supportedValuesOf('timeZone')]);
  return (
    <>
      <Field label={settingsAutomationTime()}>
        {(id) => (
          <TextField
            id={id}
            type="time"
            value={time}
            onChange={({ target }) => change({ time: target.value })}
          />
        )}
      </Field>
      <Field label={settingsAutomationZone()}>
        {() => (
          <SettingSelect
            label={settingsAutomationZone()}
            value={timeZone}
            options={[
              { value: '', label: home },
              ...[...zones].map((zone) => ({
                value: zone,
                label: zone === own ? settingsAutomationOwnZone({ zone }) : zone,
              })),
            ]}
            onChange={(chosen) => change({ timeZone: chosen })}
          />
        )}
      </Field>
    </>
  );
}

function EventFields({ draft, events, change }: WhenFieldsProps) {
  // Undefined when nothing is picked or when the picked event is no longer offered. The filter
  // fields come from this event, so they are hidden in both cases, though their values stay in the
  // draft.
  const chosen = events.find((event) => idOf(event) === draft.event);
  const options = events.map((event) => ({
    value: idOf(event),
    label: `${event.label} · ${event.integrationName}`,
  }));
  // Stands in as the first option while no offered event matches, so the select has an option for
  // its current value. It is blank when nothing was picked, and says unconnected when a stored
  // event is missing from the list. Once a listed event is chosen it disappears.
  const gone = { value: draft.event, label: draft.event === '' ? '' : settingsAutomationUnconnected() };
  return (
    <>
      <Field
        label={settingsAutomationWhat()}
        note={
          events.length === 0
            ? settingsAutomationNoEvents()
            : chosen && settingsAutomationLooks({ count: chosen.every })
        }
      >
        {() => (
          <SettingSelect
            label={settingsAutomationWhat()}
            value={draft.event}
            options={chosen ? options : [gone, ...options]}
            onChange={(event) => change({ event })}
          />
        )}
      </Field>
      {chosen?.filters.map(({ id: filter, label, required, defaultValue }) => (
        <Field key={filter} label={required ? label : settingsAutomationOptional({ name: label })}>
          {(id) => (
            <TextField
              id={id}
              value={draft.filter[filter] ?? ''}
              placeholder={defaultValue ?? (filter === 'repository' ? 'owner/name' : undefined)}
              onChange={({ target }) => change({ filter: { ...draft.filter, [filter]: target.value } })}
            />
          )}
        </Field>
      ))}
      <Field label={settingsAutomationOnlyIf()}>
        {(id) => (
          <TextField
            id={id}
            value={draft.onlyIf}
            placeholder={settingsAutomationOnlyIfHint()}
            onChange={({ target }) => change({ onlyIf: target.value })}
          />
        )}
      </Field>
    </>
  );
}

/**
 * The child is a function because the id is made inside Field and has to reach the input. Controls
 * that ignore it, such as the selects, carry their own label instead.
 */
export interface FieldProps {
  readonly label: string;
  readonly note?: string | undefined;
  /** Draws the control; one with an id is named by the label. */
  readonly children: (id: string) => ReactNode;
}

/** A control under its label. */
export function Field({ label, note, children }: FieldProps) {
  // Unique for each mounted field, so two fields with the same label still point to their own
  // inputs.
  const id = useId();
  return (
    <div className="automation-field">
      <label htmlFor={id}>{label}</label>
      {children(id)}
      {note && <small>{note}</small>}
    </div>
  );
}

/**
 * The one key for an event, joined as integration/event. The draft stores it and the lookup
 * compares with it, so options and lookup must both build it here; a change of format would leave
 * stored choices unmatched.
 */
function idOf({ integration, event }: Pick<AutomationEvent, 'integration' | 'event'>): string {
  return `${integration}/${event}`;
}
