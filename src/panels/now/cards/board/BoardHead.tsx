/*
 * Draws the count, the project and tag pills, the search field and the tabs of the views above the
 * tiles. It holds no state: `place` tells what is chosen, and each choice goes up through a
 * callback to the board, which stores it. What is counted depends on whether something is looked
 * for, because a search goes through all lanes and the plain board speaks of open work.
 */
import {
  formatNumber,
  nowPanelBoardCount,
  nowPanelBoardFind,
  nowPanelBoardFound,
  nowPanelBoardProjects,
  nowPanelBoardTags,
  nowPanelBoardViews,
  type PanelProps,
} from '@ambrovex/contracts';
import { ChoicePills, KeyCap, TabButton, TabRow, TextField } from '@ambrovex/ui';
import type { KeyboardEvent } from 'react';
import { isTask } from '../../taskBoard.ts';
import { tagChipsOf } from '../../taskChips.ts';
import { type BoardLane, type BoardRead, type BoardTiles, boardChipsOf, LANES } from './boardLanes.ts';
import { type Place, QUERY_MAX_CHARS } from './boardPlace.ts';
import { type BoardView, OPEN_LANES, offeredViews, viewCount, viewName } from './boardViews.ts';

/** The panel's commands that show a view, whose keys its tab tells. */
export const VIEW_COMMANDS: Readonly<Partial<Record<BoardView, string>>> = {
  board: 'board',
  backlog: 'board-backlog',
  landed: 'board-done',
  dropped: 'board-dropped',
  tags: 'board-tags',
};

/**
 * The pills know strings only, so this id stands for null, that is for no choice. It is mapped
 * both ways at the projects and at the tags, and no real id may be equal to it.
 */
const ALL = '';

export interface BoardHeadProps {
  readonly read: BoardRead;
  readonly tiles: BoardTiles;
  readonly place: Place;
  /**
   * Looked up by the command's name. A command without a key shows none on its tab.
   */
  readonly keys: PanelProps['keys'];
  /** The lane that a dragged tile is over. */
  readonly over: BoardLane | undefined;
  readonly onFind: (words: string) => void;
  readonly onProject: (projectId: string | null) => void;
  readonly onTag: (tagId: string | null) => void;
  readonly onView: (view: BoardView) => void;
  /** The keyboard goes from the head to the tiles. */
  readonly onDown: () => void;
}

/** What stays above the tiles: how many there are, which of them are shown, and the views. */
export function BoardHead(props: BoardHeadProps) {
  const { read, tiles, place, keys, over, onFind, onProject, onTag, onView, onDown } = props;
  const { query, projectId, tagId, view } = place;
  const projects = boardChipsOf(read);
  // The tags are offered in their own view only. They are made without the chosen tag, so all of
  // them stay to choose from.
  const tags = view === 'tags' ? tagChipsOf(read, { query, projectId }) : [];
  const isFinding = query.trim() !== '';
  const counted = (isFinding ? LANES : OPEN_LANES).flatMap((lane) => tiles.get(lane) ?? []);
  // Without words only real tasks count: of 5 open tiles with 2 that `isTask` turns down, 3 are
  // told. With words every tile counts, so the same 5 and 4 from the other lanes make 9.
  const count = isFinding ? counted.length : counted.filter(({ task }) => isTask(task)).length;
  const down = (event: KeyboardEvent) => {
    // During composition the arrow moves among the input method's suggestions and must not leave
    // the field.
    if (event.key !== 'ArrowDown' || event.nativeEvent.isComposing) return;
    // Keeps the arrow from moving the text cursor or scrolling as well.
    event.preventDefault();
    onDown();
  };
  return (
    <header className="board-head">
      <div className="board-filters">
        <span className="board-count">
          {isFinding ? nowPanelBoardFound({ count }) : nowPanelBoardCount({ count })}
        </span>
        {projects.length > 0 && (
          <ChoicePills
            label={nowPanelBoardProjects()}
            options={projects.map(({ id, label }) => ({ id: id ?? ALL, label }))}
            value={projectId ?? ALL}
            onChange={(id) => onProject(id === ALL ? null : id)}
          />
        )}
        <div className="board-find" data-board-find>
          <TextField
            size="sm"
            aria-label={nowPanelBoardFind()}
            placeholder={nowPanelBoardFind()}
            maxLength={QUERY_MAX_CHARS}
            value={query}
            onChange={({ target }) => onFind(target.value)}
            onKeyDown={down}
          />
        </div>
      </div>
      <TabRow label={nowPanelBoardViews()} onDown={onDown}>
        {offeredViews(read, place).map((each) => {
          // Not every view has a command, and the tab of one without it tells no key.
          const command = VIEW_COMMANDS[each];
          // While something is looked for, one more view needs the room.
          const key = command === undefined || isFinding ? undefined : keys[command];
          // A tab that stands for a lane carries its name in `data-board-drop`, so a tile can be
          // dropped on a lane that is not drawn. The board and the tags are not one lane and take
          // nothing. In the board's view the lane itself shows that a tile is over it, so the tab
          // does not.
          return (
            <TabButton
              key={each}
              label={viewName(each)}
              count={formatNumber(viewCount(each, tiles))}
              isShown={each === view}
              data-board-view-tab={each}
              data-board-drop={each === 'board' || each === 'tags' ? undefined : each}
              data-board-over={(over === each && view !== 'board') || undefined}
              onClick={() => onView(each)}
            >
              {key && <KeyCap size="sm">{key}</KeyCap>}
            </TabButton>
          );
        })}
      </TabRow>
      {tags.length > 0 && (
        <ChoicePills
          label={nowPanelBoardTags()}
          options={tags.map(({ tag, name, count: open }) => ({
            id: tag ?? ALL,
            label: open === undefined ? name : `${name} ${formatNumber(open)}`,
          }))}
          value={tagId ?? ALL}
          onChange={(id) => onTag(id === ALL ? null : id)}
        />
      )}
    </header>
  );
}
