import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { MOVE_RECORD } from './dueMove.ts';

const moveRecordSchema = z.object({
  /** The staged copy was checked; it took its place; everything that names the older folder was rewritten. */
  state: z.enum(['verified', 'committed', 'done']),
  /** The older folder, by which the system's keyring goes on naming the keys of what was moved. */
  from: z.string().optional(),
  /** Where this app's own earlier work lies whole, when the person chose the older work. */
  setAside: z.string().optional(),
  /** The files outside the folder that the move rewrites, each with its text before. */
  outside: z.array(z.object({ path: z.string(), before: z.string() })).default([]),
});
export type MoveRecord = z.infer<typeof moveRecordSchema>;

/** Nothing where none was written, or none that can be read. */
export function readMoveRecord(folder: string): MoveRecord | undefined {
  try {
    return moveRecordSchema.parse(JSON.parse(readFileSync(join(folder, MOVE_RECORD), 'utf8')));
  } catch {
    return undefined;
  }
}

export function writeMoveRecord(folder: string, record: MoveRecord): void {
  writeOwnerOnlyFile(join(folder, MOVE_RECORD), `${JSON.stringify(record, null, 2)}\n`);
}
