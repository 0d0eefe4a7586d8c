import {
  activityPanelDone,
  activityPanelNews,
  activityPanelProblem,
  activityPanelWarning,
  type PanelPoint,
} from '@ambrovex/contracts';
import { FeedLine, keyPointOf, PanelTaskKeyText } from '@ambrovex/ui';
import { type KeyboardEvent, type MouseEvent, memo, useLayoutEffect, useRef } from 'react';
import { type PanelFeedLine, semanticKind } from './feedRows.ts';

export interface FeedRowProps {
  readonly line: PanelFeedLine;
  readonly name: string;
  /** The keyboard comes to the feed here. */
  readonly isStop: boolean;
  readonly onVisit: (name: string) => void;
  readonly age: string;
  /** The line belongs to the task that something in the window points at. */
  readonly isInFocus: boolean;
  /** That task, where the line names it. */
  readonly litTaskId: string | null;
  readonly taskOf: (key: string) => string | null;
  readonly point: PanelPoint;
}

/** One line, drawn again only when something of its own changes. */
export const FeedRow = memo(function FeedRow(props: FeedRowProps) {
  const { line, name, isStop, onVisit, age, isInFocus, litTaskId, taskOf, point } = props;
  const { kind, text, taskKey } = line;
  const row = useRef<HTMLLIElement>(null);
  // Its keys are reached through the row, or the way past the feed would be hundreds of stops long.
  useLayoutEffect(() => {
    for (const key of row.current?.querySelectorAll('button') ?? []) key.tabIndex = -1;
  });
  const open = () => row.current?.querySelector('button')?.click();
  const press = ({ key, target }: KeyboardEvent<HTMLElement>) => {
    if (key === 'Enter' && target === row.current) open();
  };
  const click = ({ target }: MouseEvent<HTMLElement>) => {
    const isOwn = target instanceof Element && target.closest('button') !== null;
    // Who marks words wants to copy them.
    if (!isOwn && getSelection()?.isCollapsed !== false) open();
  };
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
    <li
      ref={row}
      tabIndex={isStop ? 0 : -1}
      data-feed-line={kind}
      data-feed-lit={isInFocus ? '' : undefined}
      onFocus={() => onVisit(name)}
      onClick={click}
      onKeyDown={press}
    >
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
