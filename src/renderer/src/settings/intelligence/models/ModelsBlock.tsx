/*
 * Draws the settings group in which models are placed into levels of task difficulty. ModelsBlock
 * takes one board from useModelBoard and hands it to every part below it, so pins, levels, the
 * unused list and the reset all work on the same crew facts. Those facts are undefined until they
 * are read, and the parts that need them are drawn only once they are there. Changes go out
 * through board.crew or the drop places, and an error that comes back is shown once, under the
 * whole group.
 */
import { useState } from 'react';
import { formatList } from '../../../../../shared/i18n/language.ts';
import {
  designCancel,
  settingsModels,
  settingsModelsAllPlaced,
  settingsModelsConfirmReset,
  settingsModelsLine,
  settingsModelsNewCount,
  settingsModelsNone,
  settingsModelsNotInUse,
  settingsModelsNotInUseCount,
  settingsModelsPinned,
  settingsModelsPinnedCount,
  settingsModelsPinsStay,
  settingsModelsReset,
  settingsModelsRestore,
} from '../../../../../shared/i18n/messages.ts';
import { offeringKey, servedModelKey } from '../../../../../shared/modelNames.ts';
import { type ModelSlotsView, SLOTS } from '../../../../../shared/records/modelSlotsView.ts';
import { Button, Disclosure } from '../../../design/index.ts';
import { closingOnEscape } from '../../../settingRows/closingOnEscape.ts';
import { SettingError } from '../../../settingRows/SettingError.tsx';
import { SettingGroup } from '../../../settingRows/SettingGroup.tsx';
import { answeringWords } from '../decisions/answererChoices.ts';
import type { DecisionFacts } from '../decisions/useDecisions.ts';
import { DropPlace, ModelLevel, OpenModel, Pills } from './ModelPlace.tsx';
import { SummaryPointRow } from './SummaryPointRow.tsx';
import type { CrewModelFacts } from './useCrewModels.ts';
import { type ModelBoard, useModelBoard } from './useModelBoard.ts';
import './ModelsBlock.css';

/** Which models take the crew's tasks, by how hard those are. */
export function ModelsBlock({ decisions }: { readonly decisions: DecisionFacts | null }) {
  // The single board of this group. A second call further down would hold its own opened and
  // dragged state, and a drag begun in one part would not be seen in another.
  const board = useModelBoard();
  const { value, error } = board.crew;
  const view = value?.view;
  // False both while nothing has been read and when both lists are empty. The sentence for no
  // models therefore also asks for value, or it would show before the first read.
  const hasModels = view !== undefined && view.models.length + view.byName.length > 0;
  return (
    <SettingGroup
      title={settingsModels()}
      line={settingsModelsLine()}
      aside={view && <span className="models-summary">{summaryOf(view, decisions)}</span>}
    >
      {value && !hasModels && <p className="models-words">{settingsModelsNone()}</p>}
      {value && hasModels && (
        <>
          <Pins board={board} facts={value} />
          {SLOTS.map((level) => (
            <ModelLevel key={level} level={level} board={board} view={value.view} />
          ))}
          <NotInUse board={board} view={value.view} />
          <Reset board={board} />
        </>
      )}
      {error && (
        <div className="models-words">
          <SettingError error={error} surface="model-slots" />
        </div>
      )}
      <SummaryPointRow />
    </SettingGroup>
  );
}

/**
 * Builds the short line beside the title, for example the pinned count, the unused count and the
 * decision words with dots between them.
 */
function summaryOf({ models, byName }: ModelSlotsView, decisions: DecisionFacts | null): string {
  // Pins are counted over both lists, while new and unused models are counted in models alone.
  // That matches NotInUse, which also lists only models, so its count and this one agree.
  const pinned = [...models, ...byName].filter((model) => model.pinned).length;
  const added = models.filter(({ isNew }) => isNew).length;
  const off = models.filter(({ slots }) => slots.length === 0).length;
  // A count of zero leaves false in the array, and so do absent decisions leave null; the filter
  // drops both. With 2 pinned, 0 new and 1 unused, only two counts are joined and no stray dot
  // appears.
  return [
    pinned > 0 && settingsModelsPinnedCount({ count: pinned }),
    added > 0 && settingsModelsNewCount({ count: added }),
    off > 0 && settingsModelsNotInUseCount({ count: off }),
    decisions && answeringWords(decisions.view, decisions.models),
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Names the models that go first, and offers those of an earlier time. */
function Pins({ board, facts }: { readonly board: ModelBoard; readonly facts: CrewModelFacts }) {
  // Here pins are the models that go first now, and saved are those that the button can bring
  // back. Either can be empty while the other is not, so each has its own condition below.
  const { pins, saved } = facts.pins;
  if (pins.length + saved.length === 0) return null;
  // Maps each model's offering key to its label. The lookup below uses servedModelKey of the pin,
  // so the two functions must give the same key for the same model.
  const labels = new Map(
    [...facts.view.models, ...facts.view.byName].map((model) => [offeringKey(model), model.label]),
  );
  // A pin whose model is in neither list has no label and is named by its id, so that it still
  // appears in the sentence.
  const models = formatList(pins.map((pin) => labels.get(servedModelKey(pin)) ?? pin.id));
  return (
    <div className="models-words models-pins">
      {pins.length > 0 && <p>{settingsModelsPinned({ models })}</p>}
      {saved.length > 0 && (
        <Button size="sm" onClick={() => void board.crew.restorePins()}>
          {settingsModelsRestore()}
        </Button>
      )}
    </div>
  );
}

/**
 * The place for models without a level. It stays a drop place when it is empty, because dropping a
 * model here, with place null, is how it is taken out of every level at once.
 */
function NotInUse({ board, view }: { readonly board: ModelBoard; readonly view: ModelSlotsView }) {
  const off = view.models.filter(({ slots }) => slots.length === 0);
  return (
    <DropPlace place={null} board={board}>
      {off.length === 0 ? (
        <p className="models-all-placed">{settingsModelsAllPlaced()}</p>
      ) : (
        <Disclosure label={settingsModelsNotInUse()} count={off.length}>
          <div className="model-level-models models-off">
            <Pills models={off} place={null} board={board} />
          </div>
          <OpenModel place={null} board={board} view={view} />
        </Disclosure>
      )}
    </DropPlace>
  );
}

/**
 * Asks before it resets. The first button only turns the question on; the request goes out from
 * the second one.
 */
function Reset({ board: { crew } }: { readonly board: ModelBoard }) {
  const [isAsking, setAsking] = useState(false);
  const reset = () => {
    // The question closes before the request is answered. A failure is therefore not told here but
    // by the error that ModelsBlock draws from the same crew.
    setAsking(false);
    void crew.change(ambrovex.models.slots.reset);
  };
  if (!isAsking) {
    return (
      <div className="models-words">
        <Button size="sm" variant="ghost" onClick={() => setAsking(true)}>
          {settingsModelsReset()}
        </Button>
      </div>
    );
  }
  // Focus starts on the cancel button. That puts key presses inside this element, where the Escape
  // handler hears them, and makes Enter pressed at once keep the levels as they are.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape takes the question back from either button.
    <div className="models-words models-reset" onKeyDown={closingOnEscape(() => setAsking(false))}>
      <p>{settingsModelsPinsStay()}</p>
      <Button size="sm" autoFocus onClick={() => setAsking(false)}>
        {designCancel()}
      </Button>
      <Button size="sm" danger onClick={reset}>
        {settingsModelsConfirmReset()}
      </Button>
    </div>
  );
}
