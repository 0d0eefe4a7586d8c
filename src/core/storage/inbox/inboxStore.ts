import type { SQLInputValue } from 'node:sqlite';
import type { ServedOrigin } from '../../../shared/records/servedOrigin.ts';
import type { OnceWake, WakeBody } from '../../wakes/wake.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { numberColumn, optionalNumber, optionalText, textColumn } from '../columns.ts';
import { OutsideWordsStore } from '../outsideWordsStore.ts';
import { prepared } from '../statements.ts';
import {
  type CardLine,
  type CrewRequest,
  type CrewResponse,
  CrewResponses,
  type RequestOrigin,
  type SavedCrewResponse,
} from './crewResponses.ts';
import { envelopeOf, type InboxRow, readInboxRow, type WakeEnvelope } from './inboxRow.ts';
import { SERVICE_RECIPIENTS, STEERWRIGHT_RECIPIENT, SUPERVISION_RECIPIENT } from './recipients.ts';
import { contentHash, keepContentHashes, newestContentHash } from './repeats.ts';
import { INBOX_GRACE_MS, inboxBackoffMs, STUCK_REFUSAL_LIMIT } from './retryLadder.ts';

export interface ProviderFailure {
  readonly notBefore?: number | undefined;
  /** The words in which the request itself was refused. */
  readonly refusal?: string | undefined;
  /** The same request can't pass as things are: its lane is stuck at once. */
  readonly isLasting?: boolean | undefined;
}

const LISTED = 'id IN (SELECT value FROM json_each(:ids))';
/** On its way: no turn holds the row, and it isn't set aside. */
const WAITING = 'delivered_at IS NULL AND escalated_at IS NULL';
/** Leaves flight without having spent the attempt. */
const ATTEMPT_GIVEN_BACK = 'attempts = max(attempts - (delivered_at IS NOT NULL), 0), delivered_at = NULL';
/** That the lane's reader was stopped. Kept among what was told about its task, and forgotten with it. */
const PAUSED = 'paused';
/** When an attempt that was given back is due again. A clock that was set back makes its beginning one of the future. */
const AFTER_GRACE = `min(delivered_at, :now) + ${INBOX_GRACE_MS}`;

/**
 * The lanes of wakes and steers, one for each recipient. A row stays until a turn has taken it in: whoever serves a
 * lane reads what is due, marks it delivered, and then acknowledges it or gives it back for the reason it has. Nothing
 * else removes a row but a task's end and the retirement of a kind.
 */
export class InboxStore {
  readonly #db: AppDatabase;
  readonly #now: () => number;
  readonly #responses: CrewResponses;
  readonly #outsideReads: OutsideWordsStore;
  readonly #queueListeners = new Set<(row: InboxRow) => void>();
  readonly #changeListeners = new Set<() => void>();
  /** Counts the writes, and up to which of them the listeners heard: the writes of one transaction are one change. */
  #writes = 0;
  #told = 0;

  constructor(db: AppDatabase, now: () => number = Date.now) {
    this.#db = db;
    this.#now = now;
    this.#responses = new CrewResponses(db, this, now);
    this.#outsideReads = new OutsideWordsStore(db);
  }

  /** Queues an act, such as a steer, a brief or the captain's words: it is never taken for a repeat. */
  enqueue(recipient: string, body: WakeBody, ref?: string, origin?: ServedOrigin): number {
    const envelope = envelopeOf(body);
    return this.#insert(recipient, envelope, contentHash(envelope, origin, ref), ref, origin);
  }

  /** Queues news; answers null for what the lane's newest wake about the matter says already. */
  enqueueWake(recipient: string, wake: WakeBody, origin: ServedOrigin, ref?: string): number | null {
    const once = typeof wake === 'string' ? undefined : wake.once;
    const envelope = envelopeOf(wake);
    const hash = contentHash(envelope, origin, ref);
    return this.#db.transaction(() => {
      if (once !== undefined && this.woken(ref ?? '', once)) return null;
      if (newestContentHash(this.#db, recipient, ref, this.#now()) === hash) return null;
      if (once !== undefined) this.#keepOnce(ref ?? '', once);
      return this.#insert(recipient, envelope, hash, ref, origin);
    });
  }

  /** Queues news that nobody would tell again, such as a job's end: later, if the record can't take it now. */
  enqueueNews(recipient: string, wake: WakeBody, origin: ServedOrigin, ref?: string): void {
    this.#db.writeSoon(() => void this.enqueueWake(recipient, wake, origin, ref));
  }

