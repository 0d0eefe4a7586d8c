/*
 * Lists the panels by rail and slot, and lets a person walk, move, hide and reset them. The order
 * of ids is the order of the drawn rows, and both the Tab stop and the arrow keys rest on it.
 * Moves go to the rail store; the moved panel is then noted, and once its row is drawn in the new
 * place a layout effect gives it the focus. A row that gets the focus reports back and becomes the
 * Tab stop.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { sameValue } from '../../../../shared/common/sameValue.ts';
import {
  settingsPanelsBottom,
  settingsPanelsKeyCollapse,
  settingsPanelsKeyHide,
  settingsPanelsKeyMove,
  settingsPanelsKeyRail,
  settingsPanelsLeft,
  settingsPanelsLeftBottom,
  settingsPanelsLeftTop,
  settingsPanelsNone,
  settingsPanelsReset,
  settingsPanelsResetConfirm,
  settingsPanelsRight,
  settingsPanelsRightBottom,
  settingsPanelsRightTop,
  settingsPanelsTop,
} from '../../../../shared/i18n/messages.ts';
import { chordLabel } from '../../../../shared/keyboard/keyWords.ts';
import { arrangementOf, defaultArrangement } from '../../../../shared/panels/arrangement.ts';
import { KeyCap, Label, stepOfKey, stepTo } from '../../design/index.ts';
import { railStore } from '../../panels/rails/railStore.ts';
import { ResetButton } from '../../settingRows/ResetButton.tsx';
import { SettingGroup } from '../../settingRows/SettingGroup.tsx';
import { useShellStore } from '../../state/shell.ts';
import { PanelRow } from './PanelRow.tsx';
import { slotName } from './rowTargets.ts';
import { type PanelRowsInSlot, usePanelRows } from './usePanelRows.ts';
import './PanelsTab.css';

const RAILS = { left: settingsPanelsLeft, right: settingsPanelsRight } as const;
const SLOTS = {
  left: { top: settingsPanelsLeftTop, bottom: settingsPanelsLeftBottom },
  right: { top: settingsPanelsRightTop, bottom: settingsPanelsRightBottom },
} as const;
const PARTS = { top: settingsPanelsTop, bottom: settingsPanelsBottom } as const;

/** The panels as they stand on both rails, to be arranged by keys and by drag. */
export function PanelsTab() {
  const { known, slots } = usePanelRows();
  // Slot after slot and row after row, so that walking crosses from the end of one slot into the
  // next.
  const ids = slots.flatMap(({ rows }) => rows.map(({ panel }) => panel.id));
  const [focused, setFocused] = useState<string>();
  // If the focused panel has left the list, the first row takes its place; otherwise Tab could
  // reach no row. With no rows at all this is undefined.
  const stop = focused !== undefined && ids.includes(focused) ? focused : ids[0];
  const list = useRef<HTMLDivElement>(null);
  /** A row that was moved is drawn in another place, and keeps the focus there. */
  const [moved, setMoved] = useState<{ readonly id: string }>();
  // It runs after the row is in the document and before the screen is painted, so the loss of
  // focus is not seen. The state is a new object for each move: with a bare id, moving the same
  // panel twice would not run this again.
  useLayoutEffect(() => {
    if (moved) switchOf(list.current, moved.id)?.focus();
  }, [moved]);

  // Handles the keys that a row let pass. Left and right are left alone, since the rows form one
  // vertical walk, and so is whatever is pressed with Shift.
  const walk = (event: KeyboardEvent) => {
    const step = event.shiftKey ? undefined : stepOfKey(event);
    if (!step || event.key === 'ArrowLeft' || event.key === 'ArrowRight') return;
    event.preventDefault();
    // In an empty list the search for '' gives -1 and no id is found, so the focus stays where it
    // is.
    const next = ids[stepTo(step, ids.indexOf(stop ?? ''), ids.length)];
    if (next !== undefined) switchOf(list.current, next)?.focus();
  };
  // The element with data-panels-slot is drawn for an empty slot too, with a short note in place
  // of the list.
  const drawSlot = ({ slot, rows }: PanelRowsInSlot) => (
    <div key={slot.y} className="panels-slot">
      <Label>{PARTS[slot.y]()}</Label>
      <div data-panels-slot={slotName(slot)}>
        {rows.length > 0 && (
          <ul aria-label={SLOTS[slot.x][slot.y]()}>
            {rows.map((row) => (
              <PanelRow
                key={row.panel.id}
                row={row}
                isStop={row.panel.id === stop}
                onFocus={() => setFocused(row.panel.id)}
                onStep={(step) => {
                  // The store tells whether the step changed anything. A step that did not asks
                  // for no focus, as the row stayed where it was.
                  if (railStore.step(row.panel.id, step, known, shownIn(slots)))
                    setMoved({ id: row.panel.id });
                }}
                onDrop={(target) => {
                  railStore.move(row.panel.id, target, known);
                  setMoved({ id: row.panel.id });
                }}
              />
            ))}
          </ul>
        )}
        {rows.length === 0 && <p className="panels-none">{settingsPanelsNone()}</p>}
      </div>
    </div>
  );
  return (
    <div className="panels-tab">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: The rows in it take the keys. */}
      <div ref={list} className="panels-rails" onKeyDown={walk}>
        {(['left', 'right'] as const).map((side) => (
          <SettingGroup key={side} title={RAILS[side]()}>
            {slots.filter(({ slot }) => slot.x === side).map(drawSlot)}
          </SettingGroup>
        ))}
      </div>
      <footer className="panels-foot">
        <KeyHints />
        <ResetPlaces known={known} />
      </footer>
    </div>
  );
}

