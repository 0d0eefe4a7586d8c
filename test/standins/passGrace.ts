import { openDatabase } from '../../src/core/storage/database.ts';
import { INBOX_GRACE_MS } from '../../src/core/storage/inbox/retryLadder.ts';

/** What a turn held when its app died is served again only a while after that turn began. That while has passed then. */
export function passGrace(folder: string): void {
  const db = openDatabase(folder);
  db.prepare('UPDATE inbox SET delivered_at = delivered_at - ?').run(INBOX_GRACE_MS);
  db.close();
}
