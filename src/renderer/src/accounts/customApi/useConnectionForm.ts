/*
 * Holds the state of a connection's form and takes it through its steps at the home. Fetching
 * models and saving both run inside one wrapper, which clears old errors, turns thrown ones into
 * words and ends the busy state. Both first look for missing fields, then have the address
 * prepared, and go on only with the draft id that gives. A save then checks the models, unless it
 * is paused, and saves under that same id. Errors are kept by place or by model row, and typing
 * clears those it mends.
 */
import { useRef, useState } from 'react';
import { type CustomApiFailureCategory, customApiFailureWords } from '../../../../shared/customApiFailure.ts';
import {
  accountsCustomApiAddressMissing,
  accountsCustomApiCertificateUndecided,
  accountsCustomApiKeyMissing,
  accountsCustomApiListed,
  accountsCustomApiModelMissing,
  accountsCustomApiNameMissing,
  accountsCustomApiNotSaved,
  accountsCustomApiNotSavedField,
  accountsCustomApiNotSavedRow,
} from '../../../../shared/i18n/messages.ts';
import type { CustomListedModel, PreparedConnection } from '../../../../shared/records/customApi.ts';
import { failureWords } from '../../common/failureWords.ts';
import {
  type ConnectionForm,
  draftOf,
  type FormPlace,
  type FormSeed,
  formOf,
  isApproved,
  placeCustomApiFailure,
} from './connectionForm.ts';

export interface FormErrors {
  readonly fields: Readonly<Partial<Record<FormPlace, string>>>;
  /** By the models' rows in the form. */
  readonly rows: ReadonlyMap<number, string>;
}

const NO_ERRORS: FormErrors = { fields: {}, rows: new Map() };

/**
 * The step under way, or null when nothing is.
 */
export type FormWork = 'checking' | 'fetching' | 'reaching' | 'saving' | null;

/** A connection's form: what is typed in it, and its way through address, check and saving. */
export function useConnectionForm(seed: FormSeed, onSaved: () => void) {
  const [form, setForm] = useState<ConnectionForm>(() => formOf(seed));
  const [errors, setErrors] = useState<FormErrors>(NO_ERRORS);
  const [work, setWork] = useState<FormWork>(null);
  /** What is checked and saved is what stood there at the press: nothing typed since would be kept. */
  const [isLocked, setLocked] = useState(false);
  const [prepared, setPrepared] = useState<PreparedConnection | null>(null);
  const [listed, setListed] = useState<readonly CustomListedModel[] | null>(null);
  const [hasFailed, setFailed] = useState(false);
  // False once a save went through, since the form may be gone by then and its state is no longer
  // to be set.
  const isDrawn = useRef(true);

  // Takes typed changes along with the places they mend. While a save is under way they are
  // dropped.
  const change = (changed: Partial<ConnectionForm>, ...mended: readonly FormPlace[]) => {
    if (isLocked) return;
    setForm((now) => ({ ...now, ...changed }));
    if (mended.length === 0) return;
    // Mended places are set to undefined, not removed, so readers of the errors must look at the
    // words and not at the keys. Mending "model" clears the rows' errors too.
    setErrors(({ fields, rows }) => ({
      fields: { ...fields, ...Object.fromEntries(mended.map((place) => [place, undefined])) },
      rows: mended.includes('model') ? new Map() : rows,
    }));
  };
  const refuse = (fields: FormErrors['fields'], rows: FormErrors['rows'] = new Map()) => {
    setErrors({ fields, rows });
  };

  /** The draft's id once its address is read and approved. */
  const prepare = async (wanted: ConnectionForm): Promise<string | undefined> => {
    setWork('reaching');
    // Sends the form it was handed, not the present state, which may have moved on.
    const answer = await ambrovex.accounts.custom.prepare(draftOf(wanted, seed));
    setPrepared(answer);
    const { failure, needs, draftId } = answer;
    // A failure is told at its own place; approvals still needed are told at the address. Without
    // a draft id the callers stop here.
    if (failure) refuse({ [placeCustomApiFailure(failure, false)]: customApiFailureWords(failure) });
    else if (needs.length > 0) refuse({ address: accountsCustomApiNotSaved() });
    return draftId;
  };

  const run = async (steps: () => Promise<void>) => {
    // One piece of work at a time: a press while another is shown as under way does nothing.
    if (work) return;
    setErrors(NO_ERRORS);
    try {
      await steps();
    } catch (error) {
      refuse({ save: failureWords(error) });
      setFailed(true);
    } finally {
      // Runs after early returns as well, so a refused save gives the form back for typing.
      if (isDrawn.current) {
        setWork(null);
        setLocked(false);
      }
    }
  };

  const fetchModels = () =>
    run(async () => {
      const missing = missingIn(form, false);
      if (missing) return refuse(missing);
      // The models are left out, so that unfinished rows can't stand in the way of listing what
      // the address offers.
      const draftId = await prepare({ ...form, models: [] });
      if (!draftId) return;
      setWork('fetching');
      const { models, failure } = await ambrovex.accounts.custom.models(draftId);
      // A failure also clears the list of an earlier fetch.
      setListed(failure ? null : models);
      if (failure) refuse({ [placeCustomApiFailure(failure, false)]: wordsFor(failure, form) });
    });

  // Saves the form as it stood at the press. A paused save skips the check of the models.
  const save = (paused: boolean) =>
    run(async () => {
      const missing = missingIn(form, true);
      if (missing) return refuse(missing, repeatedRows(form));
      const repeated = repeatedRows(form);
      if (repeated.size > 0) return refuse({}, repeated);
      // Locked before the first wait, so that the rows shown stay those that were sent.
      setLocked(true);
      const draftId = await prepare(form);
      if (!draftId) return;
      if (!paused) {
        setWork('checking');
        const { models } = await ambrovex.accounts.custom.check(draftId);
        const failed = models.find(({ failure }) => failure);
        // Results are matched to rows by position, which holds because the draft keeps all rows in
        // order and the lock keeps them from changing.
        setForm((now) => ({
          ...now,
          models: now.models.map((row, place) => ({ ...row, isChecked: models[place]?.checked === true })),
        }));
        if (failed?.failure) {
          const place = placeCustomApiFailure(failed.failure, true);
          const words = wordsFor(failed.failure, form);
          // From the first failed result back to its row: a failure at index 1 marks the second
          // row.
          const row = form.models[models.indexOf(failed)]?.row;
          if (place === 'model' && row !== undefined) refuse({}, new Map([[row, words]]));
          else refuse({ [place]: words });
          setFailed(true);
          // A failed check ends here, before anything is saved.
          return;
        }
      }
      setWork('saving');
      await ambrovex.accounts.custom.save(draftId, paused);
      isDrawn.current = false;
      onSaved();
    });

  return { form, change, errors, refuse, work, isLocked, prepared, listed, hasFailed, fetchModels, save };
}