  /** Queues a steer of the host's and keeps that its fact was told; whoever sends it asks `woken` first. */
  enqueueSteerOnce(taskId: string, wake: OnceWake): number {
    return this.#db.transaction(() => {
      this.#keepOnce(taskId, wake.once);
      return this.enqueue(taskId, wake, taskId);
    });
  }

  /** Queues one row that tells of several tasks, and keeps for each that its fact was told. */
  enqueueAbout(
    recipient: string,
    body: WakeBody,
    told: readonly { readonly taskId: string; readonly once: string }[],
    ref: string,
    origin: ServedOrigin,
  ): number {
    return this.#db.transaction(() => {
      for (const { taskId, once } of told) this.#keepOnce(taskId, once);
      return this.enqueue(recipient, body, ref, origin);
    });
  }

  /** Whether the fact of this name was told about this matter; what is about no task has the empty ref. */
  woken(ref: string, once: string): boolean {
    return (
      prepared(this.#db, 'SELECT 1 FROM inbox_once WHERE ref = ? AND once = ?').get(ref, once) !== undefined
    );
  }

  /** The names of all that was told about this matter, as far as they begin so. */
  told(ref: string, prefix: string): readonly string[] {
    const sql = 'SELECT once FROM inbox_once WHERE ref = ? AND substr(once, 1, ?) = ?';
    return prepared(this.#db, sql)
      .all(ref, prefix.length, prefix)
      .map(({ once }) => String(once));
  }

  /** The lane's reader was stopped: whatever lies there waits, also over a restart, until somebody speaks to it. */
  pause(taskId: string): void {
    this.#db.writeSoon(() => this.#keepOnce(taskId, PAUSED));
  }

  resume(taskId: string): void {
    if (!this.isPaused(taskId)) return;
    const sql = 'DELETE FROM inbox_once WHERE ref = ? AND once = ?';
    this.#db.writeSoon(() => void prepared(this.#db, sql).run(taskId, PAUSED));
  }

  isPaused(taskId: string): boolean {
    return this.woken(taskId, PAUSED);
  }

  /**
   * Puts other words in the place of a row's, as when more came to what it tells. Answers false, and changes nothing, once a
   * turn holds the row or has read it: then there is news for a row of its own.
   */
  rewrite(id: number, body: WakeBody): boolean {
    const row = this.get(id);
    if (row === undefined || row.deliveredAt !== undefined) return false;
    const envelope = envelopeOf(body);
    const sql = 'UPDATE inbox SET payload = :payload, content_hash = :hash WHERE id = :id';
    const hash = contentHash(envelope, row.origin, row.ref);
    return this.#write(sql, { id, payload: this.#payload(row.recipient, envelope), hash }) > 0;
  }

  /** Takes rows back that no turn holds. */
  takeBack(ids: readonly number[]): void {
    this.#write(`DELETE FROM inbox WHERE ${LISTED} AND delivered_at IS NULL`, { ids: JSON.stringify(ids) });
  }

  /** The rows that a turn could take now. Only a task's lane has a budget of attempts. */
  pending(recipient: string, now = this.#now(), maxAttempts = Infinity): readonly InboxRow[] {
    return this.#rows(
      `recipient = :recipient AND ${WAITING} AND attempts < :maxAttempts AND coalesce(next_attempt_at, 0) <= :now`,
      { recipient, now, maxAttempts },
    );
  }

  /** A turn begins with these rows, or takes them in while it runs. */
  markDelivered(ids: readonly number[]): void {
    this.#write(`UPDATE inbox SET delivered_at = :now, attempts = attempts + 1 WHERE ${LISTED}`, {
      ids: JSON.stringify(ids),
      now: this.#now(),
    });
  }

  inFlight(recipient: string): readonly InboxRow[] {
    return this.#rows('recipient = :recipient AND delivered_at IS NOT NULL', { recipient });
  }

  get(id: number): InboxRow | undefined {
    return this.#rows('id = :id', { id })[0];
  }

  /** The turn took the rows in. Nobody can take that back, so it is written later if the record can't take it now. */
  ack(ids: readonly number[]): void {
    const listed = JSON.stringify(ids);
    this.#db.writeSoon(() => {
      keepContentHashes(this.#db, listed, this.#now());
      this.#write(`DELETE FROM inbox WHERE ${LISTED}`, { ids: listed });
    });
  }

  /** The turn failed for a reason that counts against the rows: the attempt is spent. */
  release(ids: readonly number[]): void {
    this.#write(
      `UPDATE inbox SET next_attempt_at = ${AFTER_GRACE}, delivered_at = NULL
      WHERE ${LISTED} AND delivered_at IS NOT NULL`,
      { ids: JSON.stringify(ids), now: this.#now() },
    );
  }

  /**
   * The provider failed: no attempt is spent, and the rows wait longer with each failure, at least until `notBefore`.
   * Answers the highest counts among the rows: of failures, and of refusals in the same words, each in a row.
   */
  releaseAfterProviderFailure(
    ids: readonly number[],
    { notBefore = 0, refusal, isLasting = false }: ProviderFailure = {},
  ): { readonly failures: number; readonly refusals: number } {
    const now = this.#now();
    return this.#db.transaction(() => {
      const highest = { failures: 0, refusals: 0 };
      for (const row of this.#rows(LISTED, { ids: JSON.stringify(ids) })) {
        const failures = row.failures + 1;
        const repeated = refusal === row.refusal ? row.refusals : 0;
        const refusals =
          refusal === undefined ? 0 : Math.max(repeated + 1, isLasting ? STUCK_REFUSAL_LIMIT : 0);
        this.#write(
          `UPDATE inbox SET ${ATTEMPT_GIVEN_BACK}, failures = :failures,
            failing_since = coalesce(failing_since, :now), refusal = :refusal, refusals = :refusals,
            next_attempt_at = :next WHERE id = :id`,
          {
            id: row.id,
            failures,
            now,
            refusal: refusal ?? null,
            refusals,
            next: Math.max(now + inboxBackoffMs(failures), notBefore),
          },
        );
        highest.failures = Math.max(highest.failures, failures);
        highest.refusals = Math.max(highest.refusals, refusals);
      }
      return highest;
    });
  }

  /** The session took the rows, but its turn ended before it read them: they are due at once. */
  reparkUndelivered(ids: readonly number[]): void {
    this.#write(
      `UPDATE inbox SET ${ATTEMPT_GIVEN_BACK}, next_attempt_at = NULL
      WHERE ${LISTED} AND delivered_at IS NOT NULL`,
      { ids: JSON.stringify(ids) },
    );
  }

  /** A restart cut the turn short: the rows are due again, as if this home had been restarted. */
  cutShort(ids: readonly number[]): void {
    this.#write(
      `UPDATE inbox SET next_attempt_at = ${AFTER_GRACE}, cuts = cuts + 1, ${ATTEMPT_GIVEN_BACK}
      WHERE ${LISTED} AND delivered_at IS NOT NULL`,
      { ids: JSON.stringify(ids), now: this.#now() },
    );
  }

  /**
   * Gives back what the previous run's turns held, for the lanes' owners at the start; answers how many rows. Lanes
   * whose turns go on elsewhere are kept as they are.
   */
  resetInFlight(keptLanes: readonly string[] = []): number {
    return this.#write(
      `UPDATE inbox SET next_attempt_at = ${AFTER_GRACE}, cuts = cuts + 1, ${ATTEMPT_GIVEN_BACK}
      WHERE delivered_at IS NOT NULL AND recipient NOT IN (SELECT value FROM json_each(:keptLanes))`,
      { keptLanes: JSON.stringify(keptLanes), now: this.#now() },
    );
  }

  /** Moves rows to another lane, as if they had just been queued there; answers how many. */
  reassign(ids: readonly number[], recipient: string): number {
    return this.#write(
      `UPDATE inbox SET recipient = :recipient, attempts = 0, cuts = 0, failures = 0, failing_since = NULL,
        refusal = NULL, refusals = 0, next_attempt_at = NULL, delivered_at = NULL, escalated_at = NULL
      WHERE ${LISTED}`,
      { ids: JSON.stringify(ids), recipient },
    );
  }

  /** What will still be delivered, now or later. */
  deliverable(recipient: string, maxAttempts: number): readonly InboxRow[] {
    return this.#rows(`recipient = :recipient AND ${WAITING} AND attempts < :maxAttempts`, {
      recipient,
      maxAttempts,
    });
  }

  /** What has used up its attempts and waits to be set aside. */
  spent(recipient: string, maxAttempts: number): readonly InboxRow[] {
    return this.#rows(`recipient = :recipient AND ${WAITING} AND attempts >= :maxAttempts`, {
      recipient,
      maxAttempts,
    });
  }

  /** Sets a row aside: it stays on its lane and is never delivered again. */
  markEscalated(id: number): void {
    this.#write('UPDATE inbox SET escalated_at = :now WHERE id = :id', { id, now: this.#now() });
  }

  /** How often the provider failed the lane since it last answered, and since when. */
  outage(recipient: string): { readonly failures: number; readonly since: number | null } {
    const sql =
      'SELECT max(failures) AS failures, min(failing_since) AS since FROM inbox WHERE recipient = ?';
    const outage = prepared(this.#db, sql).get(recipient) ?? {};
    return {
      failures: optionalNumber(outage, 'failures') ?? 0,
      since: optionalNumber(outage, 'since') ?? null,
    };
  }

  /** The provider answered: what backed off is due now. */
  endOutage(recipient: string): void {
    this.#write(
      `UPDATE inbox SET failures = 0, failing_since = NULL, next_attempt_at = :now
      WHERE recipient = :recipient AND failures > 0`,
      { recipient, now: this.#now() },
    );
  }

  /** The lane's provider serves again: what backed off is tried now, and fails from now on if it does. */
  retryNow(recipient: string): void {
    this.#write(
      `UPDATE inbox SET failures = 1, failing_since = :now, next_attempt_at = :now
      WHERE recipient = :recipient AND failures > 0 AND delivered_at IS NULL`,
      { recipient, now: this.#now() },
    );
  }

  /** The words in which the provider refuses the lane, and how many times in a row; null and 0 when it doesn't. */
  stuck(recipient: string): { readonly refusal: string | null; readonly refusals: number } {
    const sql = `SELECT refusal, refusals FROM inbox WHERE recipient = ? AND refusals > 0 AND escalated_at IS NULL
      ORDER BY refusals DESC LIMIT 1`;
    const row = prepared(this.#db, sql).get(recipient);
    if (row === undefined) return { refusal: null, refusals: 0 };
    return { refusal: optionalText(row, 'refusal') ?? null, refusals: numberColumn(row, 'refusals') };
  }

  /** Every row of a lane that no turn holds, those set aside included. */
  allFor(recipient: string): readonly InboxRow[] {
    return this.#rows('recipient = :recipient AND delivered_at IS NULL', { recipient });
  }

  /** Whether something about this matter is still on its way to the lane's reader. */
  holdsUndelivered(recipient: string, ref: string): boolean {
    const sql = `SELECT 1 FROM inbox WHERE recipient = ? AND ref = ? AND ${WAITING} LIMIT 1`;
    return prepared(this.#db, sql).get(recipient, ref) !== undefined;
  }

  recipientsWithRows(): readonly string[] {
    const rows = prepared(this.#db, 'SELECT DISTINCT recipient FROM inbox ORDER BY recipient').all();
    return rows.map((row) => textColumn(row, 'recipient'));
  }

  /** Whether a service reads the lane, and no task's crewmate. */
  isServiceRecipient(recipient: string): boolean {
    return SERVICE_RECIPIENTS.has(recipient);
  }

  /** Takes what was queued about one matter off a lane, as if it had never been queued. */
  withdraw(recipient: string, ref: string): void {
    this.#write('DELETE FROM inbox WHERE recipient = :recipient AND ref = :ref', { recipient, ref });
  }

  deleteFor(recipient: string): void {
    this.#write('DELETE FROM inbox WHERE recipient = :recipient', { recipient });
  }

  /**
   * Forgets a task that closes: its lane, what waits about it elsewhere, and what was told about it, so that a task
   * started again hears everything again. What a turn elsewhere already reads is that turn's, and the captain's own
   * words stay. Wakes that the close itself raises are queued after this.
   */
  purgeTask(taskId: string): void {
    this.#db.transaction(() => {
      this.#write(
        `DELETE FROM inbox WHERE recipient = :taskId
          OR (ref = :taskId AND delivered_at IS NULL AND origin IS NOT 'captain')`,
        { taskId },
      );
      prepared(this.#db, 'DELETE FROM inbox_once WHERE ref = ?').run(taskId);
      prepared(this.#db, 'DELETE FROM inbox_acknowledged WHERE recipient = :taskId OR ref = :taskId').run({
        taskId,
      });
    });
  }

  /** Groups writes: the listeners hear of all of them once, when they are kept. */
  transaction<T>(work: () => T): T {
    return this.#db.transaction(work);
  }

  /** Hears each row queued through this store, as soon as it is kept. */
  onEnqueue(listener: (row: InboxRow) => void): () => void {
    this.#queueListeners.add(listener);
    return () => this.#queueListeners.delete(listener);
  }

  /** Hears, a moment later, each change of the lanes made through this store. */
  onChange(listener: () => void): () => void {
    this.#changeListeners.add(listener);
    return () => this.#changeListeners.delete(listener);
  }

  /** Puts a question of the steerwright's to a task's crewmate; `inboxId` is the row that carries it. */
  requestResponse(
    taskId: string,
    question: string,
    origin: RequestOrigin,
  ): { readonly request: CrewRequest; readonly inboxId: number } {
    return this.#responses.request(taskId, question, origin);
  }

  /**
   * Keeps what the crewmate of `taskId` answers, and tells the steerwright. The same response named again answers the
   * saved one and tells nobody.
   */
  submitResponse(response: CrewResponse, taskId: string, text: string, line?: CardLine): SavedCrewResponse {
    return this.#responses.submit(response, taskId, text, line);
  }

  /** Whether the steerwright still waits for the answer to its question. */
  awaitsResponse(requestId: string): boolean {
    return this.#responses.awaits(requestId);
  }

  /** The steerwright no longer waits for an answer. */
  cancelResponse(requestId: string): void {
    this.#responses.cancel(requestId);
  }

  /** Takes back what the steerwright asked a task's crewmate. Answers how many it was, and how many the crewmate had read. */
  withdrawQuestions(taskId: string): { readonly asked: number; readonly read: number } {
    return this.#db.transaction(() => {
      const awaited = this.#responses.awaitedFrom(taskId);
      const waiting = new Set(this.allFor(taskId).map(({ id }) => id));
      const unread = awaited.filter(({ inboxId }) => waiting.has(inboxId));
      for (const { id } of awaited) this.cancelResponse(id);
      this.takeBack(unread.map(({ inboxId }) => inboxId));
      return { asked: awaited.length, read: awaited.length - unread.length };
    });
  }

  #insert(
    recipient: string,
    envelope: WakeEnvelope,
    hash: string,
    ref: string | undefined,
    origin: ServedOrigin | undefined,
  ): number {
    // `all` runs the statement to its end, where a commit that fails throws; `get` would leave that unheard.
    const [row] = prepared(
      this.#db,
      `INSERT INTO inbox (recipient, payload, created_at, ref, content_hash, origin)
      VALUES (?, ?, ?, ?, ?, ?) RETURNING *`,
    ).all(recipient, this.#payload(recipient, envelope), this.#now(), ref ?? null, hash, origin ?? null);
    if (row === undefined) throw new Error(`No row was queued for ${recipient}`);
    const queued = readInboxRow(row);
    for (const listener of this.#queueListeners) this.#db.afterCommit(() => listener(queued));
    this.#changed();
    return queued.id;
  }

  /** Words from outside that a reader hands on have to go from this one's conversation too. */
  #payload(recipient: string, envelope: WakeEnvelope): string {
    const payload = JSON.stringify(envelope);
    const isAgent = recipient === STEERWRIGHT_RECIPIENT || !SERVICE_RECIPIENTS.has(recipient);
    if (isAgent) this.#outsideReads.noteTold(recipient, payload);
    return payload;
  }

  #keepOnce(ref: string, once: string): void {
    const sql = 'INSERT OR IGNORE INTO inbox_once (ref, once, at) VALUES (?, ?, ?)';
    prepared(this.#db, sql).run(ref, once, this.#now());
  }

  #rows(condition: string, values: Record<string, SQLInputValue>): readonly InboxRow[] {
    const rows = prepared(this.#db, `SELECT * FROM inbox WHERE ${condition} ORDER BY id`).all(values);
    return rows.map(readInboxRow);
  }

  #write(sql: string, values: Record<string, SQLInputValue>): number {
    const changes = Number(prepared(this.#db, sql).run(values).changes);
    if (changes > 0) this.#changed();
    return changes;
  }

  #changed(): void {
    this.#writes += 1;
    this.#db.afterCommit(() => {
      if (this.#told === this.#writes) return;
      this.#told = this.#writes;
      for (const listener of this.#changeListeners) {
        queueMicrotask(() => {
          if (this.#changeListeners.has(listener)) listener();
        });
      }
    });
  }
}

/** The core's inbox at its start. What the retired lane still holds goes to the steerwright, whoever had it in hand. */
export function openInbox(db: AppDatabase, now: () => number): InboxStore {
  const inbox = new InboxStore(db, now);
  const left = [...inbox.allFor(SUPERVISION_RECIPIENT), ...inbox.inFlight(SUPERVISION_RECIPIENT)];
  inbox.reassign(
    left.map(({ id }) => id),
    STEERWRIGHT_RECIPIENT,
  );
  return inbox;
}
