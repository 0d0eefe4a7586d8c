/*
 * Draws one panel of the settings list with its state in words and a switch that shows or hides
 * it. Keys and drags end in two places: hiding and folding are done here through the rail store
 * and turnPanel, while moves go up through onStep and onDrop to the owner of the list. That owner
 * also decides which row Tab reaches.
 */
import { type KeyboardEvent, useRef } from 'react';
import {
  settingsPanelsAutomationWaits,
  settingsPanelsCollapsed,
  settingsPanelsHidden,
  settingsPanelsInMore,
  settingsPanelsKnowledgeWaits,
  settingsPanelsNothing,
  settingsPanelsShow,
  settingsPanelsShown,
} from '../../../../shared/i18n/messages.ts';
import type { PanelStep, PanelTarget } from '../../../../shared/panels/arrangement.ts';
import { Switch } from '../../design/index.ts';
import { turnPanel } from '../../panels/rails/openPanels.ts';
import { PanelDragMarks } from '../../panels/rails/PanelDragMarks.tsx';
import { panelStepOf } from '../../panels/rails/panelStepOf.ts';
import { railStore } from '../../panels/rails/railStore.ts';
import { usePanelDrag } from '../../panels/rails/usePanelDrag.ts';
import type { PanelRowState } from './panelRowState.ts';
import { rowTargets } from './rowTargets.ts';
import type { PanelRowView } from './usePanelRows.ts';

/**
 * A waiting panel is left out here because its words depend on what it waits for, which GATE_WORDS
 * tells.
 */
const STATE_WORDS: Readonly<Record<Exclude<PanelRowState, 'waiting'>, () => string>> = {
  hidden: settingsPanelsHidden,
  empty: settingsPanelsNothing,
  gathered: settingsPanelsInMore,
  collapsed: settingsPanelsCollapsed,
  shown: settingsPanelsShown,
};
const GATE_WORDS = {
  knowledge: settingsPanelsKnowledgeWaits,
  automation: settingsPanelsAutomationWaits,
  batches: settingsPanelsNothing,
} as const;

export interface PanelRowProps {
  readonly row: PanelRowView;
  /** The one row that Tab reaches. */
  readonly isStop: boolean;
  readonly onFocus: () => void;
  readonly onStep: (step: PanelStep) => void;
  readonly onDrop: (target: PanelTarget) => void;
}

/** A panel where Settings lists it: moved, hidden and folded by keys, and by the pointer. */
export function PanelRow({ row, isStop, onFocus, onStep, onDrop }: PanelRowProps) {
  const { panel, state, gate } = row;
  const { id, title } = panel;
  // Still null on the first draw, as the list item is attached only afterwards.
  const element = useRef<HTMLLIElement>(null);
  const { drag, handle } = usePanelDrag(id, onDrop, rowTargets);
  const isHidden = state === 'hidden';
  // Shared by the switch and the Space key, so both do the same.
  const turn = () => (isHidden ? railStore.show(id) : railStore.hide(id));
  const press = (event: KeyboardEvent) => {
    const step = panelStepOf(event);
    const { key, altKey, ctrlKey, metaKey, shiftKey } = event;
    // Steps may need held keys, but Space and Enter count only alone. Ctrl+Enter, for one, is left
    // to others.
    if (!step && (altKey || ctrlKey || metaKey || shiftKey)) return;
    if (step) onStep(step);
    else if (key === ' ') turn();
    else if (key === 'Enter') turnPanel(panel);
    else return;
    // Focus sits on the switch, where Space would also click it and so undo the turn just made.
    // Stopping the event keeps the list around the row from walking on the same key. Keys that are
    // not used here have returned before this and still reach the list.
    event.preventDefault();
    event.stopPropagation();
  };
  // A waiting panel without a gate gets the words for batches.
  const words = state === 'waiting' ? GATE_WORDS[gate ?? 'batches'] : STATE_WORDS[state];
  return (
    <>
      <li
        {...handle}
        ref={element}
        className="panels-row"
        data-panels-row={id}
        data-panels-state={state}
        onFocus={onFocus}
        onKeyDown={press}
      >
        <span className="panels-row-title">{title}</span>
        <span className="panels-row-state">{words()}</span>
        <Switch
          checked={!isHidden}
          aria-label={`${settingsPanelsShow({ title })}, ${words()}`}
          tabIndex={isStop ? 0 : -1}
          onChange={turn}
        />
      </li>
      <PanelDragMarks drag={drag} title={title} within={element.current} />
    </>
  );
}
