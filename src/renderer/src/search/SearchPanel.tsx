/*
 * Turns what is typed into a list of commands and runs the one that is chosen, while the focus
 * stays in the field. The query and the selected index are held here; the rows are worked out anew
 * on each draw from the query, the shell store and the facts of the window. Arrow keys and the
 * pointer move the same selection, and Enter and a click go through the same run step, which turns
 * refused rows away. The focus is taken when the search opens and settled when it closes.
 */
import {
  type ChangeEvent,
  type KeyboardEvent,
  type RefObject,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import {
  commandCommandsSearch,
  shellCommandList,
  shellCommandsFound,
  shellNoCommand,
} from '../../../shared/i18n/messages.ts';
import { isCommandId, type PanelCommandId } from '../../../shared/keyboard/commands.ts';
import { commandRefusal } from '../commands/commandRefusal.ts';
import { readWindowFacts } from '../commands/readWindowFacts.ts';
import { runCommand } from '../commands/runCommand.ts';
import { SHELL_COMMANDS } from '../commands/shellCommands.ts';
import { isComposing, SearchGlyph } from '../design/index.ts';
import { available, focusTakenElsewhere } from '../focus/available.ts';
import { focusRegion, hasRegions } from '../focus/windowRegions.ts';
import { BindingCaps, CommandKey } from '../keys/CommandKey.tsx';
import { panelCommands } from '../panels/commands/panelCommands.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import type { ShellState } from '../state/shellStore.ts';
import { type CommandRow, commandRows, stepSelection } from './commandRows.ts';

/**
 * A key that isn't listed reads as undefined, whatever the type says, and the key handler relies
 * on that to go on to Enter, Escape and Tab.
 */
const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowDown: 1, ArrowUp: -1 };

/** The field of command search, and the commands that match what is typed in it. */
export function SearchPanel({ open }: { readonly open: boolean }) {
  const [query, setQuery] = useState('');
  const [selected, setSelected] = useState(0);
  const field = useRef<HTMLInputElement>(null);
  const id = useId();
  // Follows the whole store, because a refusal is judged from the whole state and has to change
  // with it.
  const rows = rowsFor(
    query,
    useShellStore((state) => state),
  );
  // The list can get shorter while the selection stands, so the index is held to the last row: 5
  // selected among 3 rows gives 2. With no rows it is -1, and then Enter finds no row and the
  // field names no active one.
  const place = Math.min(selected, rows.length - 1);
  useFocusWhileOpen(open, field);

  const run = (row: CommandRow | undefined) => {
    // Enter on an empty list comes here with undefined. A refused row does nothing and leaves the
    // search open, with its reason in view.
    if (!row || row.refusal !== undefined) return;
    // The search lets go of the focus first, so that the command's own move of it stands.
    shellStore.getState().closeCommandSearch();
    runCommand(row.id, shellStore);
  };
  const press = (event: KeyboardEvent) => {
    // Enter, Escape and the arrows belong to the input method while it composes.
    if (isComposing(event.nativeEvent)) return;
    const step = STEPS[event.key];
    // Steps from the held place and not from the stored index, so that the move starts at the row
    // that is shown as selected.
    if (step) setSelected(stepSelection(rows.length, place, step));
    else if (event.key === 'Enter') run(rows[place]);
    else if (event.key === 'Escape') shellStore.getState().closeCommandSearch();
    // The field is the dialog's one Tab stop.
    else if (event.key !== 'Tab') return;
    // Keeps the arrows from moving the caret and Tab from leaving the field. Keys that only type
    // have returned before this.
    event.preventDefault();
  };
  const type = ({ target }: ChangeEvent<HTMLInputElement>) => {
    setQuery(target.value);
    // A new query makes a new list, so the selection starts at its top again.
    setSelected(0);
  };
  return (
    <>
      <div className="command-search-head">
        <SearchGlyph />
        <input
          ref={field}
          className="command-search-field"
          role="combobox"
          aria-label={commandCommandsSearch()}
          aria-expanded="true"
          aria-controls={id}
          aria-activedescendant={place < 0 ? undefined : `${id}-${place}`}
          autoComplete="off"
          spellCheck={false}
          placeholder={commandCommandsSearch()}
          value={query}
          onChange={type}
          onKeyDown={press}
        />
      </div>
      <div className="command-search-rows" id={id} role="listbox" aria-label={shellCommandList()}>
        {rows.map((row, index) => (
          <Row
            key={row.id}
            id={`${id}-${index}`}
            row={row}
            isSelected={index === place}
            onRun={() => run(row)}
            onRest={() => setSelected(index)}
          />
        ))}
      </div>
      {rows.length === 0 && <p className="command-search-none">{shellNoCommand()}</p>}
      <span className="kit-unseen" role="status">
        {query !== '' && shellCommandsFound({ count: rows.length })}
      </span>
    </>
  );
}