export type HeldForm = ReturnType<typeof useConnectionForm>;

/** What became of a save that failed, beside its button; it never names what is marked elsewhere. */
export function savedLine({ fields, rows }: FormErrors): string | undefined {
  // Mended places are still there as keys without words, so they are filtered out first.
  const refused = Object.entries(fields).filter(([, words]) => words);
  if (refused.some(([place]) => place !== 'save')) return accountsCustomApiNotSavedField();
  if (rows.size > 0) return accountsCustomApiNotSavedRow();
  return refused.length > 0 ? accountsCustomApiNotSaved() : undefined;
}

function wordsFor(failure: CustomApiFailureCategory, { way, key, keepsKey }: ConnectionForm): string {
  // Neither typed nor saved. A rejected key is then told as a missing one, since there was none to
  // reject.
  const hasNoKey = way === 'key' && key === '' && !keepsKey;
  return failure === 'key-rejected' && hasNoKey
    ? accountsCustomApiKeyMissing()
    : customApiFailureWords(failure);
}

/**
 * What must be there before the home is asked, or undefined if nothing is missing. Fetching models
 * needs just an address and a decision on any certificate; a save also needs a name and at least
 * one model id.
 */
function missingIn(form: ConnectionForm, isWhole: boolean): FormErrors['fields'] | undefined {
  const { label, baseUrl, models, pem } = form;
  const missing = {
    ...(isWhole && label.trim() === '' && { name: accountsCustomApiNameMissing() }),
    ...(baseUrl.trim() === '' && { address: accountsCustomApiAddressMissing() }),
    ...(pem !== '' &&
      !isApproved(form, 'certificates') && { certificates: accountsCustomApiCertificateUndecided() }),
    ...(isWhole && models.every(({ id }) => id.trim() === '') && { model: accountsCustomApiModelMissing() }),
  };
  return Object.keys(missing).length > 0 ? missing : undefined;
}

function repeatedRows({ models }: ConnectionForm): FormErrors['rows'] {
  const ids = models.map(({ id }) => id.trim());
  // A row is repeated if its trimmed id stands earlier: for a, b, a the first indexes are 0, 1, 0,
  // so the third row is marked and the first isn't.
  const repeated = models.filter((_, place) => ids.indexOf(ids[place] ?? '') < place);
  return new Map(repeated.map(({ row }) => [row, accountsCustomApiListed()]));
}
