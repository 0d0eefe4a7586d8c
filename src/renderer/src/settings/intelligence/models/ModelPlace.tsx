/*
 * Lays out a place of the board: its pills, the picker that adds to it and the panel of the model
 * opened there, inside an area that takes drops. The state they share is in `board`: `opened` says
 * which place has something open, so one picker or panel shows at a time, and `dragged` says what
 * is on its way. Adding, removing, dropping and the panel's menu each end in a plan that goes to
 * `apply` with its model.
 */
import type { DragEvent, ReactNode } from 'react';
import { settingsModelsAdd, settingsModelsAddTo } from '../../../../../shared/i18n/messages.ts';
import { offeringKey } from '../../../../../shared/modelNames.ts';
import type { ModelSlotsView, Slot, SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { levelName, levelWord } from '../../../../../shared/words/levelWords.ts';
import { Button, PlusGlyph } from '../../../design/index.ts';
import { ModelPanel } from './ModelPanel.tsx';
import { ModelPicker } from './ModelPicker.tsx';
import { ModelPill } from './ModelPill.tsx';
import { dropPlan, dropWords } from './modelWords.ts';
import type { ModelBoard, Place } from './useModelBoard.ts';

interface PlaceProps {
  readonly board: ModelBoard;
  readonly view: ModelSlotsView;
}

/** A level of work with the models that take it. */
export function ModelLevel({ level, board, view }: PlaceProps & { readonly level: Slot }) {
  const { opened, open, close, apply } = board;
  const own = [...view.models, ...view.byName].filter(({ slots }) => slots.includes(level));
  // The picker is open when `opened` names this place without a key; with a key it means a model's
  // panel.
  const isAdding = opened?.place === level && opened.key === undefined;
  return (
    <DropPlace place={level} board={board}>
      <div className="model-level-name">{levelWord(level)}</div>
      <div className="model-level-models">
        <Pills models={own} place={level} board={board} />
        <Button
          size="sm"
          variant="ghost"
          aria-label={settingsModelsAddTo({ level: levelName(level) })}
          aria-expanded={isAdding}
          onClick={() => (isAdding ? close() : open({ place: level }))}
        >
          <PlusGlyph size={12} />
          {settingsModelsAdd()}
        </Button>
      </div>
      {isAdding && (
        <ModelPicker
          level={level}
          view={view}
          onClose={close}
          onPick={(model) => {
            close();
            void apply(model, dropPlan(model, null, level));
          }}
        />
      )}
      <OpenModel place={level} board={board} view={view} />
    </DropPlace>
  );
}

export interface PillsProps {
  readonly models: readonly SlotModelView[];
  readonly place: Place;
  readonly board: ModelBoard;
}

export function Pills({ models, place, board }: PillsProps) {
  const { opened, open, close, apply, drag } = board;
  return models.map((model) => {
    const key = offeringKey(model);
    // The place is compared too, as a model at two levels has a pill at each, and the other one
    // shouldn't count as open.
    const isOpen = opened?.place === place && opened.key === key;
    return (
      <ModelPill
        key={key}
        model={model}
        level={place}
        isOpen={isOpen}
        onOpen={() => (isOpen ? close() : open({ place, key }))}
        onRemove={() => place && void apply(model, { kind: 'remove-all', from: [place] })}
        onDrag={(isDragged) => drag(isDragged ? { model, from: place } : null)}
      />
    );
  });
}

/** The choices of the model that is open at this place. */
export function OpenModel({ place, board, view }: PlaceProps & { readonly place: Place }) {
  const { opened, crew, apply, close } = board;
  if (opened?.key === undefined || opened.place !== place) return null;
  // Looks through both lists and not just the models of this place, so that the panel stays when
  // its own level is switched off.
  const model = [...view.models, ...view.byName].find((one) => offeringKey(one) === opened.key);
  // The model may have left the view since it was opened.
  if (model === undefined) return null;
  return (
    <ModelPanel
      key={opened.key}
      model={model}
      level={place}
      crew={crew}
      onApply={(plan) => void apply(model, plan)}
      onClose={close}
    />
  );
}

export interface DropPlaceProps {
  readonly place: Place;
  readonly board: ModelBoard;
  readonly children: ReactNode;
}

/** Takes a model that is dropped here, and says before what that would do. */
export function DropPlace({ place, board, children }: DropPlaceProps) {
  const { dragged, drag, apply } = board;
  // Worked out on each render from what is dragged, so that the words can show before the drop;
  // null while nothing is dragged.
  const plan = dragged && dropPlan(dragged.model, dragged.from, place);
  const words = plan && dropWords(plan, dragged.model, place);
  const over = (event: DragEvent) => {
    // A browser allows a drop only where the drag-over event is cancelled, so with a plan of kind
    // `none` the place refuses the model.
    if (plan && plan.kind !== 'none') event.preventDefault();
  };
  const drop = (event: DragEvent) => {
    // Keeps the browser from handling the dropped text in its own way.
    event.preventDefault();
    if (dragged && plan) void apply(dragged.model, plan);
    drag(null);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: The keyboard moves a model by its menu.
    <div
      className="model-level"
      data-level={place ?? 'off'}
      data-takes={plan ? plan.kind !== 'none' : undefined}
      onDragOver={over}
      onDrop={drop}
    >
      {children}
      {words && <div className="model-level-drop">{words}</div>}
    </div>
  );
}
