/**
 * The rows that a partial index holds, each in one text that the index and its readers share: SQLite uses
 * such an index only where a query's condition says exactly the same. Columns are unqualified, so a reader
 * takes them in a query over that one table or view. A change of a text needs a migration that makes its
 * index again.
 */

/** `tasks`: work that goes on. Every read that is repeated asks for these rows alone. */
export const LIVE_TASK = "status IN ('open', 'active')";

/** `tasks`: rows that lack what every task must have. */
export const MISSING_INVARIANTS = 'key IS NULL OR project_id IS NULL OR updated_at IS NULL';

/**
 * `tasks`: every row, said so that only the reads of every task's status and close take the index made for
 * them, and joins go on seeking live rows.
 */
export const EVERY_STATUS = "typeof(status) = 'text'";

/** `tasks`: pinned to the top of the Tasks panel. */
export const PINNED_TASK = 'pinned_at IS NOT NULL';

/** `task_executions`: a start was asked for and isn't confirmed. */
export const START_UNDER_WAY = 'start_attempt IS NOT NULL';

/** `task_executions`: the task's working copy is on the disk. */
export const WORKING_COPY_PRESENT = "workspace_state = 'present'";

/** `task_events`: what a long timeline may fold. Journals, and what was said and decided, stay word for word. */
export const COMPACTION_CANDIDATE = `kind NOT IN ('decided', 'steered', 'interrupted', 'report', 'card_resolved', 'briefed')
  AND CASE WHEN json_valid(data_json) THEN json_extract(data_json, '$.journal') IS NOT 1 ELSE 1 END`;

/** `task_events`: a candidate that no other task's timeline reads. */
export const COMPACTABLE = `${COMPACTION_CANDIDATE}
  AND NOT EXISTS (SELECT 1 FROM task_event_concerns WHERE event_id = task_events.id)`;

/** `task_events`: a captain's message reached the task; `ref` names the message. */
export const ASK_EVENT = "kind = 'ask'";

/** `task_events`: what became of the task at a restart. */
export const RESTART_EVENT =
  "CASE WHEN json_valid(data_json) THEN json_type(data_json, '$.restartOutcome') END IS NOT NULL";

/** `task_events`: the captain's own words to a crewmate. */
export const CAPTAIN_STEER = "kind = 'steered' AND actor = 'captain'";

/** `cards`: on the stack, shown or held back. */
export const OPEN_CARD = 'resolved_at IS NULL';

/** `cards`: left the stack. */
export const RESOLVED_CARD = 'resolved_at IS NOT NULL';

/** `captain_asks`: the turn that reads the message hasn't ended. */
export const OPEN_ASK = "turn_state = 'open'";

/** `captain_asks`: no answer to the message was accepted yet. */
export const UNENDED_ASK = "accepted_at IS NULL AND delivery NOT IN ('unresolved', 'legacy')";

/** `decisions`: a captain's message was judged a correction worth keeping. */
export const CORRECTION = "kind = 'correction'";
