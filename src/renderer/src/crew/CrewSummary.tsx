import { useLayoutEffect, useRef } from 'react';
import { crewAnotherTask, crewBlockedBy, crewReviewing } from '../../../shared/i18n/messages.ts';
import type { TaskDetail } from '../../../shared/records/taskDetail.ts';
import { RecordStatus } from '../records/RecordCard.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';
import { useTaskFacts } from '../records/useTaskFacts.ts';
import { useShellStore } from '../state/shell.ts';
import { Cell } from '../taskFacts/Cell.tsx';
import { TaskFactRows } from '../taskFacts/TaskFactRows.tsx';
import { useNow } from '../taskFacts/useNow.ts';

/** How a crewmate's task stands, beside the crewmate that is pointed at. Absent until the task was read. */
export function CrewSummary({ taskId }: { readonly taskId: string }) {
  const { detail } = useTaskDetail(taskId, true);
  return detail && <Summary detail={detail} />;
}

/** The least room to the window's edge. */
const EDGE_PX = 12;

function Summary({ detail }: { readonly detail: TaskDetail }) {
  const now = useNow();
  const panel = useRef<HTMLDivElement>(null);
  const { facts, project } = useTaskFacts(detail);
  const { reviewOf, blockedBy } = detail;
  const reviewed = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === reviewOf)?.key);
  useLayoutEffect(() => {
    const element = panel.current;
    if (element) keepInWindow(element);
  }, []);
  return (
    <div ref={panel} className="crew-summary" role="status" data-crew-summary={detail.id}>
      <div className="crew-summary-head">
        <RecordStatus detail={detail} isStarting={false} now={now} />
      </div>
      <strong dir="auto">{detail.title}</strong>
      <TaskFactRows
        facts={facts}
        now={now}
        plan="dots"
        project={project}
        cells={
          <>
            {reviewOf !== undefined && (
              <Cell label={crewReviewing()} fact="reviewing">
                {reviewed ?? crewAnotherTask()}
              </Cell>
            )}
            {blockedBy.length > 0 && (
              <Cell label={crewBlockedBy()} fact="blocked-by" title={blockedBy.join(', ')}>
                {blockedBy.join(', ')}
              </Cell>
            )}
          </>
        }
      />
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
