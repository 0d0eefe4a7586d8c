import { useLayoutEffect, useRef } from 'react';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { TaskSummaryWords } from '../records/TaskSummary.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';

/** How a crewmate's task stands, beside the crewmate that is pointed at. Absent until the task was read. */
export function CrewSummary({ taskId }: { readonly taskId: string }) {
  const { detail } = useTaskDetail(taskId, true);
  return detail && <Summary detail={detail} />;
}

/** The least room to the window's edge. */
const EDGE_PX = 12;

function Summary({ detail }: { readonly detail: TaskDetail }) {
  const panel = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const element = panel.current;
    if (element) keepInWindow(element);
  }, []);
  return (
    <div ref={panel} className="task-summary crew-summary" role="status" data-crew-summary={detail.id}>
      <TaskSummaryWords detail={detail} />
    </div>
  );
}

/** Stands on the side of its crewmate that leads away from the steerwright, unless the window ends there. */
function keepInWindow(element: HTMLElement): void {
  const middle = element.closest('.crew-marks')?.getBoundingClientRect();
  const mark = element.parentElement?.getBoundingClientRect();
  if (!middle || !mark) return;
  const { width, height } = element.getBoundingClientRect();
  const isRight = mark.left >= middle.left;
  const hasRoom = isRight
    ? mark.left + 2 * EDGE_PX + width + EDGE_PX < innerWidth
    : mark.left - 2 * EDGE_PX - width > EDGE_PX;
  element.dataset.side = isRight === hasRoom ? 'right' : 'left';
  const zoom = element.currentCSSZoom;
  const over = Math.max(0, EDGE_PX - (mark.top - height / 2));
  const under = Math.max(0, mark.top + height / 2 + EDGE_PX - innerHeight);
  element.style.setProperty('--crew-summary-shift', `${(over - under) / zoom}px`);
}
