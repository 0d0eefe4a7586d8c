/*
 * Holds what the list is searched by and which menu is open, and derives the rest on each change:
 * the board, the older work, the filter and the look give the groups, and the groups give the
 * stops that the keyboard walks. What a row, a key or a command of the panel asks for ends in the
 * same few functions. The look and the project belong to the parent and the view, so changes to
 * them go out through `onLook` and `point` and come back as props.
 */
import {
  nowPanelEmpty,
  nowPanelGroups,
  nowPanelNoMatch,
  nowPanelNoTags,
  type PanelProps,
} from '@ambrovex/contracts';
import { Empty } from '@ambrovex/ui';
import { useMemo, useRef, useState } from 'react';
import { drawnGroupsOf, isGroupOpen, type ListLook } from './drawnGroups.ts';
import { GroupView } from './GroupView.tsx';
import type { ListedGroupKey } from './listedGroups.ts';
import { listKeysOf } from './listKeys.ts';
import { nowNavItems } from './listNav.ts';
import { barWords, partsStatusOf, segmentsOf } from './parts.ts';
import { type OpenRowMenu, RowMenu } from './RowMenu.tsx';
import { TaskFilters } from './TaskFilters.tsx';
import type { RowActs } from './TaskRowView.tsx';
import { cardOf, type PanelTaskBoard } from './taskBoard.ts';
import { projectChipsOf, tagChipsOf } from './taskChips.ts';
import { useAsks, useFocusAsk } from './useAsks.ts';
import { useListFocus } from './useListFocus.ts';
import { useOlderWork } from './useOlderWork.ts';
import { usePeek } from './usePeek.ts';
import { useReach } from './useReach.ts';
import { useSaid } from './useSaid.ts';
import { useSteady } from './useSteady.ts';
import { useTaskMoves } from './useTaskMoves.ts';
import { COLLAPSE_ALL_ASK, EXPAND_ALL_ASK } from './words.ts';

export interface TaskListProps
  extends Pick<PanelProps, 'reads' | 'point' | 'tasks' | 'view' | 'asks' | 'focus'> {
  readonly board: PanelTaskBoard;
  readonly look: ListLook;
  /**
   * Takes a function from the present look to the next, so that two changes in a row build on each
   * other.
   */
  readonly onLook: (to: (look: ListLook) => ListLook) => void;
}

