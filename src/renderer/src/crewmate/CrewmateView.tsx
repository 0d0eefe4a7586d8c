/*
 * Shows a task's card with its head, title, tabs and conversation. The task comes from two places,
 * the detail that is read for it and its row on the board, and the detail wins once it is there.
 * Readiness is told by the conversation after its first read, or from here when the detail can't
 * be had.
 */
import { useEffect, useId } from 'react';
import { CARD_LEAVE } from '../../../shared/cards/leave.ts';
import { cardViewTask, recordLoading, recordUnreadable } from '../../../shared/i18n/messages.ts';
import { CardCorner } from '../cards/frame/CardCorner.tsx';
import type { HeldEntryViewProps } from '../cards/heldEntryViewProps.ts';
import { Badge } from '../design/index.ts';
import { RecordStatus } from '../records/RecordCard.tsx';
import { TaskCardTabs } from '../records/TaskCardTabs.tsx';
import { useTaskDetail } from '../records/useTaskDetail.ts';
import { shellStore, useShellStore } from '../state/shell.ts';
import { useNow } from '../taskFacts/useNow.ts';
import { CrewmateTab } from './CrewmateTab.tsx';
import '../cards/frame/ResponseCard.css';

type CrewmateViewProps = Pick<HeldEntryViewProps<'crewmate'>, 'entry' | 'isShown' | 'onReady'>;

/** A task's card on its Crewmate tab: the head stays as it is on the others, and the conversation scrolls by itself. */
export function CrewmateView({ entry: { crewmateTaskId: taskId }, isShown, onReady }: CrewmateViewProps) {
  const heading = useId();
  const { detail } = useTaskDetail(taskId, isShown);
  // Undefined while there is no board or the board doesn't hold the task; with no detail either,
  // the title alone says how the read stands.
  const row = useShellStore(({ board }) => board?.tasks.find(({ id }) => id === taskId));
  // What the board knows is there at once.
  const task = detail ?? row;
  const now = useNow();
  // `null` is a read that ended without a record, `undefined` one that still runs. Without a row,
  // `CrewmateTab` isn't mounted then, and nothing else would call `onReady`. With a row both may
  // call it, so it has to bear being called twice.
  useEffect(() => {
    if (detail === null) onReady();
  }, [detail, onReady]);
  return (
    <section className="response-card crewmate" aria-labelledby={heading} data-response-card="task">
      <header className="card-head">
        <Badge tone="info">{cardViewTask()}</Badge>
        <span className="card-meta" dir="auto">
          {detail && <RecordStatus detail={detail} isStarting={false} now={now} />}
        </span>
        <CardCorner leave={CARD_LEAVE.task} onLeave={() => shellStore.getState().closeTaskRecord(taskId)} />
      </header>
      <h2 id={heading} className="card-title" dir="auto" data-card-title>
        {task?.title ?? (detail === null ? recordUnreadable() : recordLoading())}
      </h2>
      <TaskCardTabs taskId={taskId} shown="crewmate" />
      {task && <CrewmateTab task={task} isShown={isShown} onReady={onReady} />}
    </section>
  );
}
