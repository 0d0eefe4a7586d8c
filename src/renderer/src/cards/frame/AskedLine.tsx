/*
 * Reads where a task came from, anew for another `taskId`, and draws it as a label, the words and
 * the time. Nothing is drawn until a line has been read.
 */
import { useEffect, useState } from 'react';
import { formatTime } from '../../../../shared/i18n/language.ts';
import type { TaskOriginLine } from '../../../../shared/records/taskOrigin.ts';
import { askedLabel, askedText } from '../../../../shared/taskWords/askedWords.ts';
import { ignored } from '../../common/ignored.ts';
import { AskedWords } from '../../taskFacts/AskedWords.tsx';
import { LinkedWords } from '../../taskFacts/TaskLinks.tsx';
import './AskedLine.css';

/** What the captain asked or chose that led to a card's task. */
export function AskedLine({ taskId }: { readonly taskId: string }) {
  const [line, setLine] = useState<TaskOriginLine | null>(null);
  useEffect(() => {
    // Belongs to one run of the effect. An answer for an earlier task that comes late finds it
    // false and can't replace the line of the newer task.
    let isHeard = true;
    ambrovex.tasks.origin(taskId).then((read) => isHeard && setLine(read), ignored);
    return () => {
      isHeard = false;
    };
  }, [taskId]);
  if (!line) return null;
  const text = askedText(line);
  // These two kinds keep their place for words even when the text is empty; another kind without
  // text shows just its label and time.
  const isMessage = line.kind === 'asked' || line.kind === 'said';
  return (
    <div className="asked-line" data-asked={line.kind}>
      <span className="asked-line-label" dir="auto">
        <LinkedWords text={askedLabel(line)} />
      </span>
      {(isMessage || text !== '') && <AskedWords text={text} />}
      <time dateTime={new Date(line.at).toISOString()}>{formatTime(line.at)}</time>
    </div>
  );
}