/** The work in its groups, with a search that stays away until somebody asks for it. */
export function TaskList({ board, look, onLook, reads, point, tasks, view, asks, focus }: TaskListProps) {
  const [isFinding, setFinding] = useState(false);
  const [query, setQuery] = useState('');
  const [tag, setTag] = useState<string | null>(null);
  const [menu, setMenu] = useState<OpenRowMenu | null>(null);
  const [said, say] = useSaid();
  const filters = useRef<HTMLElement>(null);
  const list = useRef<HTMLDivElement>(null);

  // The project is not kept here: choosing a chip calls `point.focusProject`, and the answer
  // arrives in `view`.
  const projectId = view.focusedProjectId;
  // The chips are made without the chosen tag, so that choosing one does not take the others away.
  const tags = useMemo(() => tagChipsOf(board, { query, projectId }), [board, query, projectId]);
  // A tag that went, or another project's, hides nothing.
  const chosenTag = tags.some((chip) => chip.tag === tag) ? tag : null;
  // The groups are worked out again whenever this object is a new one, hence the memo.
  const filter = useMemo(() => ({ query, projectId, tag: chosenTag }), [query, projectId, chosenTag]);
  const older = useOlderWork(reads, query);
  const groups = useMemo(() => drawnGroupsOf(board, older, filter, look), [board, older, filter, look]);
  const stops = useMemo(() => nowNavItems(groups), [groups]);
  // Gives each row its parts by the parent's id, without a walk through the whole board for every
  // bar.
  const parts = useMemo(() => Map.groupBy(board.tasks, ({ parentId }) => parentId), [board]);
  const peek = usePeek(point, groups);
  const keyboard = useListFocus(list, stops);
  const reach = useReach(filters);
  const reachRow = useReach(list);

  // The filters are still hidden at this moment, and a hidden element cannot take the focus. So
  // the selector is handed to `reach` and nothing is focused here.
  const find = (place: string) => {
    setFinding(true);
    reach(place);
  };
  // Hidden filters must not go on filtering, so words and tag are cleared as well. The project
  // stays, for it is not the search's own. After a key the focus would be lost with the hidden
  // field, so it goes to the row that Tab reaches.
  const stopFinding = (byKeyboard: boolean) => {
    setFinding(false);
    setQuery('');
    setTag(null);
    if (byKeyboard) reachRow('[tabindex="0"]');
  };
  // Stops without a task id are passed over. Where no task is listed, `keyboard.to` gets
  // undefined.
  const toFirstRow = () => keyboard.to(stops.find(({ taskId }) => taskId !== undefined)?.key);
  const foldAll = (folded: readonly string[]) => onLook((now) => ({ ...now, folded }));
  const moves = useTaskMoves(tasks, say);

  // `TaskRowView` is memoised, so this object has to stay the same between renders while its
  // functions see the newest board. A new one each time would draw every row again.
  const acts = useSteady<RowActs>({
    open(task) {
      peek.letGo();
      const cardId = cardOf(task);
      void (cardId === null ? point.openTask(task.id) : point.showCard(cardId));
    },
    ...moves,
    // With a and b folded and a gone from the board, folding c gives b and c. Folding b instead
    // only takes b out.
    fold: (taskId) =>
      onLook((now) => ({
        ...now,
        folded: now.folded.includes(taskId)
          ? now.folded.filter((id) => id !== taskId)
          : // What left the board needs no place here any more.
            [...now.folded.filter((id) => board.tasks.some((task) => task.id === id)), taskId],
      })),
    menu(task, at) {
      peek.letGo();
      // A task without a key gets no menu, though its peek has already been let go.
      if (task.key !== '') setMenu({ task, at });
    },
    rest: peek.rest,
  });
  const toggle = (group: ListedGroupKey) =>
    onLook((now) => ({ ...now, open: { ...now.open, [group]: !isGroupOpen(now, group) } }));
  const onKeyDown = listKeysOf({
    stops,
    to: keyboard.to,
    toggle,
    fold: acts.fold,
    // The keyboard knows only the id. If the task has left the board meanwhile, nothing opens.
    menu(taskId, at) {
      const task = board.tasks.find(({ id }) => id === taskId);
      if (task) acts.menu(task, at);
    },
    // One press leaves one thing, first the peek and then the search, and the answer tells whether
    // there was anything to leave. `isFinding` is still the value of this render, so it is true
    // right after `stopFinding` was called.
    leave() {
      if (peek.letGo()) return true;
      if (isFinding) stopFinding(true);
      return isFinding;
    },
  });

  useAsks(
    { asks },
    {
      find: () => find('[data-now-query]'),
      // Only tasks with parts are folded. The list is replaced as a whole, so earlier entries do
      // not survive.
      [COLLAPSE_ALL_ASK]: () =>
        foldAll(board.tasks.filter(({ children }) => children.total > 0).map(({ id }) => id)),
      [EXPAND_ALL_ASK]: () => foldAll([]),
      'group-tasks': () => {
        // Without tags there is nothing to group by, so the look stays as it is and the reason is
        // said.
        if (tags.length === 0) say(nowPanelNoTags());
        else onLook((now) => ({ ...now, byTag: !now.byTag }));
      },
      'filter-by-tag': () =>
        tags.length === 0 ? say(nowPanelNoTags()) : find('[data-now-tags] [tabindex="0"]'),
    },
  );
  useFocusAsk(focus, () => keyboard.to(keyboard.stop));

  // `RowMenu` attaches its blur listener again whenever `onClose` changes, so it should get a
  // function that stays the same.
  const close = useSteady({ menu: () => setMenu(null) });
  const isEmpty = groups.length === 0;
  return (
    <div data-now="">
      <TaskFilters
        ref={filters}
        filter={filter}
        projects={projectChipsOf(board)}
        tags={tags}
        isOpen={isFinding}
        onQuery={setQuery}
        onProject={(id) => void point.focusProject(id)}
        onTag={setTag}
        onDown={toFirstRow}
        onEscape={() => {
          // Escape in the filters goes in three steps: the peek, then the words, and only with an
          // empty field the search itself. In the rows, `leave` closes the search at once, words
          // or not.
          if (peek.letGo()) return;
          if (query !== '') setQuery('');
          else stopFinding(true);
        }}
        onClose={stopFinding}
      />
      {said !== undefined && (
        <p role="status" data-now-said="">
          {said}
        </p>
      )}
      {isEmpty && (
        <Empty>{query.trim() === '' ? nowPanelEmpty() : nowPanelNoMatch({ words: query.trim() })}</Empty>
      )}
      <div
        ref={list}
        role="tree"
        aria-label={nowPanelGroups()}
        data-now-groups=""
        onKeyDown={onKeyDown}
        onFocus={keyboard.onFocus}
        onBlur={keyboard.onBlur}
      >
        {groups.map((group) => (
          <GroupView
            key={group.group}
            group={group}
            stop={keyboard.stop}
            litTaskId={view.litTaskId}
            openTaskIds={view.openTaskIds}
            partsStatusOf={(task) => partsStatusOf(task, board.tasks)}
            barOf={(task) => barWords(segmentsOf(task, parts.get(task.id) ?? []))}
            acts={acts}
            onToggle={toggle}
          />
        ))}
      </div>
      <RowMenu menu={menu} acts={acts} point={point} onClose={close.menu} />
    </div>
  );
}
