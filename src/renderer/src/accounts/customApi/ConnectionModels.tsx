/*
 * Shows the models of a connection as editable rows, with a list fetched from the server to add
 * from and a button for typing one by hand. The rows live in the shared form: a field sends a
 * small patch up, the patch is merged into its row, and the whole list goes back through the
 * form's change function. Only whether a row's details are open is kept locally. Fetching is
 * locked while other work runs, but typing is not.
 */
import { useState } from 'react';
import {
  accountsCustomApiByHand,
  accountsCustomApiCache,
  accountsCustomApiCacheLong,
  accountsCustomApiCacheNone,
  accountsCustomApiCacheReadPrice,
  accountsCustomApiCacheShort,
  accountsCustomApiCacheWritePrice,
  accountsCustomApiChecked,
  accountsCustomApiContext,
  accountsCustomApiContextFor,
  accountsCustomApiDetails,
  accountsCustomApiDisplayName,
  accountsCustomApiFetch,
  accountsCustomApiFetchAgain,
  accountsCustomApiFetching,
  accountsCustomApiInputPrice,
  accountsCustomApiModelId,
  accountsCustomApiModels,
  accountsCustomApiNotChat,
  accountsCustomApiOutput,
  accountsCustomApiOutputFor,
  accountsCustomApiOutputPrice,
  accountsCustomApiPriceUnit,
  accountsCustomApiReasoning,
  accountsCustomApiReasoningDefault,
  accountsCustomApiReasoningHigh,
  accountsCustomApiReasoningMax,
  accountsCustomApiRemove,
} from '../../../../shared/i18n/messages.ts';
import type { CustomListedModel } from '../../../../shared/records/customApi.ts';
import { Button, ChevronGlyph, CloseGlyph, IconButton, TextField } from '../../design/index.ts';
import { SettingSelect } from '../../settingRows/SettingSelect.tsx';
import {
  listedRow,
  type ModelRow,
  modelRow,
  PRICES,
  type Price,
  withKnownReasoning,
} from './connectionForm.ts';
import { Field } from './Field.tsx';
import type { HeldForm } from './useConnectionForm.ts';

/** The models of a connection: taken from the server's list, or typed. */
export function ConnectionModels({ held }: { readonly held: HeldForm }) {
  const { form, change, errors, work, listed, fetchModels } = held;
  const { models, protocol } = form;
  // Names the model field along with the change, since the message for the list as a whole is kept
  // under that name, apart from the messages for single rows.
  const set = (changed: readonly ModelRow[]) => change({ models: changed }, 'model');
  // Merges a patch into one row and takes back its checked mark, since a check speaks for the
  // values it was made with. If a checked row gets a new context size, its other values stay and
  // the note that it was checked disappears. The result goes through withKnownReasoning with the
  // protocol now chosen. The merge is shallow, so a nested value such as the prices has to arrive
  // whole.
  const edit = (row: number, changed: Partial<ModelRow>) =>
    set(
      models.map((model) =>
        model.row === row ? withKnownReasoning({ ...model, isChecked: false, ...changed }, protocol) : model,
      ),
    );
  // Reaching the server counts as fetching here, so the button keeps one label through both
  // stages. The button is disabled during other work too, but then without this label.
  const isFetching = work === 'fetching' || work === 'reaching';
  return (
    <fieldset className="custom-api-models">
      <legend>{accountsCustomApiModels()}</legend>
      {models.length > 0 && (
        <div className="custom-api-model-heads" aria-hidden="true">
          <span>{accountsCustomApiModelId()}</span>
          <span>{accountsCustomApiContext()}</span>
          <span>{accountsCustomApiOutput()}</span>
        </div>
      )}
      {models.map((model) => (
        <Model
          key={model.row}
          model={model}
          error={errors.rows.get(model.row)}
          onChange={(changed) => edit(model.row, changed)}
          onRemove={() => set(models.filter(({ row }) => row !== model.row))}
        />
      ))}
      {errors.fields.model && (
        <p className="custom-api-error" role="alert">
          {errors.fields.model}
        </p>
      )}
      {listed && (
        <div className="custom-api-listed">
          {listed.map((one) => (
            <Listed
              key={one.id}
              model={one}
              isAdded={models.some(({ id }) => id.trim() === one.id)}
              isLocked={work !== null}
              onAdd={() => set([...models, listedRow(one, protocol)])}
            />
          ))}
        </div>
      )}
      <div className="custom-api-row-buttons">
        <Button size="sm" disabled={work !== null} onClick={() => void fetchModels()}>
          {isFetching
            ? accountsCustomApiFetching()
            : listed
              ? accountsCustomApiFetchAgain()
              : accountsCustomApiFetch()}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => set([...models, modelRow({})])}>
          {accountsCustomApiByHand()}
        </Button>
      </div>
    </fieldset>
  );
}

interface ListedProps {
  readonly model: CustomListedModel;
  /**
   * True when a row already has this id. The row's id is trimmed for the comparison, so a typed id
   * with a space after it still counts.
   */
  readonly isAdded: boolean;
  /**
   * Set while the form is at work, of whatever kind.
   */
  readonly isLocked: boolean;
  readonly onAdd: () => void;
}

/**
 * One model from the server's list, as a button that only adds. An added one is disabled, so it is
 * taken out again with the remove button of its row, after which it can be added anew.
 */
