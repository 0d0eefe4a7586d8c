import { useEffect, useState } from 'react';
import { resourceUse } from '../../../shared/i18n/messages.ts';
import type { ReadResult } from '../../../shared/reads/readCatalog.ts';
import { taskResourceWords } from '../../../shared/words/resourceWords.ts';
import { appReadExecutor } from '../reads/appReadExecutor.ts';
import { Cell } from '../taskFacts/Cell.tsx';

/** What the task uses of its computer now. The computer is looked at only while this is drawn. */
export function RecordUse({ taskId }: { readonly taskId: string }) {
  const [read, setRead] = useState<ReadResult<'computers.resources'>>();
  useEffect(
    () =>
      appReadExecutor().subscribe(
        'computers.resources',
        {},
        // The catalogue declares what comes under that name.
        { onValue: (value) => setRead(Object(value)), onError: () => setRead({ computers: [] }) },
      ),
    [],
  );
  if (!read) return null;
  const { use, runs } = taskResourceWords(read, taskId);
  return (
    <Cell label={resourceUse()} fact="use">
      {[{ id: 'use', words: use }, ...runs].map(({ id, words }) => (
        <span key={id} className="record-use">
          {words}
        </span>
      ))}
    </Cell>
  );
}
