/*
 * Draws the controls of one model: a switch for each level, reasoning and speed at the levels
 * where it is in use, a switch to try it first, and a menu that moves or removes it. No choice is
 * held here: the controls show what `model` says, and a change goes out through `crew` or, from
 * the menu, as a plan through `onApply`. The selects hand `change` a request to make instead of
 * making it themselves, and name the model by its offering key.
 */
import { useEffect, useRef, useState } from 'react';
import {
  settingsModelsClose,
  settingsModelsLevels,
  settingsModelsMoreOf,
  settingsModelsMoveTo,
  settingsModelsReasoning,
  settingsModelsReasoningChosen,
  settingsModelsReasoningDefault,
  settingsModelsReasoningNone,
  settingsModelsRemoveAll,
  settingsModelsRemoveOnly,
  settingsModelsSpeedGone,
  settingsModelsSpeedOf,
  settingsModelsSpeedWarning,
  settingsModelsTryFirst,
  settingsModelsTryFirstOf,
  settingsModelsUnpinOf,
  settingsModelsUseOf,
} from '../../../../../shared/i18n/messages.ts';
import { offeringKey } from '../../../../../shared/modelNames.ts';
import {
  type CrewSpeed,
  crewSpeedSchema,
  type ReasoningLevel,
  reasoningLevelSchema,
} from '../../../../../shared/records/crewChoices.ts';
import { SLOTS, type Slot, type SlotModelView } from '../../../../../shared/records/modelSlotsView.ts';
import { reasoningWord, speedWord } from '../../../../../shared/words/crewChoices.ts';
import { levelName, levelWord } from '../../../../../shared/words/levelWords.ts';
import {
  CloseGlyph,
  IconButton,
  MoreGlyph,
  PointMenu,
  type RowMenuItem,
  Switch,
} from '../../../design/index.ts';
import { closingOnEscape } from '../../../settingRows/closingOnEscape.ts';
import { SettingSelect } from '../../../settingRows/SettingSelect.tsx';
import { type DropPlan, dropPlan, newModelNote } from './modelWords.ts';
import type { CrewModels } from './useCrewModels.ts';

export interface ModelPanelProps {
  readonly model: SlotModelView;
  /** The level that it was opened at; null among those not in use. */
  readonly level: Slot | null;
  readonly crew: Pick<CrewModels, 'change' | 'onSetSlotMembership' | 'tryFirst'>;
  readonly onApply: (plan: DropPlan) => void;
  readonly onClose: () => void;
}

/** What can be chosen of one model: its levels, and how hard and how fast it works there. */
export function ModelPanel({ model, level, crew, onApply, onClose }: ModelPanelProps) {
  const panel = useRef<HTMLDivElement>(null);
  const { label, slots, speed, pinned = false } = model;
  const key = offeringKey(model);
  // Runs once per mount and focuses the first switch, so that the keyboard starts inside the panel
  // and Escape reaches its handler. `OpenModel` keys the panel by model, so opening another one
  // moves the focus again.
  useEffect(() => panel.current?.querySelector<HTMLElement>('[role=switch]')?.focus(), []);
  return (
    // biome-ignore lint/a11y/useSemanticElements: A fieldset's legend can't stand beside its buttons.
    <div
      ref={panel}
      className="model-panel"
      role="group"
      aria-label={settingsModelsLevels({ model: label })}
      onKeyDown={closingOnEscape(onClose)}
    >
      <div className="model-panel-head">
        <div>
          <strong>{label}</strong>
          <p>{newModelNote(model)}</p>
        </div>
        {slots.length > 0 && <ModelMenu model={model} level={level} onApply={onApply} />}
        <IconButton label={settingsModelsClose({ model: label })} onClick={onClose}>
          <CloseGlyph />
        </IconButton>
      </div>
      {SLOTS.map((slot) => (
        <div key={slot} className="model-panel-level">
          <Switch
            checked={slots.includes(slot)}
            label={levelWord(slot)}
            aria-label={settingsModelsUseOf({ model: label, level: levelName(slot) })}
            onChange={(isIn) => void crew.onSetSlotMembership(key, slot, isIn)}
          />
          {slots.includes(slot) && (
            <div className="model-panel-choices">
              <Reasoning model={model} slot={slot} change={crew.change} />
              {speed && <Speed model={model} speed={speed} slot={slot} change={crew.change} />}
            </div>
          )}
        </div>
      ))}
      <div className="model-panel-level model-panel-pin">
        <Switch
          checked={pinned}
          label={settingsModelsTryFirst()}
          aria-label={
            pinned ? settingsModelsUnpinOf({ model: label }) : settingsModelsTryFirstOf({ model: label })
          }
          onChange={(isFirst) => void crew.tryFirst(model, isFirst)}
        />
      </div>
      {speed?.chosen.some(({ value }) => value === 'fast') && (
        <p className="model-panel-note">{settingsModelsSpeedWarning()}</p>
      )}
    </div>
  );
}

interface ChoiceProps {
  readonly model: SlotModelView;
  readonly slot: Slot;
  readonly change: CrewModels['change'];
}

/**
 * Stands for no choice in the select, whose values are strings; it is turned into null when it is
 * saved.
 */
