import { type RefObject, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { FOLLOW_MS } from '../../../shared/stage/summaryStep.ts';
import { layerOf, motionToken } from '../design/index.ts';
import { TaskSummaryWords } from '../records/TaskSummary.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';
import { placeSummary } from './placeSummary.ts';

export interface CrewSummaryProps {
  readonly taskId: string;
  readonly isLeaving: boolean;
  /** The crewmate's place on the page. */
  readonly mark: Readonly<RefObject<HTMLElement | null>>;
}

/** How a crewmate's task stands, beside the crewmate that is pointed at. Absent until the task was read. */
export function CrewSummary({ taskId, ...rest }: CrewSummaryProps) {
  const { detail } = useTaskDetail(taskId, true);
  return detail && <Summary detail={detail} {...rest} />;
}

/** Where the last summary stood: one that follows closely moves over from there. */
let last: { readonly box: DOMRect; readonly at: number } | undefined;

interface SummaryProps extends Omit<CrewSummaryProps, 'taskId'> {
  readonly detail: TaskDetail;
}

function Summary({ detail, isLeaving, mark }: SummaryProps) {
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    let frame = 0;
    // Its crewmate goes on, if slowly, and its words may change.
    const follow = () => {
      if (mark.current) placeSummary(element, mark.current);
      frame = requestAnimationFrame(follow);
    };
    follow();
    if (last && performance.now() - last.at < FOLLOW_MS) moveFrom(element, last.box);
    return () => {
      cancelAnimationFrame(frame);
      last = { box: element.getBoundingClientRect(), at: performance.now() };
    };
  }, [mark]);
  return createPortal(
    <div
      ref={panel}
      className="task-summary crew-summary"
      role="status"
      data-crew-summary={detail.id}
      data-leaving={isLeaving || undefined}
    >
      <TaskSummaryWords detail={detail} />
    </div>,
    layerOf(null),
  );
}

function moveFrom(element: HTMLElement, from: DOMRect): void {
  const duration = motionToken(element, '--dur-quick');
  if (duration === 0) return;
  const to = element.getBoundingClientRect();
  const zoom = element.currentCSSZoom;
  const way = `translate(${(from.left - to.left) / zoom}px, ${(from.top - to.top) / zoom}px)`;
  element.animate({ transform: [way, 'none'], opacity: [1, 1] }, { duration, easing: 'ease-out' });
}
