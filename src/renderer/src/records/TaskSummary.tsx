/*
 * Shows a floating summary of the task that the pointer rests on. The shell store says which task
 * is peeked; after a delay that task is copied into `shown`, and the box is drawn only while the
 * two are the same object. The task's detail is then read, drawn through a portal into a layer and
 * placed against the peeked box. Leaving that box clears the peek in the store, whereas Escape
 * clears only `shown`. The words of the summary are exported apart from the box, so they can be
 * drawn elsewhere too.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { placeAside, placeBeside } from '../design/core/placement.ts';
import { layerOf, motionToken, PinGlyph, TaskStatusMark } from '../design/index.ts';
import { takeEscape } from '../frameRealm/escapeInFrame.ts';
import type { PeekedTask } from '../state/peekSlice.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { TaskFactRows } from '../taskFacts/TaskFactRows.tsx';
import { useNow } from '../taskFacts/useNow.ts';
import { CrewRows } from './CrewRows.tsx';
import { useTaskDetail } from './useTaskDetail.ts';
import { useTaskFacts } from './useTaskFacts.ts';
import { useTaskStatus } from './useTaskStatus.ts';
import './TaskSummary.css';

/** The summary of the task whose key the pointer rests on. Escape closes it until the pointer rests there anew. */
export function TaskSummary() {
  const peeked = useShellStore((state) => state.peekedTask);
  const [shown, setShown] = useState<PeekedTask | null>(null);
  useEffect(() => {
    if (!peeked) return;
    // The delay is read from a style token for each peek. Leaving before it runs out clears the
    // timer, so a pointer that merely passes over shows nothing.
    const delay = motionToken(document.documentElement, '--delay-label');
    const timer = setTimeout(() => setShown(peeked), delay);
    return () => clearTimeout(timer);
  }, [peeked]);
  // Compared by identity: a new peek hides the old summary at once, although `shown` still holds
  // the old one until the delay has passed.
  const isShown = shown !== null && shown === peeked;
  useEffect(() => {
    if (!isShown) return;
    // Escape is taken only while a summary is shown, and the returned function gives it up again.
    // The timer effect depends on `peeked` alone, so clearing `shown` doesn't start it anew and
    // the summary stays closed.
    return takeEscape(() => {
      setShown(null);
      return true;
    });
  }, [isShown]);
  // A frame's script can say that the pointer rests in it. One that moves elsewhere in the window knows better.
  useEffect(() => {
    if (!peeked) return;
    const { top, right, bottom, left } = peeked.box;
    const follow = ({ clientX: x, clientY: y }: PointerEvent) => {
      // The edges count as inside: with `left` at 100, an x of 100 keeps the peek and 99 ends it.
      if (x < left || x > right || y < top || y > bottom) shellStore.getState().peekTask(null);
    };
    // Listening in the capture phase hears moves even where an element stops them from bubbling.
    // The removal must name `capture` too, or the listener would stay.
    addEventListener('pointermove', follow, { capture: true, passive: true });
    return () => removeEventListener('pointermove', follow, { capture: true });
  }, [peeked]);
  // Keyed by task, so moving to another task starts with fresh state instead of that of the last
  // one.
  return isShown && <PeekedSummary key={shown.taskId} peeked={shown} />;
}

function PeekedSummary({ peeked }: { readonly peeked: PeekedTask }) {
  const { detail } = useTaskDetail(peeked.taskId, true);
  // Nothing is drawn until the detail is there, so no empty box appears first.
  return detail && <SummaryBox detail={detail} box={peeked.box} isList={peeked.isList ?? false} />;
}

interface SummaryBoxProps extends Pick<PeekedTask, 'box' | 'isList'> {
  readonly detail: TaskDetail;
}

function SummaryBox({ detail, box, isList }: SummaryBoxProps) {
  const summary = useRef<HTMLElement>(null);
  // It may have grown since it was placed.
  useLayoutEffect(() => {
    // The dock's top edge is measured anew at each placing, and is undefined when there is no
    // dock.
    const dock = document.querySelector('[data-prompt-dock]')?.getBoundingClientRect().top;
    // A peek from a list is placed with `placeAside`, any other with `placeBeside`. This runs
    // before the browser paints, so the box isn't seen in its unplaced spot.
    if (summary.current) (isList ? placeAside : placeBeside)(summary.current, box, dock);
  });
  return createPortal(
    <aside ref={summary} className="task-summary" aria-label={detail.key} data-key-summary={detail.id}>
      <TaskSummaryWords detail={detail} />
    </aside>,
    layerOf(null),
  );
}

/** What a summary tells of a task, alike beside its key and beside its crewmate on the stage. */
export function TaskSummaryWords({ detail }: Pick<SummaryBoxProps, 'detail'>) {
  const { facts, project } = useTaskFacts(detail);
  const now = useNow();
  const reading = useTaskStatus(detail, now, 'summary');
  return (
    <>
      <header>
        <TaskStatusMark reading={reading} />
        <span>{reading.word}</span>
        <span className="task-summary-reason">{reading.reason}</span>
        <span className="task-summary-key">
          {detail.pinnedAt !== null && <PinGlyph pinned size={11} />}
          {detail.key}
        </span>
      </header>
      <p dir="auto">{detail.title}</p>
      <TaskFactRows
        facts={facts}
        now={now}
        plan="dots"
        project={project}
        rows={<CrewRows detail={detail} />}
      />
    </>
  );
}
