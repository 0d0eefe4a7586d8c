/*
 * Subscribes to the knowledge uses of one task and lists them in a fold, where a press opens the
 * entry at the revision that was used, not merely by its id. Nothing is drawn until a first value
 * arrives, and an unavailable read shows its reason in place of the list.
 */
import { useEffect, useState } from 'react';
import { recordKnowledgeUsed } from '../../../shared/i18n/messages.ts';
import type { KnowledgeUses } from '../../../shared/records/knowledgeUses.ts';
import { Disclosure } from '../design/index.ts';
import { openKnowledge } from '../knowledge/openKnowledge.ts';
import { appReadExecutor } from '../reads/appReadExecutor.ts';

/** What the task's work went by, each as it read then. */
export function RecordKnowledge({ taskId }: { readonly taskId: string }) {
  const [read, setRead] = useState<KnowledgeUses>();
  // What `subscribe` returns is handed back to React as the cleanup, so the old subscription ends
  // when `taskId` changes or the component goes away. An error leaves the last value standing.
  useEffect(
    () =>
      appReadExecutor().subscribe(
        'knowledge.uses',
        { task: taskId },
        { onValue: setRead, onError: () => {} },
      ),
    [taskId],
  );
  if (read === undefined) return null;
  if (read.state === 'unavailable') return <p className="record-quiet">{read.reason}</p>;
  if (read.total === 0) return null;
  return (
    <div data-record-knowledge>
      <Disclosure label={recordKnowledgeUsed()} count={read.total}>
        {read.uses.map(({ id, revision, title }) => (
          <button
            key={`${id}@${revision}`}
            type="button"
            className="record-part-row"
            onClick={() => openKnowledge({ entry: id, revision })}
          >
            <span className="record-part-title" dir="auto">
              {title}
            </span>
            <span className="record-part-key">{id}</span>
          </button>
        ))}
      </Disclosure>
    </div>
  );
}
