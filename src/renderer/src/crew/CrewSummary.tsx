import { useLayoutEffect, useRef } from 'react';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { CREW_HOVER } from '../../../shared/stage/orbit/crewHover.ts';
import { FOLLOW_MS } from '../../../shared/stage/summaryStep.ts';
import { motionToken } from '../design/index.ts';
import { TaskSummaryWords } from '../records/TaskSummary.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';

export interface CrewSummaryProps {
  readonly taskId: string;
  readonly isLeaving: boolean;
}

/** How a crewmate's task stands, beside the crewmate that is pointed at. Absent until the task was read. */
export function CrewSummary({ taskId, isLeaving }: CrewSummaryProps) {
  const { detail } = useTaskDetail(taskId, true);
  return detail && <Summary detail={detail} isLeaving={isLeaving} />;
}

/** The least room to the window's edge. */
const EDGE_PX = 12;
/** Where the last summary stood: one that follows closely moves over from there. */
let last: { readonly box: DOMRect; readonly at: number } | undefined;

function Summary({ detail, isLeaving }: { readonly detail: TaskDetail; readonly isLeaving: boolean }) {
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = panel.current;
    if (!element) return;
    keepInWindow(element);
    if (last && performance.now() - last.at < FOLLOW_MS) moveFrom(element, last.box);
    return () => {
      last = { box: element.getBoundingClientRect(), at: performance.now() };
    };
  }, []);
  return (
    <div
      ref={panel}
      className="task-summary crew-summary"
      role="status"
      data-crew-summary={detail.id}
      data-leaving={isLeaving || undefined}
    >
      <TaskSummaryWords detail={detail} />
    </div>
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

/** Stands on the side of its crewmate that leads away from the steerwright, unless the window ends there. */
function keepInWindow(element: HTMLElement): void {
  const middle = element.closest('.crew-marks')?.getBoundingClientRect();
  const mark = element.parentElement?.getBoundingClientRect();
  if (!middle || !mark) return;
  const { width, height } = element.getBoundingClientRect();
  const zoom = element.currentCSSZoom;
  const glyph = Number.parseFloat(getComputedStyle(element).getPropertyValue('--glyph')) || 0;
  const away = (glyph / 2 + CREW_HOVER.bracketPadPx + CREW_HOVER.leadPx) * zoom;
  const isRight = mark.left >= middle.left;
  const hasRoom = isRight
    ? mark.left + away + width + EDGE_PX < innerWidth
    : mark.left - away - width > EDGE_PX;
  element.dataset.side = isRight === hasRoom ? 'right' : 'left';
  const over = Math.max(0, EDGE_PX - (mark.top - height / 2));
  const under = Math.max(0, mark.top + height / 2 + EDGE_PX - innerHeight);
  element.style.setProperty('--crew-summary-shift', `${(over - under) / zoom}px`);
}
