import { feedRelativeAge, type PanelPoint } from '@ambrovex/contracts';
import { stepOfKey } from '@ambrovex/ui';
import { type KeyboardEvent, useCallback, useEffect, useState } from 'react';
import { FeedRow } from './FeedRow.tsx';
import { feedKeysOf, focusedKeyOf, linesInFocus, type NamedTask, type PanelFeedLine } from './feedRows.ts';
import { useFeedScroll } from './useFeedScroll.ts';

const MINUTE_MS = 60_000;

export interface FeedProps {
  readonly lines: readonly PanelFeedLine[];
  readonly tasks: readonly NamedTask[];
  readonly litTaskId: string | null;
  readonly point: PanelPoint;
  /** Rises whenever the keyboard is brought here. */
  readonly focus: number;
}

/** The lines of Activity, the newest at the end. A push draws only what changed. */
export function Feed({ lines, tasks, litTaskId, point, focus }: FeedProps) {
  const { feed, onScroll } = useFeedScroll(lines);
  const now = useMinutes();
  const taskOf = useCallback((key: string) => tasks.find((task) => task.key === key)?.id ?? null, [tasks]);
  const focusedKey = focusedKeyOf(tasks, litTaskId);
  const inFocus = linesInFocus(lines, focusedKey);
  const keys = feedKeysOf(lines);
  // The whole feed is one stop of the keyboard: the row that had it last, or the newest.
  const [visited, setVisited] = useState<string>();
  const stop = visited !== undefined && keys.includes(visited) ? visited : keys.at(-1);
  useEffect(() => {
    if (focus > 0) feed.current?.querySelector<HTMLElement>(':scope > [tabindex="0"]')?.focus();
  }, [focus, feed]);
  const walk = (event: KeyboardEvent<HTMLElement>) => {
    const step = event.shiftKey ? undefined : stepOfKey(event);
    if (!step) return;
    event.preventDefault();
    const place = keys.indexOf(stop ?? '');
    const last = keys.length - 1;
    const next = { first: 0, last, next: Math.min(place + 1, last), previous: Math.max(place - 1, 0) }[step];
    const row = event.currentTarget.children[next];
    if (row instanceof HTMLElement) row.focus();
  };
  return (
    <ul ref={feed} data-activity="" onScroll={onScroll} onKeyDown={walk}>
      {lines.map((line, place) => (
        <FeedRow
          key={keys[place]}
          name={keys[place] ?? ''}
          isStop={keys[place] === stop}
          onVisit={setVisited}
          line={line}
          age={feedRelativeAge(line.at, now)}
          isInFocus={inFocus.has(line)}
          litTaskId={namesTask(line, focusedKey) ? litTaskId : null}
          taskOf={taskOf}
          point={point}
        />
      ))}
    </ul>
  );
}

/** Only a line that names the task is drawn again when it is pointed at. */
function namesTask({ text, taskKey }: PanelFeedLine, key: string | undefined): boolean {
  return key !== undefined && (taskKey === key || text.includes(key));
}

/** The time, told anew each minute. */
function useMinutes(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const clock = setInterval(() => setNow(Date.now()), MINUTE_MS);
    return () => clearInterval(clock);
  }, []);
  return now;
}
