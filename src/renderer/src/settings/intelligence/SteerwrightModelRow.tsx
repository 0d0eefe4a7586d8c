/*
 * Draws the settings row that picks which model and which account the steerwright runs on. The
 * row, both selects and the by-name form share one held seat: they read its facts, and they write
 * through its choose function, while its saving flag disables the selects. Picking the by-name
 * entry saves nothing and opens a form under the row, where typed text must match a known model
 * before it is stored. A failure of the held seat is shown on the row, and an unknown name inside
 * the form.
 */
import { type FormEvent, useId, useState } from 'react';
import {
  designCancel,
  settingsSteerwrightAccount,
  settingsSteerwrightAccountAuto,
  settingsSteerwrightAuto,
  settingsSteerwrightByName,
  settingsSteerwrightByNameOther,
  settingsSteerwrightByNameUnknown,
  settingsSteerwrightByNameUse,
  settingsSteerwrightLine,
  settingsSteerwrightLocal,
  settingsSteerwrightModel,
  settingsSteerwrightModelAndAccount,
  settingsSteerwrightNone,
  settingsSteerwrightUnserved,
} from '../../../../shared/i18n/messages.ts';
import { offeringKey } from '../../../../shared/modelNames.ts';
import { providerOf, providerServesRole } from '../../../../shared/providers.ts';
import type { SteerwrightSeatChoice } from '../../../../shared/records/steerwrightSeat.ts';
import { Button, TextField } from '../../design/index.ts';
import { closingOnEscape } from '../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../settingRows/SettingError.tsx';
import { SettingRow } from '../../settingRows/SettingRow.tsx';
import { type SelectOption, SettingSelect } from '../../settingRows/SettingSelect.tsx';
import {
  nextSteerwrightModel,
  steerwrightModelByName,
  steerwrightModelChoices,
  steerwrightPinIsOffered,
} from './steerwrightModels.ts';
import type { HeldSeat, SteerwrightSeatFacts } from './useSteerwrightSeat.ts';
import './SteerwrightModelRow.css';

/**
 * The select value for leaving the choice open, used by the model select and the account select
 * alike.
 */
const AUTO = '';
/** No model's key has no provider. */
const BY_NAME = '/by-name';

/** The model and the account that the steerwright thinks with. */
export function SteerwrightModelRow({ held }: { readonly held: HeldSeat }) {
  const { value, error } = held;
  // Kept in the row because the select opens the form, while the form is drawn in the row's lower
  // part and closes itself.
  const [isNaming, setNaming] = useState(false);
  return (
    <SettingRow
      name="steerwright-model"
      title={settingsSteerwrightModelAndAccount()}
      line={value && steerwrightSeatDescription(value)}
      error={error}
      below={isNaming && value && <ModelByName held={held} facts={value} onClose={() => setNaming(false)} />}
    >
      {value && (
        <div className="steerwright-choices">
          <SteerwrightModelSelect held={held} facts={value} onByName={() => setNaming(true)} />
          <SteerwrightAccountSelect held={held} facts={value} />
        </div>
      )}
    </SettingRow>
  );
}

/**
 * A complete local seat is told first, even when accounts exist as well. The words for having
 * nothing need both lists empty: one model in the models file is enough to get the usual line.
 */
export function steerwrightSeatDescription({ local, models, accounts }: SteerwrightSeatFacts): string {
  if (local?.enabled && local.endpoint !== '' && local.model !== '') return settingsSteerwrightLocal();
  const hasNone = accounts.length === 0 && models.models.length === 0;
  return hasNone ? settingsSteerwrightNone() : settingsSteerwrightLine();
}

interface SelectProps {
  readonly held: HeldSeat;
  readonly facts: SteerwrightSeatFacts;
}

export function SteerwrightModelSelect({
  held,
  facts: { seat, models },
  onByName,
}: SelectProps & { readonly onByName: () => void }) {
  const { model } = seat;
  // A pinned model may be missing from the offered groups. It then gets an option of its own
  // below, since the select's value would otherwise match no option.
  const isOffered = model !== null && steerwrightPinIsOffered(model, models);
  const options: readonly SelectOption<string>[] = [
    { value: AUTO, label: settingsSteerwrightAuto() },
    ...(model && !isOffered
      ? [{ value: offeringKey(model), label: steerwrightModelOptionLabel(model, models) }]
      : []),
    { value: BY_NAME, label: settingsSteerwrightByNameOther() },
  ];
  // Offered models are grouped by provider. Their values are offering keys, the same form as the
  // select's current value, so the pinned one is found among them.
  const groups = steerwrightModelChoices(models).map((choice) => ({
    label: choice.provider,
    options: choice.models.map((one) => ({ value: offeringKey(one), label: one.label })),
  }));
  return (
    <SettingSelect
      label={settingsSteerwrightModel()}
      value={model ? offeringKey(model) : AUTO}
      options={options}
      groups={groups}
      disabled={held.saving}
      onChange={(value) => {
        // This value only opens the form. It has to return before the save, or the marker would be
        // handed on as if it were a model's key.
        if (value === BY_NAME) return onByName();
        void held.choose(() => ambrovex.settings.setSteerwrightModel(nextSteerwrightModel(value)));
      }}
    />
  );
}

