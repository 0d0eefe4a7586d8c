import type { DragEvent } from 'react';
import {
  settingsModelsNew,
  settingsModelsNewOf,
  settingsModelsRemove,
} from '../../../../../shared/i18n/messages.ts';
import type { Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { levelName } from '../../../../../shared/words/levelWords.ts';
import { CloseGlyph } from '../../../design/index.ts';
import { chipDisplayParts } from './modelWords.ts';

export interface ModelPillProps {
  readonly model: SlotModelView;
  /** The level that it shows in; null among those not in use. */
  readonly level: Slot | null;
  readonly isOpen: boolean;
  readonly onOpen: () => void;
  readonly onRemove: () => void;
  /** The person begins to drag it, or lets it go. */
  readonly onDrag: (isDragged: boolean) => void;
}

/** A model at a level: its name opens what can be chosen of it. */
export function ModelPill({ model, level, isOpen, onOpen, onRemove, onDrag }: ModelPillProps) {
  const { provider, label, place, isNew } = chipDisplayParts(model);
  const start = (event: DragEvent) => {
    event.dataTransfer.setData('text/plain', model.label);
    event.dataTransfer.effectAllowed = 'move';
    onDrag(true);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard moves a model by its menu.
    <span className="model-pill" draggable onDragStart={start} onDragEnd={() => onDrag(false)}>
      <button type="button" className="model-pill-face" aria-expanded={isOpen} onClick={onOpen}>
        {provider && <span className="model-pill-provider">{provider}</span>}
        <bdi>{label}</bdi>
        {place && <span className="model-pill-provider">{place}</span>}
        {isNew && (
          <span
            className="model-pill-new"
            role="img"
            aria-label={settingsModelsNewOf({ provider: model.providerLabel })}
          >
            {settingsModelsNew()}
          </span>
        )}
      </button>
      {level && (
        <button
          type="button"
          className="model-pill-remove"
          aria-label={settingsModelsRemove({ model: model.label, level: levelName(level) })}
          onClick={onRemove}
        >
          <CloseGlyph size={10} />
        </button>
      )}
    </span>
  );
}
