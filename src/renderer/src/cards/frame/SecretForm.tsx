/*
 * Draws the form of a card about secrets: fields to type into, or rows to tick. Neither sends
 * anything itself. Each offers the store's side a way to read what stands there, `Fields` also a
 * way to clear it, and the card's own buttons do the rest. Typed values live in the state of
 * `Fields`, ticks in the checkboxes themselves, and both are gone once the form is replaced.
 */
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import type { Card } from '../../../../shared/cards/card.ts';
import type { SecretForm as Form } from '../../../../shared/cards/secretForm.ts';
import {
  secretsAskFields,
  secretsAskHint,
  secretsAskPlace,
  secretsAskReplaces,
  secretsBringEmpty,
  secretsBringNotText,
  secretsBringRows,
  secretsBringTooLarge,
} from '../../../../shared/i18n/messages.ts';
import { SecretField } from '../../design/index.ts';
import { offerBringPicks, offerSecretFields } from '../../state/cards/secretForms.ts';
import { useShellStore } from '../../state/shell.ts';
import './SecretForm.css';

/**
 * What the captain types or ticks on a card about secrets. The window draws it, since a card's body is a frame whose
 * answers are kept as drafts.
 */
export function SecretForm({ card: { id, secretForm } }: { readonly card: Card }) {
  if (!secretForm) return null;
  // Whatever was typed was meant for the fields that stood there, not for others of the same card.
  const key = JSON.stringify(secretForm);
  // The key is the form's whole JSON: an equal form in a new object keeps what was typed, while a
  // changed name or place starts with empty fields.
  if (secretForm.kind === 'fields') return <Fields key={key} cardId={id} fields={secretForm.fields} />;
  return secretForm.rows.length > 0 && <Picks key={key} cardId={id} rows={secretForm.rows} />;
}

type Fields = Extract<Form, { kind: 'fields' }>['fields'];
type Rows = Extract<Form, { kind: 'picks' }>['rows'];

function Fields({ cardId, fields }: { readonly cardId: string; readonly fields: Fields }) {
  // Set before the field ids, so that labels and hints still find their own input when two forms
  // on the page have a field of the same id.
  const id = useId();
  const [values, setValues] = useState<Readonly<Record<string, string>>>({});
  const latest = useRef(values);
  // Renewed at each render, so that `read` below gives the newest values without being offered
  // again at each keystroke.
  latest.current = values;
  const group = useRef<HTMLFieldSetElement>(null);
  const error = useShellStore(({ cardActionErrors }) => cardActionErrors[cardId]);
  useEffect(() => {
    if (!error) return;
    const inputs = [...(group.current?.querySelectorAll('input') ?? [])];
    // After a refusal the focus goes to the first field still empty. When all are filled, focus
    // and scroll stay as they are.
    const wanting = inputs.find(({ value }) => value === '');
    wanting?.focus();
    // The words of the refusal take room from the fields.
    wanting?.scrollIntoView({ block: 'nearest' });
  }, [error]);
  useEffect(
    () =>
      offerSecretFields(cardId, {
        // Gives one entry per field in the order of the form; a field that was never touched
        // counts as an empty string.
        read: () => fields.map((field) => ({ field: field.id, value: latest.current[field.id] ?? '' })),
        clear: () => setValues({}),
      }),
    [cardId, fields],
  );
  return (
    <fieldset ref={group} className="secret-form" aria-label={secretsAskFields()} data-secret-form="fields">
      {fields.map(({ id: field, name, place, replaces }) => (
        <div key={field} className="secret-form-field">
          <label className="secret-form-name" htmlFor={`${id}-${field}`} dir="auto">
            {name}
          </label>
          {(place !== undefined || replaces !== undefined) && (
            <small id={`${id}-${field}-more`}>
              {[
                place !== undefined && secretsAskPlace({ place }),
                replaces !== undefined && secretsAskReplaces({ version: String(replaces) }),
              ]
                .filter(Boolean)
                .join(' · ')}
            </small>
          )}
          <SecretField
            id={`${id}-${field}`}
            aria-describedby={`${id}-${field}-more`}
            placeholder={secretsAskHint()}
            value={values[field] ?? ''}
            onValue={(value) => setValues((held) => ({ ...held, [field]: value }))}
            onKeyDown={goOnByEnter}
            data-secret-ask-field={field}
          />
        </div>
      ))}
    </fieldset>
  );
}

/** Enter goes on to the next field, and from the last one saves. */
function goOnByEnter(event: KeyboardEvent<HTMLInputElement>): void {
  // The Enter that ends a composition belongs to the text and must not leave the field.
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
  event.preventDefault();
  const form = event.currentTarget.closest('[data-secret-form]');
  const inputs = [...(form?.querySelectorAll('input') ?? [])];
  // After the last input the index runs past the end and gives undefined, which leads to the save
  // button: with 3 fields, Enter in the third asks for index 3.
  const next = inputs[inputs.indexOf(event.currentTarget) + 1];
  // Finds the button by the attributes that `ResponseCard` and `CardActionButton` set, so a rename
  // there must be followed here. It is a real click, so the button's own checks still hold.
  const save = form
    ?.closest('[data-response-card]')
    ?.querySelector<HTMLButtonElement>('[data-key-command="choices.recommended"]');
  if (next) next.focus();
  else save?.click();
}

/**
 * Has an entry for each reason a row can give in `cannot`. The values are functions, called at
 * drawing, so the words aren't fixed when the module loads.
 */
const CANNOT = {
  empty: secretsBringEmpty,
  'too-large': secretsBringTooLarge,
  'not-text': secretsBringNotText,
} as const;

function Picks({ cardId, rows }: { readonly cardId: string; readonly rows: Rows }) {
  const group = useRef<HTMLFieldSetElement>(null);
  // Ticks are read from the page at the moment of asking, so ticking needs no state. The result is
  // the ids of the ticked rows in their drawn order; a row with `cannot` has no checkbox and so
  // can't be among them.
  useEffect(
    () =>
      offerBringPicks(cardId, () =>
        [...(group.current?.querySelectorAll<HTMLInputElement>('input:checked') ?? [])].map(
          ({ value }) => value,
        ),
      ),
    [cardId],
  );
  return (
    <fieldset ref={group} className="secret-form" aria-label={secretsBringRows()} data-secret-form="picks">
      {rows.map(({ id, name, cannot }) =>
        cannot ? (
          <p key={id} className="secret-form-row">
            <span>
              <span dir="auto">{name}</span> <small>{CANNOT[cannot]()}</small>
            </span>
          </p>
        ) : (
          <label key={id} className="secret-form-row">
            <input type="checkbox" value={id} />
            <span dir="auto">{name}</span>
          </label>
        ),
      )}
    </fieldset>
  );
}