/** A chosen model that has no row of its own: one asked for by name, or one that no account serves any more. */
export function steerwrightModelOptionLabel(
  model: NonNullable<SteerwrightSeatChoice['model']>,
  { byName }: SteerwrightSeatFacts['models'],
): string {
  // The two entries are different objects, so they are matched by key. With no match in byName the
  // label is made from the bare model id.
  const known = byName.find((one) => offeringKey(one) === offeringKey(model));
  return known?.label ?? settingsSteerwrightUnserved({ model: model.id });
}

/** Which of several accounts the steerwright runs on. Draws nothing while there is no choice. */
export function SteerwrightAccountSelect({ held, facts: { seat, accounts } }: SelectProps) {
  // Leaves the accounts that could run the seat: enabled, of a provider that serves this role, and
  // of the pinned model's provider. With no model pinned, the provider is compared with itself, so
  // that last test passes for each account.
  const able = accounts.filter(
    ({ providerId, enabled }) =>
      enabled &&
      providerServesRole(providerId, 'steerwright') &&
      (seat.model?.provider ?? providerId) === providerId,
  );
  if (able.length < 2) return null;
  const options = able.map(({ id, label, providerId }) => ({
    value: id,
    label: `${providerOf(providerId)?.name ?? providerId} · ${label}`,
  }));
  // The stored account can drop out of the list, for instance once it is disabled or a model of
  // another provider is pinned. The select then shows the automatic entry, which is offered only
  // while no listed account is chosen.
  const isChosen = able.some(({ id }) => id === seat.accountId);
  return (
    <SettingSelect
      label={settingsSteerwrightAccount()}
      value={isChosen ? (seat.accountId ?? AUTO) : AUTO}
      options={isChosen ? options : [{ value: AUTO, label: settingsSteerwrightAccountAuto() }, ...options]}
      disabled={held.saving}
      onChange={(id) => {
        // The automatic entry only shows a state here; picking it writes nothing.
        if (id !== AUTO) void held.choose(() => ambrovex.settings.setSteerwrightAccount(id));
      }}
    />
  );
}

function ModelByName({ held, facts: { models }, onClose }: SelectProps & { readonly onClose: () => void }) {
  const [name, setName] = useState('');
  const [isUnknown, setUnknown] = useState(false);
  const listId = useId();
  const save = (event: FormEvent) => {
    event.preventDefault();
    const model = steerwrightModelByName(name, models);
    // Set on each attempt, so a name that is found also clears the mark left by an earlier
    // failure. An unknown name keeps the form open with its text.
    setUnknown(model === undefined);
    if (model === undefined) return;
    // The form closes without waiting for the save, so what comes of the save is left to the row,
    // which shows the held error.
    onClose();
    void held.choose(() => ambrovex.settings.setSteerwrightModel(model));
  };
  return (
    <form className="steerwright-by-name" onSubmit={save} onKeyDown={closingOnEscape(onClose)}>
      <TextField
        autoFocus
        aria-label={settingsSteerwrightByName()}
        placeholder={settingsSteerwrightByName()}
        aria-invalid={isUnknown}
        list={listId}
        value={name}
        onChange={({ target }) => {
          setName(target.value);
          // The complaint was about the earlier text, so it goes as soon as the person types.
          setUnknown(false);
        }}
      />
      <datalist id={listId}>
        {[...models.models, ...models.byName].map((model) => (
          <option key={offeringKey(model)} value={model.id}>
            {model.label}
          </option>
        ))}
      </datalist>
      <Button type="submit" variant="primary" disabled={name.trim() === ''}>
        {settingsSteerwrightByNameUse()}
      </Button>
      <Button variant="ghost" onClick={onClose}>
        {designCancel()}
      </Button>
      <SettingError
        error={isUnknown ? settingsSteerwrightByNameUnknown() : null}
        surface="steerwright-model"
      />
    </form>
  );
}
