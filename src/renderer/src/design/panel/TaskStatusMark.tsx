import type { ReactNode } from 'react';
import {
  type TaskMark,
  type TaskStatusReading,
  taskStatusLabel,
} from '../../../../shared/taskWords/taskPresentation.ts';
import './TaskStatusMark.css';

const SHAPES: Readonly<Record<TaskMark, ReactNode>> = {
  backlog: <circle cx="7" cy="7" r="5" strokeDasharray="1.6 2.3" />,
  queued: <circle cx="7" cy="7" r="5" />,
  working: (
    <>
      <circle cx="7" cy="7" r="5" opacity="0.35" />
      <path d="M7 2a5 5 0 0 1 5 5" />
    </>
  ),
  waiting: (
    <>
      <circle cx="7" cy="7" r="5" />
      <circle cx="7" cy="7" r="2" fill="currentColor" stroke="none" />
    </>
  ),
  idle: <path d="M5.2 4v6M8.8 4v6" />,
  interrupted: (
    <>
      <circle cx="7" cy="7" r="5" />
      <path d="M7 4.3v3.2M7 9.4v.2" />
    </>
  ),
  done: <path d="M3 7.4 5.8 10 11 4.4" />,
  dropped: <path d="M4 4l6 6M10 4l-6 6" />,
};

/** What working work waits for shows in its ring: dashes for checks, two arcs for a batch. */
const WAITS: Readonly<Record<NonNullable<TaskStatusReading['wait']>, ReactNode>> = {
  checks: <circle cx="7" cy="7" r="5" strokeDasharray="3.2 2" />,
  job: SHAPES.working,
  batch: (
    <>
      <path d="M3 4a5 5 0 0 1 8 0" />
      <path d="M3 10a5 5 0 0 0 8 0" />
    </>
  ),
};

/** How a task stands, as a small mark that says it in words to whoever can't see it. */
export function TaskStatusMark({ reading }: { readonly reading: TaskStatusReading }) {
  const { mark, wait } = reading;
  return (
    <svg
      className="task-status-mark"
      width="14"
      height="14"
      viewBox="0 0 14 14"
      role="img"
      aria-label={taskStatusLabel(reading)}
      data-task-mark={mark}
      data-task-wait={wait}
    >
      {wait ? WAITS[wait] : SHAPES[mark]}
    </svg>
  );
}
