// Tells the app that begins now which commit runs, and what became of the last update.

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { ROOT } from './cloneMove.mjs';
import { FOLDER, LAST, status } from './starter.ts';

const lines = (await status).split('\n');
const commit = /^# branch\.oid ([0-9a-f]{40,64})$/m.exec(lines.join('\n'))?.[1];
const session = join(FOLDER, 'session.json');
// The version before may have left its own.
rmSync(session, { force: true });
// A copy that no git knows has no updates.
if (commit) {
  const edited = lines.some((line) => line !== '' && !line.startsWith('#'));
  const last: unknown = existsSync(LAST) ? JSON.parse(readFileSync(LAST, 'utf8')) : undefined;
  writeFileSync(session, JSON.stringify({ root: ROOT, commit, edited, last }));
}
