/*
 * Draws one page of a lane as a labelled section: the heading with its count, the tiles or a line
 * for an empty lane, and a pager when there is more than one page. The parent decides which tile
 * is selected, lit, dragged or asked about and passes ids. Each id is compared here, so a Tile
 * gets plain booleans and, being memoised, can skip a redraw when only another tile changed. Acts
 * and page turns go back to the parent through acts and onTurn.
 */
import {
  formatNumber,
  nowPanelBoardLaneEmpty,
  nowPanelBoardNew,
  nowPanelBoardNext,
  nowPanelBoardNextPage,
  nowPanelBoardPage,
  nowPanelBoardPrevious,
  nowPanelBoardPreviousPage,
} from '@ambrovex/contracts';
import { Button, Label } from '@ambrovex/ui';
import { useId } from 'react';
import { type DrawnLane, shownTiles } from './boardViews.ts';
import { Tile, type TileActs } from './Tile.tsx';
import type { PendingMove } from './useBoardMoves.ts';

export interface BoardLaneViewProps {
  readonly lane: DrawnLane;
  readonly name: string;
  /** The tab of the view says already what its one list holds. */
  readonly isNamed: boolean;
  /** How many tasks a crewmate filed here and the captain has yet to open. */
  readonly fresh: number;
  /**
   * The id of the tile that Tab reaches. When it is undefined no tile matches, so each one gets a
   * tabIndex of -1.
   */
  readonly stop: string | undefined;
  readonly selected: string | null;
  readonly lit: string | null;
  readonly dragged: string | null;
  readonly isOver: boolean;
  /**
   * Handed only to the tile whose id is its taskId. The others get null, so a question on one tile
   * leaves their props as they were.
   */
  readonly pending: PendingMove | null;
  readonly acts: TileActs;
  readonly onTurn: (page: number) => void;
}

/** One page of a lane. */
export function BoardLaneView(props: BoardLaneViewProps) {
  const { lane, name, isNamed, fresh, stop, selected, lit, dragged, isOver, pending, acts, onTurn } = props;
  const heading = useId();
  // Counts from zero through the whole lane, not the page: with a size of 50, the third tile of
  // page 1 gets index 52.
  const start = lane.page.page * lane.size;
  return (
    <section
      className="board-lane"
      aria-labelledby={heading}
      data-board-lane={lane.key}
      data-board-drop={lane.lane}
      data-board-band={lane.isBand || undefined}
      data-board-over={isOver || undefined}
    >
      <h3 id={heading} className={isNamed ? 'board-lane-name' : 'board-unseen'}>
        <Label count={lane.tiles.length}>{name}</Label>
        {fresh > 0 && <span className="board-lane-new">{nowPanelBoardNew({ count: fresh })}</span>}
      </h3>
      {lane.tiles.length === 0 ? (
        <p className="board-lane-empty">{nowPanelBoardLaneEmpty()}</p>
      ) : (
        <ul className="board-tiles">
          {shownTiles(lane).map((tile, place) => {
            const { id } = tile.task;
            return (
              <Tile
                key={id}
                {...tile}
                index={start + place}
                isStop={id === stop}
                isSelected={id === selected}
                isLit={id === lit}
                isDragged={id === dragged}
                pending={pending?.taskId === id ? pending : null}
                acts={acts}
              />
            );
          })}
        </ul>
      )}
      {lane.page.pages > 1 && <Pager lane={lane} name={name} onTurn={onTurn} />}
    </section>
  );
}

interface PagerProps extends Pick<BoardLaneViewProps, 'lane' | 'name' | 'onTurn'> {}

/** At either end its button stays where it is, so that the focus does, too. */
function Pager({ lane: { page, size, tiles }, name, onTurn }: PagerProps) {
  // Counts from one, for reading. With a size of 50 and 60 tiles, page 1 reads 51 to 60, as the
  // end is cut to the number of tiles.
  const first = page.page * size + 1;
  const last = Math.min(first + size - 1, tiles.length);
  // A button marked aria-disabled can still be clicked, so the range is checked here: Previous on
  // page 0 asks for -1 and nothing is turned.
  const turn = (to: number) => to >= 0 && to < page.pages && onTurn(to);
  return (
    <nav className="board-pager">
      <Button
        size="sm"
        variant="ghost"
        aria-label={nowPanelBoardPreviousPage({ lane: name })}
        aria-disabled={page.page === 0}
        data-board-turn="previous"
        onClick={() => turn(page.page - 1)}
      >
        {nowPanelBoardPrevious()}
      </Button>
      <span className="board-pager-place">
        {nowPanelBoardPage({ from: formatNumber(first), to: formatNumber(last) })}
      </span>
      <Button
        size="sm"
        variant="ghost"
        aria-label={nowPanelBoardNextPage({ lane: name })}
        aria-disabled={page.page === page.pages - 1}
        data-board-turn="next"
        onClick={() => turn(page.page + 1)}
      >
        {nowPanelBoardNext()}
      </Button>
    </nav>
  );
}