interface RowProps {
  /**
   * Made of the list's id and the row's index, and has to stay the same as what the field gives as
   * its active descendant.
   */
  readonly id: string;
  readonly row: CommandRow;
  readonly isSelected: boolean;
  readonly onRun: () => void;
  readonly onRest: () => void;
}

/**
 * The row leaves the focus in the field: it is no Tab stop, and a press on it has its default
 * prevented. It is marked as disabled for assistive technology only, so a refused row can still be
 * pointed at and read.
 */
function Row({ id, row, isSelected, onRun, onRest }: RowProps) {
  const element = useRef<HTMLButtonElement>(null);
  // With "nearest", a row that is already in full view doesn't move, so selecting by pointer
  // doesn't shift the list under it.
  useLayoutEffect(() => {
    if (isSelected) element.current?.scrollIntoView({ block: 'nearest' });
  }, [isSelected]);
  return (
    <button
      ref={element}
      type="button"
      id={id}
      className="command-search-row"
      role="option"
      tabIndex={-1}
      aria-selected={isSelected}
      aria-disabled={row.refusal !== undefined}
      onPointerDown={(event) => event.preventDefault()}
      onPointerMove={onRest}
      onClick={onRun}
    >
      <span className="command-search-label">{row.label}</span>
      {row.refusal !== undefined && <span className="command-search-refusal">{row.refusal}</span>}
      {isCommandId(row.id) ? <CommandKey command={row.id} /> : <PanelCommandKey id={row.id} />}
    </button>
  );
}

/**
 * Looks the command up by its id and shows the first of its keys; draws nothing where the command
 * is gone or has none.
 */
function PanelCommandKey({ id }: { readonly id: PanelCommandId }) {
  const binding = panelCommands.get(id)?.keys[0];
  return binding && <BindingCaps binding={binding} />;
}

/** The commands that this window has, each refused as it will be once the search has closed. */
function rowsFor(query: string, state: ShellState): readonly CommandRow[] {
  const { bindings, keySystem } = state;
  // A copy, so the store itself stays open while the refusals are judged.
  const after = { ...state, commandSearchOpen: false };
  const facts = readWindowFacts();
  // A panel's keys are bindings, while a row's keys are text, so they are left out here and looked
  // up again when the row is drawn.
  const panels = panelCommands.list().map(({ keys: _, ...command }) => command);
  // The window's own commands stay only if they have an entry in SHELL_COMMANDS, and those for
  // regions only while there are regions. Panel commands pass as they are.
  return commandRows(query, (id) => commandRefusal(id, after, facts), {
    ...{ bindings, keySystem, panels },
  }).filter(({ id }) =>
    isCommandId(id) ? SHELL_COMMANDS[id] && (hasRegions() || !id.startsWith('regions.')) : true,
  );
}

/** Takes the focus while the search is open, and gives it back unless the command that ran has moved it. */
function useFocusWhileOpen(open: boolean, field: RefObject<HTMLElement | null>): void {
  const before = useRef<Element | null>(null);
  // The focus is given back by the run in which open is false, not by a cleanup, so the panel has
  // to be still mounted when the search closes.
  useLayoutEffect(() => {
    if (open) {
      before.current = document.activeElement;
      field.current?.focus();
      return;
    }
    if (focusTakenElsewhere()) return;
    // Tries the element from before, then the message region, and at last only lets go of the
    // field.
    if (available(before.current)) before.current.focus();
    else if (!focusRegion('main-message')) field.current?.blur();
  }, [open, field]);
}
