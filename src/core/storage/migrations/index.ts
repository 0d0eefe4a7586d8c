import { absentChecks } from './absentChecks.ts';
import { activityTasks } from './activityTasks.ts';
import { answersAndTags } from './answersAndTags.ts';
import { besideTasks } from './besideTasks.ts';
import { cancellations } from './cancellations.ts';
import { changesAndIndexes } from './changesAndIndexes.ts';
import { closingsAndAsks } from './closingsAndAsks.ts';
import { conversationOrder } from './conversationOrder.ts';
import { disclosures } from './disclosures.ts';
import { evidence } from './evidence.ts';
import { filings } from './filings.ts';
import { firstRecord } from './firstRecord.ts';
import { graphAndLanes } from './graphAndLanes.ts';
import { heldByRules } from './heldByRules.ts';
import { holds } from './holds.ts';
import type { Migration } from './migration.ts';
import { outsideWords } from './outsideWords.ts';
import { placedWork } from './placedWork.ts';
import { plugins } from './plugins.ts';
import { reviewedChanges } from './reviewedChanges.ts';
import { subRecords } from './subRecords.ts';
import { taskRecord } from './taskRecord.ts';
import { wakesAndConversations } from './wakesAndConversations.ts';

export {
  CARD_CONTRIBUTIONS_VERSION,
  CREW_RESPONSE_VERSION,
  INTERIM_ANSWERS_VERSION,
  TASK_PIN_VERSION,
  TOOL_REPETITION_VERSION,
} from './answersAndTags.ts';
export {
  CAPTAIN_TEXT_VERSION,
  CHANGES_VERSION,
  HOUSEKEEPING_INDEXES_MIGRATION_VERSION,
  REVIEW_EDGES_VERSION,
} from './changesAndIndexes.ts';
export { addColumn } from './migration.ts';
export { SUB_RECORDS_VERSION, TASK_POLICIES_VERSION, TASK_RECORD_RETIREMENT_VERSION } from './subRecords.ts';
export { TASK_RECORD_VERSION } from './taskRecord.ts';

/** Every step of the saved record in order. New steps go into a file of their own at the end. */
export const MIGRATIONS: readonly Migration[] = [
  ...firstRecord,
  ...taskRecord,
  ...graphAndLanes,
  ...evidence,
  ...wakesAndConversations,
  ...answersAndTags,
  ...besideTasks,
  ...subRecords,
  ...changesAndIndexes,
  ...closingsAndAsks,
  ...activityTasks,
  ...conversationOrder,
  ...cancellations,
  ...filings,
  ...holds,
  ...reviewedChanges,
  ...absentChecks,
  ...disclosures,
  ...plugins,
  ...heldByRules,
  ...placedWork,
  ...outsideWords,
];

/** The number of the newest step, which is what a file this build wrote holds last in its ledger. */
export const DATABASE_VERSION = MIGRATIONS.length;