function Listed({ model: { id, notChat }, isAdded, isLocked, onAdd }: ListedProps) {
  // Not being a chat model comes first: such an entry gets no mark even if a row has its id, and
  // its reason is written after the id instead.
  const mark = notChat ? '' : isAdded ? '✓ ' : '+ ';
  return (
    <button type="button" aria-pressed={isAdded} disabled={isAdded || notChat || isLocked} onClick={onAdd}>
      {mark}
      {id}
      {notChat && ` · ${accountsCustomApiNotChat()}`}
    </button>
  );
}

interface ModelProps {
  readonly model: ModelRow;
  /**
   * Looked up by row number, not by id. While it is set, the note that the model was checked stays
   * hidden.
   */
  readonly error: string | undefined;
  /**
   * Takes only the fields that changed; the list merges them into the row.
   */
  readonly onChange: (changed: Partial<ModelRow>) => void;
  readonly onRemove: () => void;
}

/**
 * One row with its id, context size and output size, and the rest behind a button. The sizes are
 * passed on as the text that was typed, so a half-typed number isn't altered here.
 */
function Model({ model, error, onChange, onRemove }: ModelProps) {
  // Stays with the row while its id is edited, because the list keys rows by number. Keyed by id,
  // each keystroke would mount a new row, close the details and lose the focus.
  const [isOpen, setOpen] = useState(false);
  const { id, context, output, isChecked } = model;
  // Gives the labels of the size fields and the remove button something to name while the id is
  // still empty.
  const name = id || accountsCustomApiModelId();
  return (
    <div className="custom-api-model" data-model={id}>
      <div className="custom-api-model-line">
        <TextField
          aria-label={accountsCustomApiModelId()}
          aria-invalid={error !== undefined}
          dir="ltr"
          value={id}
          onChange={({ target }) => onChange({ id: target.value })}
        />
        <TextField
          aria-label={accountsCustomApiContextFor({ name })}
          inputMode="numeric"
          value={context}
          onChange={({ target }) => onChange({ context: target.value })}
        />
        <TextField
          aria-label={accountsCustomApiOutputFor({ name })}
          inputMode="numeric"
          value={output}
          onChange={({ target }) => onChange({ output: target.value })}
        />
        <IconButton
          label={accountsCustomApiDetails()}
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronGlyph />
        </IconButton>
        <IconButton label={accountsCustomApiRemove({ name })} onClick={onRemove}>
          <CloseGlyph />
        </IconButton>
      </div>
      {isChecked && !error && <small data-tone="ok">{accountsCustomApiChecked()}</small>}
      {error && (
        <p className="custom-api-error" role="alert">
          {error}
        </p>
      )}
      {isOpen && <Details model={model} onChange={onChange} />}
    </div>
  );
}

/**
 * Holds the message functions and not their results, so the words are made at render. The record
 * type makes the compiler ask for a label when a price kind is added.
 */
const PRICE_WORDS: Readonly<Record<Price, () => string>> = {
  input: accountsCustomApiInputPrice,
  output: accountsCustomApiOutputPrice,
  cacheRead: accountsCustomApiCacheReadPrice,
  cacheWrite: accountsCustomApiCacheWritePrice,
};

/**
 * The optional settings of a model, mounted only while its row is open. Nothing is lost on
 * closing, because each value goes straight into the row. An empty string stands for the default
 * in both selects.
 */
function Details({ model, onChange }: Pick<ModelProps, 'model' | 'onChange'>) {
  // The prices are spread into each price change, since the row's merge replaces the whole object.
  // With input at 3 and output at 15, typing 4 for input has to send both, or the output price
  // would be gone.
  const { name, prices, reasoning, cacheRetention } = model;
  return (
    <div className="custom-api-details">
      <Field label={accountsCustomApiDisplayName()}>
        {(control) => (
          <TextField
            {...control}
            value={name}
            maxLength={128}
            onChange={({ target }) => onChange({ name: target.value })}
          />
        )}
      </Field>
      <div className="custom-api-field">
        <span>{accountsCustomApiReasoning()}</span>
        <SettingSelect
          label={accountsCustomApiReasoning()}
          value={reasoning}
          options={[
            { value: '', label: accountsCustomApiReasoningDefault() },
            { value: 'low-high', label: accountsCustomApiReasoningHigh() },
            { value: 'low-max', label: accountsCustomApiReasoningMax() },
          ]}
          onChange={(chosen) => onChange({ reasoning: chosen })}
        />
      </div>
      <div className="custom-api-field">
        <span>{accountsCustomApiCache()}</span>
        <SettingSelect
          label={accountsCustomApiCache()}
          value={cacheRetention}
          options={[
            { value: '', label: accountsCustomApiReasoningDefault() },
            { value: 'none', label: accountsCustomApiCacheNone() },
            { value: 'short', label: accountsCustomApiCacheShort() },
            { value: 'long', label: accountsCustomApiCacheLong() },
          ]}
          onChange={(chosen) => onChange({ cacheRetention: chosen })}
        />
      </div>
      <p>{accountsCustomApiPriceUnit()}</p>
      <div className="custom-api-prices">
        {PRICES.map((kind) => (
          <Field key={kind} label={PRICE_WORDS[kind]()}>
            {(control) => (
              <TextField
                {...control}
                inputMode="decimal"
                value={prices[kind]}
                onChange={({ target }) => onChange({ prices: { ...prices, [kind]: target.value } })}
              />
            )}
          </Field>
        ))}
      </div>
    </div>
  );
}
