// The process that runs the SQL of panels and cards, apart from the core.

import type { SqlRequest } from '../../shared/records/sql.ts';
import { answerReads } from '../common/answeringChild.ts';
import { SqlEngine } from './sqlEngine.ts';

answerReads<SqlRequest>((path) => {
  const engine = new SqlEngine(path);
  return (request) => engine.query(request);
});
