/*
 * Edits the list of extra headers, each with a name, a value and a mark for secret ones. No row
 * keeps state here: each keystroke, tick, removal or addition builds a new list and hands it to
 * the form, which comes back as props. The error belongs to the list as a whole and shows once,
 * below the rows.
 */
import {
  accountsCustomApiHeaderAdd,
  accountsCustomApiHeaderName,
  accountsCustomApiHeaderRemove,
  accountsCustomApiHeaderSecret,
  accountsCustomApiHeaders,
  accountsCustomApiHeaderValue,
  accountsCustomApiKeySaved,
} from '../../../../shared/i18n/messages.ts';
import { Button, CloseGlyph, Disclosure, IconButton, SecretField, TextField } from '../../design/index.ts';
import { type HeaderRow, nextRow } from './connectionForm.ts';
import type { HeldForm } from './useConnectionForm.ts';

export interface ConnectionHeadersProps extends Pick<HeldForm, 'form' | 'change'> {
  readonly error: string | undefined;
}

/** What goes along with each request besides the key. */
export function ConnectionHeaders({ form: { headers }, change, error }: ConnectionHeadersProps) {
  // Takes the whole list, not a patch to it, so callers have to pass along the rows they did not
  // touch.
  const set = (changed: readonly HeaderRow[]) => change({ headers: changed }, 'headers');
  // Finds the header by its row number and not by name or position, since names can be empty or
  // the same while they are typed, and positions shift when a header is removed. With rows 4, 7
  // and 9, removing 4 leaves edits to 7 going to 7.
  const edit = (row: number, changed: Partial<HeaderRow>) =>
    set(headers.map((header) => (header.row === row ? { ...header, ...changed } : header)));
  // The blank header that a click on the add button appends. Its number is taken at render and not
  // in the click, and it must differ from those in the list, because it serves both as the React
  // key and as what edits and removals look for.
  const add = { row: nextRow(), name: '', value: '', secret: false, isSaved: false };
  return (
    <Disclosure label={accountsCustomApiHeaders()} defaultOpen={headers.length > 0}>
      <div className="custom-api-section">
        {headers.map(({ row, name, value, secret, isSaved }) => (
          <div key={row} className="custom-api-header">
            <TextField
              aria-label={accountsCustomApiHeaderName()}
              placeholder={accountsCustomApiHeaderName()}
              dir="ltr"
              value={name}
              onChange={({ target }) => edit(row, { name: target.value })}
            />
            {secret ? (
              <SecretField
                aria-label={accountsCustomApiHeaderValue()}
                placeholder={isSaved ? accountsCustomApiKeySaved() : accountsCustomApiHeaderValue()}
                value={value}
                onValue={(typed) => edit(row, { value: typed })}
              />
            ) : (
              <TextField
                aria-label={accountsCustomApiHeaderValue()}
                placeholder={accountsCustomApiHeaderValue()}
                dir="ltr"
                value={value}
                onChange={({ target }) => edit(row, { value: target.value })}
              />
            )}
            <label className="custom-api-approve">
              <input
                type="checkbox"
                checked={secret}
                disabled={isSaved}
                onChange={({ target }) => edit(row, { secret: target.checked })}
              />
              {accountsCustomApiHeaderSecret()}
            </label>
            <IconButton
              label={accountsCustomApiHeaderRemove()}
              onClick={() => set(headers.filter((header) => header.row !== row))}
            >
              <CloseGlyph />
            </IconButton>
          </div>
        ))}
        {error && (
          <p className="custom-api-error" role="alert">
            {error}
          </p>
        )}
        <Button size="sm" onClick={() => set([...headers, add])}>
          {accountsCustomApiHeaderAdd()}
        </Button>
      </div>
    </Disclosure>
  );
}
