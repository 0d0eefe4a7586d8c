import { excerpt } from '../../../shared/common/cutText.ts';
import { formatDurationShort } from '../../../shared/common/duration.ts';
import type { InboxRow } from '../../storage/inbox/inboxRow.ts';
import type { InboxStore } from '../../storage/inbox/inboxStore.ts';
import { replyWordsSpan } from '../../wakes/crewmate.ts';
import { renderWake } from '../../wakes/renderWake.ts';

/** What of a waiting message a refusal quotes. */
const QUOTE_LIMIT = 200;

/** The messages to a crewmate that it never took in; what was set aside as undeliverable is none any more. */
export function waitingGuidance(
  inbox: Pick<InboxStore, 'allFor' | 'inFlight'>,
  taskId: string,
): readonly InboxRow[] {
  return [...inbox.allFor(taskId), ...inbox.inFlight(taskId)].filter(
    ({ ref, escalatedAt, facts }) => ref === taskId && escalatedAt === undefined && isSaid(facts?.kind),
  );
}

/** A message as a refusal names it, so that a close can drop it by its id. */
export function waitingLine(row: InboxRow, now: number): string {
  const { id, createdAt, deliveredAt } = row;
  const served = renderWake(row);
  const own = replyWordsSpan(row);
  const words = excerpt(own ? served.slice(own.from, own.to) : served, QUOTE_LIMIT);
  const queued = `message ${id}, queued ${formatDurationShort(now - createdAt)} ago`;
  return deliveredAt === undefined
    ? `${queued} and not delivered yet: "${words}"`
    : `${queued} and handed to a turn that never finished with it: "${words}"`;
}

/** News that the work itself brings its crewmate, and what only sets it going, is nobody's guidance. */
const UNSAID: ReadonlySet<string | undefined> = new Set([
  'job-exit',
  'job-lost',
  'check-back-due',
  'idle-nudge',
]);

function isSaid(kind: string | undefined): boolean {
  return !UNSAID.has(kind);
}
