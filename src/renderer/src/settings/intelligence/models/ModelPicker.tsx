/*
 * Draws a search field over two lists, the models in `view.models` and then those in
 * `view.byName`, both filtered by the same words on each render. The typed text is its only state.
 * A click hands the model to `onPick`; closing the picker and putting the model at the level are
 * left to the caller.
 */
import { useState } from 'react';
import {
  designCancel,
  settingsModelsAddOne,
  settingsModelsFind,
  settingsModelsIn,
  settingsModelsMore,
  settingsModelsNoName,
} from '../../../../../shared/i18n/messages.ts';
import { offeringKey } from '../../../../../shared/modelNames.ts';
import type { ModelSlotsView, Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { levelList, levelName } from '../../../../../shared/words/levelWords.ts';
import { Button, TextField } from '../../../design/index.ts';
import { closingOnEscape } from '../../../settingRows/closingOnEscape.ts';
import { providerPrefix } from './modelWords.ts';

export interface ModelPickerProps {
  readonly level: Slot;
  readonly view: ModelSlotsView;
  readonly onPick: (model: SlotModelView) => void;
  readonly onClose: () => void;
}

/** Finds a model for a level, among those that the person sees and all others that their accounts serve. */
export function ModelPicker({ level, view, onPick, onClose }: ModelPickerProps) {
  const [name, setName] = useState('');
  // Splits at white space, so that each word is looked for by itself. An empty field gives one
  // empty word, which any text includes, and so lists all models that aren't at the level yet.
  const words = name.trim().toLowerCase().split(/\s+/);
  const found = (models: readonly SlotModelView[]) =>
    models.filter((model) => {
      // Searched as one text, so the words may come in any order and from different parts: one
      // from the provider's name and one from the id together find a model.
      const whole = `${model.providerLabel} ${model.label} ${model.id}`.toLowerCase();
      // A model already at this level is left out, while one at other levels stays and names them
      // in its row.
      return !model.slots.includes(level) && words.every((word) => whole.includes(word));
    });
  const [listed, others] = [found(view.models), found(view.byName)];
  const drawn = (models: readonly SlotModelView[]) =>
    models.map((model) => (
      <li key={offeringKey(model)}>
        <button
          type="button"
          className="model-picker-model"
          aria-label={settingsModelsAddOne({ model: model.label, level: levelName(level) })}
          onClick={() => onPick(model)}
        >
          <span className="model-pill-provider">{providerPrefix(model)}</span>
          <bdi>{model.label}</bdi>
          {model.slots.length > 0 && (
            <span className="model-picker-in">{settingsModelsIn({ levels: levelList(model.slots) })}</span>
          )}
        </button>
      </li>
    ));
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes it from whatever in it has the focus.
    <div className="model-picker" onKeyDown={closingOnEscape(onClose)}>
      <div className="model-picker-head">
        <TextField
          autoFocus
          type="search"
          aria-label={settingsModelsFind()}
          placeholder={settingsModelsFind()}
          value={name}
          onChange={({ target }) => setName(target.value)}
        />
        <Button variant="ghost" onClick={onClose}>
          {designCancel()}
        </Button>
      </div>
      <div className="model-picker-list">
        {listed.length > 0 && <ul>{drawn(listed)}</ul>}
        {others.length > 0 && (
          <>
            <h3>{settingsModelsMore()}</h3>
            <ul>{drawn(others)}</ul>
          </>
        )}
        {listed.length + others.length === 0 && <p>{settingsModelsNoName()}</p>}
      </div>
    </div>
  );
}
