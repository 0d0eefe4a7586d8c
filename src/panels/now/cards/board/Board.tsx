/*
 * Turns one read of the tasks into tiles, the tiles into the lanes of the chosen view, and joins
 * focus, drag, menu and moves on them. What the captain chose to see lives in `place`, so
 * searching, turning pages and changing the view all go through `setPlace` and come back as new
 * lanes. A move by drag or by menu ends in the same `ask`, which puts a question at the tile
 * before anything is done. Commands of the panel arrive as a new revision of the card and are
 * followed once each.
 */
import {
  nowPanelBoardEmpty,
  nowPanelBoardFoundNone,
  nowPanelBoardHint,
  nowPanelBoardMenu,
  nowPanelBoardMenuCard,
  nowPanelBoardMenuOpen,
  nowPanelBoardNoTags,
  type PanelProps,
  type ReadResult,
} from '@ambrovex/contracts';
import { Empty, PointMenu, type RowMenuItem, useEscape } from '@ambrovex/ui';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { cardOf, nameOf } from '../../taskBoard.ts';
import { useOlderWork } from '../../useOlderWork.ts';
import { useSteady } from '../../useSteady.ts';
import { BoardHead } from './BoardHead.tsx';
import { BoardLaneView } from './BoardLaneView.tsx';
import { boardTilesOf, newInBacklog } from './boardLanes.ts';
import { askOf, BOARD_SAID, boardMoveOf, menuMovesOf } from './boardMoves.ts';
import { boardNavMove } from './boardNav.ts';
import { offeredPlace } from './boardPlace.ts';
import {
  type BoardView,
  drawnLanes,
  firstTask,
  LANE_NAMES,
  type PageKey,
  shownTiles,
  VIEWS,
} from './boardViews.ts';
import { besideTile, type TileActs } from './Tile.tsx';
import { tileElement, useBoardFocus } from './useBoardFocus.ts';
import { useBoardMoves } from './useBoardMoves.ts';
import { usePlace } from './usePlace.ts';
import { useTileDrag } from './useTileDrag.tsx';
import './board.css';

export interface BoardProps extends PanelProps {
  readonly read: ReadResult<'tasks.board'>;
}

/**
 * Holds the id and not the task, so that the menu shows the task as last read and closes by itself
 * once `found` no longer gives it.
 */
interface OpenMenu {
  readonly taskId: string;
  readonly at: { readonly x: number; readonly y: number };
}

