/*
 * Draws one task as a tree item with its status, title, count of parts and bar, and reports what
 * is done with it through `acts`. The row keeps only two facts itself, whether the pointer is on
 * it and whether the keyboard reached it, and either one brings out the controls. The same events
 * tell `acts.rest` what is being looked at. Everything else comes in as props, which is what lets
 * the memo skip a row that did not change.
 */
import { taskStatusOf } from '@ambrovex/contracts';
import { ChevronGlyph, TaskStatusMark } from '@ambrovex/ui';
import { type CSSProperties, memo, useRef, useState } from 'react';
import type { DrawnRow } from './drawnGroups.ts';
import { PartsBar } from './PartsBar.tsx';
import type { PartsStatus } from './parts.ts';
import { RowControls } from './RowControls.tsx';
import type { MenuPlace } from './RowMenu.tsx';
import type { PanelTaskRow } from './taskBoard.ts';
import type { TaskGroup } from './taskRows.ts';
import { wordOf } from './taskWords.ts';
import { foldLabel } from './words.ts';

/**
 * One object serves all rows, so each function is told which task is meant. A closure per row
 * would defeat the memo.
 */
export interface RowActs {
  readonly open: (task: PanelTaskRow) => void;
  readonly start: (task: PanelTaskRow) => void;
  readonly pin: (task: PanelTaskRow) => void;
  readonly fold: (taskId: string) => void;
  readonly menu: (task: PanelTaskRow, at: MenuPlace) => void;
  /** Told what the pointer or the keyboard rests on, and null when it leaves. */
  readonly rest: (taskId: string, element: Element | null) => void;
}

export interface TaskRowViewProps {
  readonly task: PanelTaskRow;
  readonly navKey: string;
  /** Where the task lists without a pin or tags. */
  readonly group: TaskGroup;
  /**
   * Counts from 0 for a row that is no part of another drawn row. It becomes the indent and, with
   * 2 added, the `aria-level`, so depth 0 is level 2.
   */
  readonly depth: number;
  /**
   * Undefined where there is nothing to fold. The count of parts is then shown without a chevron
   * and without a title.
   */
  readonly fold: DrawnRow['fold'];
  readonly partsStatus: PartsStatus;
  /** The parts that are folded away, as `barWords` wrote them. */
  readonly bar: string;
  /** The one row that Tab reaches. */
  readonly isStop: boolean;
  readonly isLit: boolean;
  readonly isSelected: boolean;
  readonly acts: RowActs;
}

/** One task, drawn again only when something of its own changes. */
export const TaskRowView = memo(function TaskRowView(props: TaskRowViewProps) {
  const { task, navKey, group, depth, fold, partsStatus, bar, isStop, isLit, isSelected, acts } = props;
  const item = useRef<HTMLLIElement>(null);
  // Two flags and not one, so that the pointer leaving does not take the controls from somebody
  // who got there by keyboard.
  const [isPointed, setPointed] = useState(false);
  const [isReached, setReached] = useState(false);
  const { id, key, title, children, filingNew } = task;
  const word = wordOf(task);
  const style: CSSProperties & Readonly<Record<'--depth', number>> = { '--depth': depth };
  return (
    <li
      ref={item}
      role="none"
      data-now-item=""
      style={style}
      onPointerEnter={({ currentTarget }) => {
        setPointed(true);
        acts.rest(id, currentTarget);
      }}
      onPointerLeave={() => {
        setPointed(false);
        acts.rest(id, null);
      }}
      onFocus={({ target, currentTarget }) => {
        // A press of the pointer focuses the button too. Without this test the controls would stay
        // after the pointer had left, until the focus went elsewhere.
        if (!target.matches(':focus-visible')) return;
        setReached(true);
        acts.rest(id, currentTarget);
      }}
      onBlur={({ relatedTarget, currentTarget }) => {
        // React's blur also arrives from elements inside the row, as when Tab goes from the row to
        // its controls. Only a focus that leaves the whole item counts. When it goes nowhere,
        // `relatedTarget` is null, which is not contained, so that counts as leaving.
        if (currentTarget.contains(relatedTarget)) return;
        setReached(false);
        acts.rest(id, null);
      }}
      onContextMenu={(event) => {
        // Keeps the browser's own menu away.
        event.preventDefault();
        // A point has no height, so `top` equals `y`: a menu that opens upwards starts from the
        // pointer as well.
        acts.menu(task, { x: event.clientX, y: event.clientY, top: event.clientY });
      }}
    >
      <button
        type="button"
        role="treeitem"
        aria-level={depth + 2}
        aria-expanded={fold && fold === 'open'}
        aria-current={isSelected || undefined}
        tabIndex={isStop ? 0 : -1}
        data-now-row={id}
        data-now-key={key}
        data-now-nav={navKey}
        data-now-row-group={group}
        data-now-lit={isLit ? '' : undefined}
        data-now-selected={isSelected ? '' : undefined}
        data-now-folds={fold}
        onClick={() => acts.open(task)}
      >
        <TaskStatusMark reading={taskStatusOf({ ...task, ...(partsStatus && { partsStatus }) })} />
        <span data-now-title dir="auto" data-now-unopened={filingNew ? '' : undefined}>
          {title}
        </span>
        {word !== undefined && <span data-now-word={word}>{word}</span>}
        {children.total > 0 && (
          // biome-ignore lint/a11y: the arrow keys do the same, and the row says whether it is open.
          <span
            data-now-done=""
            data-now-fold={fold}
            title={fold && foldLabel(fold)}
            onClick={(event) => {
              // A count that folds nothing lets the click through, and the button opens the task.
              // One that folds has to stop it, or the same click would do both.
              if (!fold) return;
              event.stopPropagation();
              acts.fold(id);
            }}
          >
            {children.closed}/{children.total}
            {fold && <ChevronGlyph size={10} />}
          </span>
        )}
        {key !== '' && <span data-now-row-key>{key}</span>}
        {bar !== '' && (
          <PartsBar
            words={bar}
            // Beside its parts the pointer rests on the task itself.
            onRest={(part, segment) => (segment ? acts.rest(part, segment) : acts.rest(id, item.current))}
          />
        )}
      </button>
      {(isPointed || isReached) && key !== '' && (
        <RowControls task={task} navKey={navKey} canStart={group === 'backlog'} acts={acts} />
      )}
    </li>
  );
});