const AUTO = '';

function Reasoning({ model, slot, change }: ChoiceProps) {
  const { label, providerLabel, reasoning } = model;
  // Drops levels that the schema doesn't know, as a failed parse has no `data`. What is left
  // decides the form: none gives a note, one gives a note that names it, and two or more give a
  // select.
  const levels = (reasoning?.levels ?? []).flatMap(
    (level) => reasoningLevelSchema.safeParse(level).data ?? [],
  );
  const [only] = levels;
  if (only === undefined) return <span className="model-panel-note">{settingsModelsReasoningNone()}</span>;
  if (levels.length === 1) {
    const words = settingsModelsReasoningDefault({ reasoning: reasoningWord(only) });
    return <span className="model-panel-note">{words}</span>;
  }
  // No saved choice for this slot means auto. A saved level that the model doesn't offer ends at
  // auto too, when the value is looked up among the options below.
  const chosen = reasoning?.chosen.find((one) => one.slot === slot)?.value ?? AUTO;
  const options: readonly { value: ReasoningLevel | ''; label: string }[] = [
    { value: AUTO, label: settingsModelsReasoningDefault({ reasoning: reasoningWord(null) }) },
    ...levels.map((level) => ({
      value: level,
      label: settingsModelsReasoningChosen({ reasoning: reasoningWord(level) }),
    })),
  ];
  return (
    <SettingSelect
      label={settingsModelsReasoning({ provider: providerLabel, model: label, level: levelName(slot) })}
      value={options.find(({ value }) => value === chosen)?.value ?? AUTO}
      options={options}
      onChange={(value) =>
        void change(() => ambrovex.models.setReasoning(offeringKey(model), slot, value || null))
      }
    />
  );
}

function Speed({
  model,
  speed: { speeds, chosen },
  slot,
  change,
}: ChoiceProps & { readonly speed: NonNullable<SlotModelView['speed']> }) {
  // Nothing saved for this slot, or a speed that the schema doesn't know, counts as standard.
  const saved = crewSpeedSchema.safeParse(chosen.find((one) => one.slot === slot)?.value).data ?? 'standard';
  const offered = speeds.flatMap((speed) => crewSpeedSchema.safeParse(speed).data ?? []);
  // A saved speed that the model doesn't offer stays in the list, under a label that says so. A
  // reasoning level in the same position is shown as auto instead.
  const isGone = !offered.includes(saved);
  const options: readonly { value: CrewSpeed; label: string }[] = [
    ...offered.map((speed) => ({ value: speed, label: speedWord(speed) })),
    ...(isGone ? [{ value: saved, label: settingsModelsSpeedGone({ speed: speedWord(saved) }) }] : []),
  ];
  return (
    <SettingSelect
      label={settingsModelsSpeedOf({ model: model.label, level: levelName(slot) })}
      value={saved}
      options={options}
      onChange={(speed) => void change(() => ambrovex.models.setSpeed(offeringKey(model), slot, speed))}
    />
  );
}

function ModelMenu({ model, level, onApply }: Pick<ModelPanelProps, 'model' | 'level' | 'onApply'>) {
  const button = useRef<HTMLButtonElement>(null);
  // Where the menu opens, in viewport pixels; null while it is closed.
  const [at, setAt] = useState<{ readonly x: number; readonly y: number } | null>(null);
  const name = settingsModelsMoreOf({ model: model.label });
  // The panel can stay open after its level is switched off, so `level` may name one that the
  // model has left. Then there is nothing to move from, and the menu offers just the removal from
  // all.
  const from = level !== null && model.slots.includes(level) ? level : null;
  const free = SLOTS.filter((slot) => !model.slots.includes(slot));
  // A model at one level, opened there, gets a move to each other level and the removal from all.
  // At two or more it also gets the removal from this level alone, which has a point only when
  // others remain.
  const items: readonly RowMenuItem[] = [
    ...(from === null
      ? []
      : free.map((slot) => ({
          label: settingsModelsMoveTo({ level: levelName(slot) }),
          onPick: () => onApply(dropPlan(model, from, slot)),
        }))),
    ...(from !== null && model.slots.length > 1
      ? [
          {
            label: settingsModelsRemoveOnly({ level: levelName(from) }),
            onPick: () => onApply({ kind: 'remove-all', from: [from] }),
          },
        ]
      : []),
    {
      label: settingsModelsRemoveAll(),
      onPick: () => onApply(dropPlan(model, from, null)),
    },
  ];
  const open = () => {
    const box = button.current?.getBoundingClientRect();
    // Lines the menu up with the button's leading edge, which is the right one in right-to-left
    // text, and 4 pixels below it: a button whose bottom is at 100 opens it at 104.
    if (box) setAt({ x: document.documentElement.dir === 'rtl' ? box.right : box.left, y: box.bottom + 4 });
  };
  return (
    <>
      <IconButton ref={button} label={name} aria-haspopup="menu" aria-expanded={at !== null} onClick={open}>
        <MoreGlyph />
      </IconButton>
      <PointMenu label={name} items={items} at={at} onClose={() => setAt(null)} />
    </>
  );
}