/** All work in lanes, walked by keys, and moved by drag or by a tile's menu once the captain says Go. */
export function Board({ read, reads, card, cards, point, tasks, view: window, keys }: BoardProps) {
  const { place: kept, setPlace, setScroll } = usePlace(cards, card);
  const place = useMemo(() => offeredPlace(kept, read), [kept, read]);
  const { query, projectId, tagId: tag, view, pages, selectedTaskId } = place;
  const older = useOlderWork(reads, query);
  // Made without the tag, since `BoardHead` counts from these.
  const tiles = useMemo(
    () => boardTilesOf({ ...read, older }, { query, projectId }),
    [read, older, query, projectId],
  );
  const lanes = useMemo(() => {
    // A chosen tag narrows the lanes only. The counts in the head stay as they were.
    const shown = tag === null ? tiles : boardTilesOf(read, { query, projectId, tag });
    return drawnLanes(view, shown, pages);
  }, [read, tiles, query, projectId, tag, view, pages]);
  const [menu, setMenu] = useState<OpenMenu | null>(null);
  const root = useRef<HTMLDivElement>(null);
  const body = useRef<HTMLDivElement>(null);
  // A ref, because a change of it draws nothing, and because `peek` must know the last id in order
  // to take it back.
  const peeked = useRef<string>(undefined);

  const turn = (key: PageKey, page: number) =>
    setPlace((now) => ({ ...now, pages: { ...now.pages, [key]: page } }));
  const focus = useBoardFocus({ root, lanes, turn });
  // `answered` is a function declaration further down, and such declarations are hoisted, so it
  // can be passed here already.
  const moves = useBoardMoves({ read, tasks, onAnswer: answered });
  const { pending, said, say } = moves;

  // Looks through all tiles of the drawn lanes, not just those of `shownTiles`. It gives undefined
  // for a task that a new read or a filter took away, and callers have to expect that in the
  // middle of a drag or with a menu open.
  const found = (taskId: string) => {
    for (const { lane, tiles: own } of lanes) {
      const tile = own.find(({ task }) => task.id === taskId);
      if (tile) return { task: tile.task, lane };
    }
    return undefined;
  };
  // The question is asked first and then gets the focus, so that the keyboard can answer it. Both
  // the drop and the menu come through here.
  const ask: typeof moves.ask = (...move) => {
    moves.ask(...move);
    focus.toQuestion(move[0].id);
  };

  const drag = useTileDrag({
    onStart: () => {
      // A summary must not stay in the way of the tile that is being dragged.
      peek(undefined);
      say('said', BOARD_SAID.dragStarted());
    },
    onOver(taskId, over) {
      const from = found(taskId);
      if (!from) return;
      // Outside every lane the words go back to those of the start, or the last lane's sentence
      // would seem to hold still.
      if (!over) return say('said', BOARD_SAID.dragStarted());
      const move = boardMoveOf(from.task, from.lane, over, read);
      if (move.kind === 'ask') say('said', move.sentence);
      else say(move.kind, move.text);
    },
    onDrop(taskId, over) {
      // A drop outside the lanes, or of a task that is gone by now, ends the drag without a
      // question.
      const from = found(taskId);
      if (!from || !over) return say('said', BOARD_SAID.dragCancelled());
      // The same function as in `onOver`, so the captain is asked what was announced. A move of
      // another kind asks nothing here.
      const move = boardMoveOf(from.task, from.lane, over, read);
      if (move.kind === 'ask') ask(from.task, from.lane, move);
    },
  });

  // Made anew in each render, so its functions see the present lanes and menu. The tiles get it
  // through `acts`, which stays the same.
  const latest: TileActs = {
    open(taskId) {
      const task = found(taskId)?.task;
      // Nothing is opened, and the peek is left alone, if the task is no longer on the drawn
      // lanes.
      if (!task) return;
      peek(undefined);
      const cardId = cardOf(task);
      void (cardId === null ? point.openRecord(taskId) : point.showCard(cardId));
    },
    menu(taskId, at) {
      peek(undefined);
      setMenu({ taskId, at });
    },
    key(taskId, key) {
      // The lanes tell the order and this callback tells where a tile is on the screen. It gives
      // undefined for a tile that is not drawn.
      const to = boardNavMove(lanes, taskId, key, (id) => {
        const box = root.current && tileElement(root.current, id)?.getBoundingClientRect();
        // The middle of the tile: one from 100 to 300 across and from 40 to 80 down gives 200 and
        // 60.
        return box ? { x: (box.left + box.right) / 2, y: (box.top + box.bottom) / 2 } : undefined;
      });
      if (to !== undefined) focus.toTile(to);
    },
    // A summary would cover the menu.
    rest: (taskId) => peek(menu ? undefined : taskId),
    select(taskId) {
      // Without a press of the captain's here, nothing says that their next message is about it.
      if (taskId === selectedTaskId || !navigator.userActivation.isActive) return;
      // Stored by id in `place`, so the choice outlives a new read of the same task.
      setPlace((now) => ({ ...now, selectedTaskId: taskId }));
      // A message is about work, and never about what was selected before.
      const task = found(taskId)?.task;
      // Only a task without a card of its own is aimed at. For one with a card, or one that is not
      // found, null clears the aim.
      void point.aim(task && cardOf(task) === null ? taskId : null);
    },
    grab: drag.grab,
    go: moves.go,
    cancel: moves.cancel,
  };
  // Only tiles that changed are drawn again.
  const acts = useSteady(latest);

  // At most one task is peeked at. After `peek` of a, an undefined calls `point.peek` with a and
  // null, and a second undefined does nothing. An id whose tile is not drawn also takes back the
  // one before.
  function peek(taskId: string | undefined) {
    const before = peeked.current;
    peeked.current = taskId;
    const element = taskId !== undefined && root.current ? tileElement(root.current, taskId) : null;
    if (taskId !== undefined && element) void point.peek(taskId, element);
    else if (before !== undefined) void point.peek(before, null);
  }

  function answered() {
    setPlace((now) => ({ ...now, answered: now.answered + 1 }));
  }

  function show(next: BoardView) {
    // What was said belonged to the view that is being left.
    say('said', '');
    // The pages and the scroll position counted for other tiles. Both the stored position and the
    // element are reset, because the element stays the same from view to view.
    setPlace((now) => ({ ...now, view: next, pages: {}, scroll: { top: 0, left: 0 } }));
    body.current?.scrollTo(0, 0);
  }

  function find(words: string) {
    // Earlier work is there only for as long as something is looked for.
    setPlace((now) => {
      // Words of spaces only count as none. Clearing them in the view of earlier work therefore
      // goes back to the board, while in any other view it changes the words alone.
      const left = words.trim() === '' && now.view === 'earlier' ? 'board' : now.view;
      return { ...now, query: words, view: left, pages: {} };
    });
  }

  // One press undoes one thing, in this order: the summary, the question, the search. False tells
  // that nothing was undone here, which also holds during a drag.
  useEscape(() => {
    if (drag.isOn()) return false;
    // A peek that is not lit does not use up the press.
    if (peeked.current !== undefined && window.litTaskId === peeked.current) peek(undefined);
    else if (pending) moves.cancel();
    else if (query !== '') find('');
    else return false;
    return true;
  });

  // A command of the panel's has brought the card forward, or made it.
  const revision = card?.revision ?? 0;
  const asked = askedOf(card?.data);
  // Filled anew in each render, so that the effect below can depend on `isHeard` alone and still
  // run with the present view and lanes.
  const follow = useRef(() => {});
  follow.current = () => {
    // Marks the revision as followed, or the same command would be carried out again.
    setPlace((now) => ({ ...now, heard: revision }));
    // Asking for the backlog while it is shown clears the search and starts it from the top.
    // Asking for the board while it is shown leaves the search as it is.
    if (asked.view !== undefined && (asked.view !== view || view !== 'board')) {
      // Who asks for a view by its name wants to see its tasks.
      find('');
      show(asked.view);
    }
    // A command that names neither an ask nor the present view puts the keyboard on the tiles.
    if (asked.ask === 'find') focus.toFind();
    else if (asked.ask === 'move') openMenu();
    else if (asked.view !== view) focus.toStop();
  };
  const isHeard = place.heard === revision;
  useLayoutEffect(() => {
    if (!isHeard) follow.current();
  }, [isHeard]);

  // The state keeps the position of the first render. Were `place.scroll` itself the dependency,
  // scrolling could throw the body back while it moves.
  const [firstScroll] = useState(place.scroll);
  useLayoutEffect(() => body.current?.scrollTo(firstScroll), [firstScroll]);

  const shown = lanes.flatMap(shownTiles);
  // Tab needs a tile that is really drawn. If the selected one is on another page or filtered out,
  // the first task takes its place.
  const stop = shown.find(({ task }) => task.id === selectedTaskId)?.task.id ?? firstTask(lanes);
  const isQuestionDrawn = shown.some(({ task }) => task.id === pending?.taskId);
  const { cancel } = moves;
  // A question nobody can see must not stay open, as after a turn of the page. With nothing
  // pending the test is false too, so `cancel` has to bear being called for nothing.
  useEffect(() => {
    if (!isQuestionDrawn) cancel();
  }, [isQuestionDrawn, cancel]);
  const nothing = nothingWords();
  const chosen = menu && found(menu.taskId);
  // These views name their lane in the tab already, so its heading is drawn only for a band.
  const isList = view !== 'board' && view !== 'tags';
  return (
    <div ref={root} className="board" data-board={view} data-board-dragging={drag.dragged ? '' : undefined}>
      <PointMenu
        label={chosen ? nowPanelBoardMenu({ task: nameOf(chosen.task) }) : ''}
        at={chosen ? menu.at : null}
        onClose={() => setMenu(null)}
        items={menuItems()}
      />
      <BoardHead
        read={read}
        tiles={tiles}
        place={place}
        keys={keys}
        over={drag.over}
        onFind={find}
        onProject={(id) => setPlace((now) => ({ ...now, projectId: id, pages: {} }))}
        onView={show}
        onTag={(id) => setPlace((now) => ({ ...now, tagId: id, pages: {} }))}
        onDown={focus.toStop}
      />
      <div
        ref={body}
        className="board-body"
        onScroll={({ currentTarget: { scrollTop: top, scrollLeft: left } }) => setScroll({ top, left })}
      >
        {nothing === undefined ? (
          <div className="board-lanes">
            {lanes.map((lane) => (
              <BoardLaneView
                key={lane.key}
                lane={lane}
                name={LANE_NAMES[lane.lane]()}
                isNamed={lane.isBand || !isList}
                fresh={newInBacklog(new Map([[lane.lane, lane.tiles]]))}
                stop={stop}
                selected={menu?.taskId ?? selectedTaskId}
                lit={window.litTaskId}
                dragged={drag.dragged}
                isOver={drag.over === lane.lane}
                pending={pending}
                acts={acts}
                onTurn={(page) => turn(lane.key, page)}
              />
            ))}
          </div>
        ) : (
          <Empty>{nothing}</Empty>
        )}
      </div>
      <footer className="board-foot" dir="auto">
        <span role="status" data-board-live={said.tone}>
          {said.text}
        </span>
        {said.text === '' && <span className="board-hint">{nowPanelBoardHint()}</span>}
      </footer>
      {drag.ghost((taskId) => found(taskId)?.task)}
    </div>
  );

  function nothingWords(): string | undefined {
    // Undefined means that the lanes are drawn, even if they are empty.
    if (lanes.some((lane) => lane.tiles.length > 0)) return undefined;
    // What another view holds is found as well.
    if (query.trim() !== '')
      return tiles.size === 0 ? nowPanelBoardFoundNone({ words: query.trim() }) : undefined;
    // `every` is true of an empty list as well, so a board without projects also says that there
    // are no tags.
    if (view === 'tags' && read.projects.every(({ tags }) => tags.length === 0)) return nowPanelBoardNoTags();
    return read.tasks.length === 0 ? nowPanelBoardEmpty() : undefined;
  }

  // The menu for a command has no pointer to open at, so it takes the tile that Tab reaches. If no
  // tile is drawn, nothing happens.
  function openMenu() {
    const tile = root.current && stop !== undefined ? tileElement(root.current, stop) : null;
    if (!tile || stop === undefined) return;
    tile.focus();
    setMenu({ taskId: stop, at: besideTile(tile) });
  }

  function menuItems(): readonly RowMenuItem[] {
    if (!chosen) return [];
    const { task, lane } = chosen;
    // A waiting card goes before a minimized one, so there is one item at most.
    const cardId = task.waitingCardId ?? task.minimizedCardId;
    return [
      { label: nowPanelBoardMenuOpen(), onPick: () => latest.open(task.id) },
      ...(cardId ? [{ label: nowPanelBoardMenuCard(), onPick: () => void point.showCard(cardId) }] : []),
      ...menuMovesOf(task, lane).map(({ op, label }) => ({
        label,
        danger: op === 'drop-task' || op === 'stop-task',
        // Picking a move only asks for it. The item closes over the task and lane of this render.
        onPick: () => ask(task, lane, askOf(task, op, read)),
      })),
    ];
  }
}

/** What a command of the panel's wants of the board, from the data that it gives to the card. */
function askedOf(data: unknown) {
  // `Object` turns null and undefined into an empty object, so a card without data asks for
  // nothing. A view that is not in `VIEWS` becomes undefined, while `ask` is passed on as it came.
  const { view, ask } = Object(data);
  return { view: VIEWS.find((one) => one === view), ask };
}
