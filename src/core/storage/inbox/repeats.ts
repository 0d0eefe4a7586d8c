import type { ServedOrigin } from '../../../shared/records/servedOrigin.ts';
import { digestOf } from '../../common/digest.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { prepared } from '../statements.ts';
import type { WakeEnvelope } from './inboxRow.ts';

/** How long a wake that a turn took in still makes the same wake a repeat. */
export const INBOX_DEDUPE_WINDOW_MS = 10 * 60_000;

/** Two wakes are the same when who says them, what they are about and what they say is equal as data. */
export function contentHash(
  envelope: WakeEnvelope,
  origin: ServedOrigin | undefined,
  ref: string | undefined,
): string {
  return digestOf({ ...envelope, origin: origin ?? 'agent', ref });
}

/**
 * The digest of the newest wake on a lane about a matter, in whatever state its row is, or taken in not long ago. Only
 * that one makes the next a repeat: after another wake in between, the same words are news again.
 */
export function newestContentHash(
  db: AppDatabase,
  recipient: string,
  ref: string | undefined,
  now: number,
): unknown {
  const newest = prepared(
    db,
    `SELECT id, content_hash FROM inbox WHERE recipient = :recipient AND ref IS :ref
    UNION ALL
    SELECT inbox_id, content_hash FROM inbox_acknowledged
      WHERE recipient = :recipient AND ref = coalesce(:ref, '') AND at > :since AND at <= :now
    ORDER BY id DESC LIMIT 1`,
  ).get({ recipient, ref: ref ?? null, since: now - INBOX_DEDUPE_WINDOW_MS, now });
  return newest?.content_hash;
}

/** Keeps what the rows said beyond their acknowledgement, as long as it counts. */
export function keepContentHashes(db: AppDatabase, ids: string, now: number): void {
  prepared(db, 'DELETE FROM inbox_acknowledged WHERE at <= ?').run(now - INBOX_DEDUPE_WINDOW_MS);
  prepared(
    db,
    `INSERT INTO inbox_acknowledged (recipient, ref, inbox_id, content_hash, at)
    SELECT recipient, coalesce(ref, ''), id, coalesce(content_hash, ''), :now FROM inbox
      WHERE id IN (SELECT value FROM json_each(:ids))
    ON CONFLICT (recipient, ref) DO UPDATE
      SET inbox_id = excluded.inbox_id, content_hash = excluded.content_hash, at = excluded.at
      WHERE excluded.inbox_id > inbox_id`,
  ).run({ ids, now });
}
