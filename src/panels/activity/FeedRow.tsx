import {
  activityPanelDone,
  activityPanelNews,
  activityPanelProblem,
  activityPanelWarning,
  type PanelPoint,
} from '@ambrovex/contracts';
import { FeedLine, PanelTaskKeyText, type TaskKeyBox } from '@ambrovex/ui';
import { memo } from 'react';
import { type PanelFeedLine, semanticKind } from './feedRows.ts';

export interface FeedRowProps {
  readonly line: PanelFeedLine;
  readonly age: string;
  /** The line belongs to the task that something in the window points at. */
  readonly isInFocus: boolean;
  /** That task, where the line names it. */
  readonly litTaskId: string | null;
  readonly taskOf: (key: string) => string | null;
  readonly point: PanelPoint;
}

/** One line, drawn again only when something of its own changes. */
export const FeedRow = memo(function FeedRow({
  line,
  age,
  isInFocus,
  litTaskId,
  taskOf,
  point,
}: FeedRowProps) {
  const { kind, text, taskKey } = line;
  const linked = (words: string) => (
    <PanelTaskKeyText
      text={words}
      taskOf={taskOf}
      point={keyPointOf(point)}
      look="quiet"
      litTaskId={litTaskId}
    />
  );
  return (
    <li data-feed-line={kind} data-feed-lit={isInFocus ? '' : undefined}>
      <FeedLine
        kind={KIND_WORDS[kind]()}
        tone={semanticKind(kind)}
        time={age}
        taskKey={taskKey !== undefined && !text.includes(taskKey) && linked(taskKey)}
      >
        {linked(text)}
      </FeedLine>
    </li>
  );
});

const KIND_WORDS: Readonly<Record<PanelFeedLine['kind'], () => string>> = {
  info: activityPanelNews,
  ok: activityPanelDone,
  warn: activityPanelWarning,
  danger: activityPanelProblem,
};

/** What a key in running text does in the window. */
function keyPointOf(point: PanelPoint) {
  return {
    peekTask: (taskId: string, box: TaskKeyBox | null) =>
      point.peek(taskId, box && { getBoundingClientRect: () => box }),
    openRecord: (taskId: string) => point.openRecord(taskId),
  };
}
