/*
 * Edits the connection that usage is reported to: an address, a format, headers and whether words
 * are sent along. The fields start from the connection given, or from defaults when there is none,
 * and stay local until the form is submitted. Values of stored headers are not among what the form
 * is given, so it sends a value only where one was typed. A successful save calls saved; a refusal
 * or a thrown error becomes a message and leaves the fields as they were.
 */
import { type FormEvent, useId, useState } from 'react';
import {
  usageConnectionAddHeader,
  usageConnectionAddress,
  usageConnectionCancel,
  usageConnectionFormat,
  usageConnectionFormatClaude,
  usageConnectionFormatStandard,
  usageConnectionHeaderName,
  usageConnectionHeaders,
  usageConnectionHeaderValue,
  usageConnectionKept,
  usageConnectionProblemAddress,
  usageConnectionProblemDestination,
  usageConnectionProblemHeader,
  usageConnectionProblemHeaderValue,
  usageConnectionProblemNoSecrets,
  usageConnectionProblemNotFound,
  usageConnectionProblemPlainHttp,
  usageConnectionProblemSecretsLocked,
  usageConnectionRemoveHeader,
  usageConnectionSave,
  usageConnectionWords,
  usageConnectionWordsLine,
} from '../../../../shared/i18n/messages.ts';
import {
  USAGE_REPORT_FORMATS,
  type UsageConnectionProblem,
  type UsageConnectionView,
  type UsageReportFormat,
} from '../../../../shared/records/usageConnection.ts';
import { Button, CloseGlyph, IconButton, SecretField, Switch, TextField } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import './UsageConnectionForm.css';

/**
 * Functions and not strings, so the words are looked up at each drawing; the type demands an entry
 * for every format.
 */
export const FORMAT_WORDS: Readonly<Record<UsageReportFormat, () => string>> = {
  'claude-code': usageConnectionFormatClaude,
  standard: usageConnectionFormatStandard,
};

/**
 * Words for the reasons the home may give for not saving. A new reason does not compile until it
 * has an entry.
 */
const PROBLEM_WORDS: Readonly<Record<UsageConnectionProblem, () => string>> = {
  address: usageConnectionProblemAddress,
  'plain-http': usageConnectionProblemPlainHttp,
  'not-found': usageConnectionProblemNotFound,
  destination: usageConnectionProblemDestination,
  header: usageConnectionProblemHeader,
  'header-value': usageConnectionProblemHeaderValue,
  'no-secrets': usageConnectionProblemNoSecrets,
  'secrets-locked': usageConnectionProblemSecretsLocked,
};

/**
 * One row of the form. Only name and value are sent; the other two fields serve the drawing.
 */
interface Header {
  /**
   * Keeps a row's inputs its own when another row is removed. A new row takes the last id plus
   * one, or 0 when there are none. Ids rise down the list, so with 0 and 2 left the next is 3 and
   * none appears twice.
   */
  readonly id: number;
  readonly name: string;
  readonly value: string;
  /**
   * True while the name is still the stored one, which lets the empty value field say that a value
   * is kept. Editing the name turns it off for good, even if the old name is typed again.
   */
  readonly isKept: boolean;
}

interface FormProps {
  readonly connection: UsageConnectionView['connection'];
  readonly close: () => void;
  readonly saved: () => void;
}

/** Where usage goes, and what its collector needs. A header that is kept already needs no value again. */
export function UsageConnectionForm({ connection, close, saved }: FormProps) {
  // The connection is read only when the form is first drawn; a different one passed later does
  // not overwrite what was typed.
  const [endpoint, setEndpoint] = useState(connection?.endpoint ?? '');
  const [format, setFormat] = useState<UsageReportFormat>(connection?.format ?? 'standard');
  // A new connection starts with words left out, so they are sent only after the switch is turned
  // on.
  const [withWords, setWithWords] = useState(connection?.withWords ?? false);
  // Only names are known of stored headers, so their values start empty and their index serves as
  // id.
  const [headers, setHeaders] = useState<readonly Header[]>(() =>
    (connection?.headers ?? []).map((name, id) => ({ id, name, value: '', isKept: true })),
  );
  const [problem, setProblem] = useState<string | null>(null);
  const [isSaving, setSaving] = useState(false);
  const address = useId();
  // Changes one row by its id and leaves the order alone. It works from the latest state, so two
  // changes in quick succession do not undo each other.
  const change = (id: number, part: Partial<Header>) =>
    setHeaders((before) => before.map((header) => (header.id === id ? { ...header, ...part } : header)));
  const submit = async (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    setSaving(true);
    // Clears the last message, so a refusal that comes again is not mistaken for the old one.
    setProblem(null);
    try {
      const answer = await ambrovex.usage.saveConnection({
        ...{ endpoint, format, withWords },
        headers: headers.map(({ name, value }) => ({ name: name.trim(), ...(value && { value }) })),
      });
      // A refusal is an ordinary answer with a known reason and gets its own words; only a failed
      // call reaches the catch, where the error's own message is shown.
      if (answer.saved) saved();
      else setProblem(PROBLEM_WORDS[answer.problem]());
    } catch (error) {
      setProblem(error instanceof Error ? error.message : String(error));
    } finally {
      // Runs on every outcome, so the save button can be pressed again after a refusal or an
      // error.
      setSaving(false);
    }
  };
  return (
    <form className="usage-connection-form" onSubmit={submit} onKeyDown={closingOnEscape(close)}>
      <label htmlFor={address}>{usageConnectionAddress()}</label>
      <TextField
        id={address}
        autoFocus
        placeholder="https://"
        value={endpoint}
        onChange={({ target }) => setEndpoint(target.value)}
      />
      <span>{usageConnectionFormat()}</span>
      <SettingSelect
        label={usageConnectionFormat()}
        value={format}
        options={USAGE_REPORT_FORMATS.map((value) => ({ value, label: FORMAT_WORDS[value]() }))}
        onChange={setFormat}
      />
      <span>{usageConnectionHeaders()}</span>
      <div className="usage-connection-headers">
        {headers.map(({ id, name, value, isKept }) => (
          <div key={id}>
            <TextField
              aria-label={usageConnectionHeaderName()}
              placeholder={usageConnectionHeaderName()}
              value={name}
              onChange={({ target }) => change(id, { name: target.value, isKept: false })}
            />
            <SecretField
              aria-label={usageConnectionHeaderValue()}
              placeholder={isKept ? usageConnectionKept() : usageConnectionHeaderValue()}
              value={value}
              onValue={(typed) => change(id, { value: typed })}
            />
            <IconButton
              size="sm"
              label={usageConnectionRemoveHeader()}
              onClick={() => setHeaders((before) => before.filter((header) => header.id !== id))}
            >
              <CloseGlyph size={12} />
            </IconButton>
          </div>
        ))}
        <Button
          size="sm"
          variant="ghost"
          onClick={() =>
            setHeaders((before) => [
              ...before,
              { id: (before.at(-1)?.id ?? -1) + 1, name: '', value: '', isKept: false },
            ])
          }
        >
          {usageConnectionAddHeader()}
        </Button>
      </div>
      <span>
        {usageConnectionWords()}
        <small>{usageConnectionWordsLine()}</small>
      </span>
      <Switch checked={withWords} aria-label={usageConnectionWords()} onChange={setWithWords} />
      <footer>
        <SettingError error={problem} surface="usage-connection-form" />
        <Button onClick={close}>{usageConnectionCancel()}</Button>
        <Button type="submit" variant="primary" disabled={isSaving}>
          {usageConnectionSave()}
        </Button>
      </footer>
    </form>
  );
}
