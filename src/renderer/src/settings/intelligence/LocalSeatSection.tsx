/*
 * Lets a person point the steerwright at a model server of their own, with a switch row and a
 * small form below it. The section holds the saved setting and writes it; the form keeps only a
 * draft and hands a complete setting to its onSave. The form takes all it needs as props, so it
 * can also be used outside the section, with a cancel element beside its button.
 */
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import { parseUrl } from '../../../../shared/common/parseUrl.ts';
import {
  designSave,
  settingsLocalSeat,
  settingsLocalSeatEndpoint,
  settingsLocalSeatIncomplete,
  settingsLocalSeatLine,
  settingsLocalSeatModel,
  settingsLocalSeatOn,
  settingsLocalSeatUse,
} from '../../../../shared/i18n/messages.ts';
import {
  DEFAULT_LOCAL_ORCHESTRATOR_SETTING,
  type LocalOrchestratorSetting,
} from '../../../../shared/records/steerwrightSeat.ts';
import { Button, TextField } from '../../design/index.ts';
import { SwitchRow } from '../../settingRows/SwitchRow.tsx';
import { useSettingSave } from '../../settingRows/useSettingSave.ts';
import './LocalSeatSection.css';

/** Shown as they are in every language. */
const EXAMPLE = { endpoint: 'http://127.0.0.1:11434/v1', model: 'qwen3:8b' } as const;

/** A model of the person's own that the steerwright thinks with. Only a run from source offers it. */
export function LocalSeatSection() {
  const { value, error, saving, save } = useSettingSave(ambrovex.settings.getLocalOrchestrator, {
    // A change of the models can come from elsewhere, so the setting is read again on that event
    // and the row keeps up with it.
    follow: ({ refresh }) => ambrovex.models.onChanged(() => void refresh()),
  });
  // Draws nothing until the setting is read, since the switch would have no state to show.
  if (value === null) return null;
  const write = (setting: LocalOrchestratorSetting) =>
    void save(() => ambrovex.settings.setLocalOrchestrator(setting));
  // The form's key holds the saved endpoint and model, so when either changes the form is mounted
  // anew and its draft starts from the saved values. In onChange the order of the spreads matters:
  // defaults first, then the saved value, then the new enabled, so switching off keeps the
  // endpoint and model for the next time.
  return (
    <SwitchRow
      name="local-seat"
      title={settingsLocalSeat()}
      line={localSeatDescription(value)}
      error={error}
      below={
        value.enabled && (
          <LocalSeatFields
            key={`${value.endpoint} ${value.model}`}
            saved={value}
            saving={saving}
            onSave={write}
          />
        )
      }
      checked={value.enabled}
      label={settingsLocalSeatUse()}
      onChange={(enabled) => write({ ...DEFAULT_LOCAL_ORCHESTRATOR_SETTING, ...value, enabled })}
    />
  );
}

function localSeatDescription({ enabled, endpoint, model }: LocalOrchestratorSetting): string {
  if (!enabled) return settingsLocalSeatLine();
  // An endpoint that gives no host counts as incomplete, just as an empty model does. Otherwise
  // the row names the host alone, not the whole endpoint.
  const host = parseUrl(endpoint)?.hostname;
  return host === undefined || model === ''
    ? settingsLocalSeatIncomplete()
    : settingsLocalSeatOn({ model, host });
}

export interface LocalSeatFieldsProps {
  readonly saved: LocalOrchestratorSetting;
  readonly saving: boolean;
  readonly onSave: (setting: LocalOrchestratorSetting) => void;
  /** Leads away without saving. */
  readonly cancel?: ReactNode;
  readonly autoFocus?: boolean;
}

/** Where the model answers, and its id there. */
export function LocalSeatFields({ saved, saving, onSave, cancel, autoFocus = false }: LocalSeatFieldsProps) {
  const [endpoint, setEndpoint] = useState(saved.endpoint);
  const [model, setModel] = useState(saved.model);
  const id = useId();
  // The draft is compared trimmed, as it will be saved, so a space typed after an unchanged model
  // id leaves the button disabled.
  const isChanged = endpoint.trim() !== saved.endpoint || model.trim() !== saved.model;
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page again.
    event.preventDefault();
    // Saving from here also switches the seat on, whatever saved.enabled was. Empty fields are
    // passed on too, and the section then describes the seat as incomplete.
    onSave({ enabled: true, endpoint: endpoint.trim(), model: model.trim() });
  };
  return (
    <form className="local-seat" onSubmit={submit}>
      <label htmlFor={`${id}-endpoint`}>{settingsLocalSeatEndpoint()}</label>
      <TextField
        id={`${id}-endpoint`}
        autoFocus={autoFocus}
        inputMode="url"
        dir="ltr"
        placeholder={EXAMPLE.endpoint}
        value={endpoint}
        onChange={({ target }) => setEndpoint(target.value)}
      />
      <label htmlFor={`${id}-model`}>{settingsLocalSeatModel()}</label>
      <TextField
        id={`${id}-model`}
        dir="ltr"
        placeholder={EXAMPLE.model}
        value={model}
        onChange={({ target }) => setModel(target.value)}
      />
      <div className="local-seat-buttons">
        <Button type="submit" variant="primary" pending={saving} disabled={!isChanged}>
          {designSave()}
        </Button>
        {cancel}
      </div>
    </form>
  );
}
