import { type PanelProps, useRead } from '@ambrovex/contracts';
import { FeedLine } from '@ambrovex/ui';

/** What the crew and the app did lately. */
export default function Activity({ reads }: PanelProps) {
  const { value: lines = [] } = useRead(reads, 'feed.recent', {});
  return (
    <div data-activity>
      {lines.map(({ at, kind, text, taskKey }) => (
        <FeedLine key={`${at}|${kind}|${taskKey ?? ''}|${text}`} kind={kind} taskKey={taskKey}>
          {text}
        </FeedLine>
      ))}
    </div>
  );
}