/** The switch of a row, which holds its focus. */
function switchOf(list: Element | null, id: string): HTMLElement | null {
  // The id is escaped because it stands inside a quoted selector, where a quote mark in it would
  // break the query. PanelRow sets the attribute that is looked for. Null means that the list or
  // the row is not drawn.
  return list?.querySelector<HTMLElement>(`[data-panels-row="${CSS.escape(id)}"] [role=switch]`) ?? null;
}

/** The panels that a step counts: those that a person sees on the rails, folded for room or not. */
function shownIn(slots: readonly PanelRowsInSlot[]): readonly string[] {
  // Hidden, empty and waiting panels give an empty array, which flatMap drops. Of a shown, a
  // hidden and a gathered panel, the first and third ids remain, in their order.
  return slots.flatMap(({ rows }) =>
    rows.flatMap(({ panel, state }) =>
      state === 'shown' || state === 'collapsed' || state === 'gathered' ? panel.id : [],
    ),
  );
}

function KeyHints() {
  const system = useShellStore((state) => state.keySystem);
  // Builds a whole chord from a key name, with Alt as the only key that can be held, and lets the
  // key system decide how it is written.
  const cap = (key: string, alt = false) => (
    <KeyCap size="sm">{chordLabel({ key, alt, meta: false, ctrl: false, shift: false }, system)}</KeyCap>
  );
  return (
    <p className="panels-keys">
      {cap('ArrowUp', true)} {cap('ArrowDown', true)} {settingsPanelsKeyMove()} {cap('ArrowLeft', true)}{' '}
      {cap('ArrowRight', true)} {settingsPanelsKeyRail()} {cap(' ')} {settingsPanelsKeyHide()} {cap('Enter')}{' '}
      {settingsPanelsKeyCollapse()}
    </p>
  );
}

/** Puts every panel back where it asks to be; what is folded or hidden stays so. */
function ResetPlaces({ known }: { readonly known: Parameters<typeof defaultArrangement>[0] }) {
  // The selector gives a plain boolean, so this is drawn again only when the answer flips and not
  // on every change of the layout. A morePick that is set also counts as a change, even if each
  // panel stands in its usual place.
  const isDefault = useShellStore(
    ({ layout }) =>
      layout.morePick === undefined && sameValue(arrangementOf(layout, known), defaultArrangement(known)),
  );
  return (
    <ResetButton
      label={settingsPanelsReset()}
      confirm={settingsPanelsResetConfirm()}
      disabled={isDefault}
      onReset={railStore.reset}
    />
  );
}
