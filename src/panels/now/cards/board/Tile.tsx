import { nowPanelBoardCancel, nowPanelBoardGo, nowPanelBoardMenu, taskStatusOf } from '@ambrovex/contracts';
import { Button, IconButton, MoreGlyph } from '@ambrovex/ui';
import { type KeyboardEvent, memo, type PointerEvent } from 'react';
import { isTask, nameOf } from '../../taskBoard.ts';
import type { BoardTile } from './boardLanes.ts';
import type { PendingMove } from './useBoardMoves.ts';

/** What the captain does with tiles. */
export interface TileActs {
  readonly open: (taskId: string) => void;
  readonly menu: (taskId: string, at: { readonly x: number; readonly y: number }) => void;
  /** A key that walks the board. */
  readonly key: (taskId: string, key: string) => void;
  /** The pointer or the keyboard rests on a tile, or leaves it. */
  readonly rest: (taskId: string | undefined) => void;
  readonly select: (taskId: string) => void;
  readonly grab: (taskId: string, event: PointerEvent<HTMLElement>) => void;
  readonly go: () => void;
  readonly cancel: () => void;
}

export interface TileProps extends BoardTile {
  /** Its place in the whole lane. */
  readonly index: number;
  /** The board's one Tab stop. */
  readonly isStop: boolean;
  readonly isSelected: boolean;
  /** The window points at the task. */
  readonly isLit: boolean;
  readonly isDragged: boolean;
  readonly pending: PendingMove | null;
  readonly acts: TileActs;
}

const WALKING_KEYS: readonly string[] = ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight', 'Home', 'End'];
const MIRRORED: Readonly<Record<string, string>> = { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' };

/** One task, drawn again only when something of its own changes. */
export const Tile = memo(function Tile(props: TileProps) {
  const { task, depth, word, index, isStop, isSelected, isLit, isDragged, pending, acts } = props;
  const { id, key, title } = task;

  function press(event: KeyboardEvent<HTMLButtonElement>) {
    if (event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const { currentTarget: tile, key: pressed } = event;
    if (pressed === ' ') {
      event.preventDefault();
      if (event.repeat) return;
      acts.menu(id, besideTile(tile));
    } else if (WALKING_KEYS.includes(pressed)) {
      event.preventDefault();
      const isMirrored = getComputedStyle(tile).direction === 'rtl';
      acts.key(id, (isMirrored && MIRRORED[pressed]) || pressed);
    } else if (pressed === 'Enter' && event.repeat) {
      event.preventDefault();
    }
  }

  return (
    <li
      className="board-tile"
      data-board-tile={id}
      data-board-index={index}
      data-board-depth={depth}
      data-board-mark={taskStatusOf(task).mark}
      data-board-selected={isSelected || undefined}
      data-board-lit={isLit || undefined}
      data-board-dragged={isDragged || undefined}
      data-board-asked={pending ? '' : undefined}
      onPointerEnter={() => acts.rest(id)}
      onPointerLeave={() => acts.rest(undefined)}
    >
      <button
        type="button"
        className="board-tile-open"
        data-board-open
        tabIndex={isStop ? 0 : -1}
        onClick={() => acts.open(id)}
        onKeyDown={press}
        onFocus={({ currentTarget: tile }) => {
          acts.select(id);
          // The board gives its first tile the focus by itself: a summary would cover what the captain came to see.
          if (!navigator.userActivation.hasBeenActive) return;
          // The tile comes into view only after it has the focus, which may have gone on by then.
          requestAnimationFrame(() => tile.matches(':focus-visible') && acts.rest(id));
        }}
        onBlur={() => acts.rest(undefined)}
        onPointerDown={(event) => acts.grab(id, event)}
        onContextMenu={(event) => {
          event.preventDefault();
          acts.menu(id, { x: event.clientX, y: event.clientY });
        }}
      >
        {isTask(task) && (
          <span className="board-tile-head">
            <span className="board-tile-key">{key}</span>
            {word !== undefined && <span className="board-tile-word">{word}</span>}
          </span>
        )}
        <span className="board-tile-title" dir="auto">
          {title}
        </span>
      </button>
      <span className="board-tile-menu">
        <IconButton
          label={nowPanelBoardMenu({ task: nameOf(task) })}
          size="sm"
          tabIndex={-1}
          aria-haspopup="menu"
          onClick={({ currentTarget }) => {
            const { left, bottom } = currentTarget.getBoundingClientRect();
            acts.menu(id, { x: left, y: bottom + 4 });
          }}
        >
          <MoreGlyph size={14} />
        </IconButton>
      </span>
      {pending && <Question pending={pending} acts={acts} />}
    </li>
  );
});

const MENU_GAP = 6;
/** As wide as a menu usually is. */
const MENU_WIDTH = 180;

/** Where the menu of a tile opens so that its key and title stay in view: beside it, or under the end of a long row. */
export function besideTile(tile: Element): { readonly x: number; readonly y: number } {
  const { left, right, top, bottom } = tile.getBoundingClientRect();
  const room = MENU_GAP + MENU_WIDTH;
  if (right + room < innerWidth) return { x: right + MENU_GAP, y: top };
  return left > room ? { x: left - room, y: top } : { x: right - MENU_WIDTH, y: bottom + 2 };
}

/** Nothing is written before Go. A question that could lose work begins with Cancel, so that Enter alone never loses any. */
function Question({ pending, acts }: { readonly pending: PendingMove; readonly acts: TileActs }) {
  const { op, sentence, busy } = pending;
  const drops = op === 'drop-task' || op === 'stop-task';
  // The key that chose the move may still be held.
  const ignoreHeld = (event: KeyboardEvent) => event.repeat && event.preventDefault();
  return (
    <fieldset
      className="board-question"
      data-board-confirm={op}
      data-in-place-reveal="drift"
      onKeyDown={ignoreHeld}
    >
      <legend>{sentence}</legend>
      <Button
        size="sm"
        variant="ghost"
        data-board-act="cancel"
        data-board-default={drops || undefined}
        onClick={acts.cancel}
      >
        {nowPanelBoardCancel()}
      </Button>
      <Button
        size="sm"
        variant={drops ? 'secondary' : 'primary'}
        danger={drops}
        pending={busy}
        data-board-act="go"
        data-board-default={drops ? undefined : true}
        onClick={acts.go}
      >
        {nowPanelBoardGo()}
      </Button>
    </fieldset>
  );
}
