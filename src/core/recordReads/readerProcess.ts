// The process that sums and searches the whole record, apart from the core.

import { DatabaseSync } from 'node:sqlite';
import { answerReads } from '../common/answeringChild.ts';
import { RECORD_READS, type RecordRead } from './reads.ts';
import { registerTaskSearch } from './taskSearch.ts';

answerReads<RecordRead>((path) => {
  const db = new DatabaseSync(path, { readOnly: true, timeout: 5_000 });
  registerTaskSearch(db);
  return ({ read, input }) => Reflect.apply(RECORD_READS[read], undefined, [db, input]);
});
