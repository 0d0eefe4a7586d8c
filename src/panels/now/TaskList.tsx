import {
  nowPanelEmpty,
  nowPanelGroups,
  nowPanelNoMatch,
  nowPanelNoTags,
  nowPanelRefused,
  type PanelProps,
} from '@ambrovex/contracts';
import { Empty, focusWithRing } from '@ambrovex/ui';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { drawnGroupsOf, isGroupOpen, type ListLook } from './drawnGroups.ts';
import { GroupView } from './GroupView.tsx';
import { nowNavItems, nowNavMove } from './listNav.ts';
import { barWords, partsStatusOf, segmentsOf } from './parts.ts';
import { type OpenRowMenu, RowMenu } from './RowMenu.tsx';
import { startMoveOf } from './startMove.ts';
import { TaskFilters } from './TaskFilters.tsx';
import type { RowActs } from './TaskRowView.tsx';
import { isPinned, type PanelTaskBoard, type PanelTaskRow } from './taskBoard.ts';
import { projectChipsOf, tagChipsOf } from './taskChips.ts';
import { useAsks } from './useAsks.ts';
import { useListFocus } from './useListFocus.ts';
import { useOlderWork } from './useOlderWork.ts';
import { usePeek } from './usePeek.ts';
import { useReach } from './useReach.ts';
import { useSaid } from './useSaid.ts';
import { useSteady } from './useSteady.ts';
import { COLLAPSE_ALL_ASK, EXPAND_ALL_ASK } from './words.ts';

export interface TaskListProps
  extends Pick<PanelProps, 'reads' | 'point' | 'tasks' | 'view' | 'asks' | 'focus'> {
  readonly board: PanelTaskBoard;
  readonly look: ListLook;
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

  const projectId = view.focusedProjectId;
  const tags = useMemo(() => tagChipsOf(board, { query, projectId }), [board, query, projectId]);
  // A tag that went, or another project's, hides nothing.
  const chosenTag = tags.some((chip) => chip.tag === tag) ? tag : null;
  const filter = useMemo(() => ({ query, projectId, tag: chosenTag }), [query, projectId, chosenTag]);
  const older = useOlderWork(reads, query);
  const groups = useMemo(() => drawnGroupsOf(board, older, filter, look), [board, older, filter, look]);
  const stops = useMemo(() => nowNavItems(groups), [groups]);
  const parts = useMemo(() => Map.groupBy(board.tasks, ({ parentId }) => parentId), [board]);
  const peek = usePeek(point, groups);
  const keyboard = useListFocus(list, stops);
  const reach = useReach(filters);

  const find = (place: string) => {
    setFinding(true);
    reach(place);
  };
  const stopFinding = () => {
    setFinding(false);
    setQuery('');
    setTag(null);
    keyboard.to(keyboard.stop);
  };
  const toFirstRow = () => keyboard.to(stops.find(({ taskId }) => taskId !== undefined)?.key);
  const foldAll = (folded: readonly string[]) => onLook((now) => ({ ...now, folded }));
  const answered = async (asked: Promise<unknown>, task: PanelTaskRow) => {
    say(undefined);
    const refused = await asked.then(
      (answer) => (Object(answer).ok === false ? String(Object(answer).text ?? '') : undefined),
      (error) => (error instanceof Error ? error.message : String(error)),
    );
    if (refused !== undefined) say(nowPanelRefused({ task: task.key, why: refused }));
  };

  const acts = useSteady<RowActs>({
    open({ id, key, waitingCardId }) {
      peek.letGo();
      // A card that was put aside and belongs to no task has no record.
      void (key === '' && waitingCardId !== null ? point.showCard(waitingCardId) : point.openTask(id));
    },
    start(task) {
      const move = startMoveOf(task);
      if (move) void answered(tasks.run(task.id, move), task);
    },
    pin: (task) => void answered(tasks.pin(task.id, !isPinned(task)), task),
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
      if (task.key !== '') setMenu({ task, at });
    },
    rest: peek.rest,
  });
  const toggle = (group: string) =>
    onLook((now) => ({ ...now, open: { ...now.open, [group]: !isGroupOpen(now, group as never) } }));

  useAsks(
    { asks },
    {
      find: () => find('[data-now-query]'),
      [COLLAPSE_ALL_ASK]: () =>
        foldAll(board.tasks.filter(({ children }) => children.total > 0).map(({ id }) => id)),
      [EXPAND_ALL_ASK]: () => foldAll([]),
      'group-tasks': () => {
        if (tags.length === 0) say(nowPanelNoTags());
        else onLook((now) => ({ ...now, byTag: !now.byTag }));
      },
      'filter-by-tag': () =>
        tags.length === 0 ? say(nowPanelNoTags()) : find('[data-now-tags] [tabindex="0"]'),
    },
  );
  useFocusAsk(focus, () => keyboard.to(keyboard.stop));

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
          if (peek.letGo()) return;
          if (query !== '') setQuery('');
          else stopFinding();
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
        onKeyDown={pressed}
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

  function pressed(event: KeyboardEvent<HTMLElement>) {
    const { target, altKey, ctrlKey, metaKey, shiftKey } = event;
    if (!(target instanceof HTMLElement) || altKey || ctrlKey || metaKey || shiftKey) return;
    const { key } = mirrored(event);
    const item = target.closest('[data-now-item]');
    const row = item?.querySelector<HTMLElement>('[data-now-row]');
    const controls = [...(item?.querySelectorAll<HTMLElement>('[data-now-controls] > button') ?? [])];
    const control = controls.indexOf(target);
    const taken = () => {
      event.preventDefault();
      event.stopPropagation();
    };
    if (control >= 0 && /^(?:Arrow(?:Left|Right)|Escape)$/.test(key)) {
      taken();
      const next =
        key === 'ArrowRight' ? controls[control + 1] : key === 'ArrowLeft' && controls[control - 1];
      if (next || key !== 'ArrowRight') focusWithRing(next || row || target);
      return;
    }
    if (key === 'Escape') {
      if (peek.letGo()) taken();
      else if (isFinding) {
        taken();
        stopFinding();
      }
      return;
    }
    const from = (row ?? target).dataset.nowNav ?? '';
    if (key === ' ' && target === row) {
      taken();
      const task = board.tasks.find(({ id }) => id === row.dataset.nowRow);
      const { left, top, bottom } = row.getBoundingClientRect();
      if (task) acts.menu(task, { x: left + 24, y: bottom, top });
      return;
    }
    const move = nowNavMove(stops, from, key);
    if (!move) return;
    taken();
    if (move.kind === 'focus') keyboard.to(move.key);
    else if (move.kind === 'controls') {
      const [first] = controls;
      if (first) focusWithRing(first);
    } else if (move.stop.taskId === undefined) toggle(move.stop.group);
    else acts.fold(move.stop.taskId);
  }
}

/** The key as it reads from left to right. */
function mirrored({ key, currentTarget }: KeyboardEvent<HTMLElement>): { readonly key: string } {
  if (getComputedStyle(currentTarget).direction !== 'rtl') return { key };
  return { key: { ArrowLeft: 'ArrowRight', ArrowRight: 'ArrowLeft' }[key] ?? key };
}

/** Follows the captain's keyboard into the panel. */
function useFocusAsk(focus: number, take: () => void): void {
  const heard = useRef(0);
  useEffect(() => {
    if (focus === heard.current) return;
    heard.current = focus;
    take();
  });
}
