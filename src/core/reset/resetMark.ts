import { existsSync, readFileSync, rmSync } from 'node:fs';
import { z } from 'zod';
import { resetMarkUnreadable } from '../../shared/i18n/messages.ts';
import { RESET_OUTSIDE_KINDS, type ResetOutsideKind } from '../../shared/records/reset.ts';
import { writeOwnerOnlyFile } from '../common/ownerOnlyFile.ts';
import { resetMarkPath } from './resetMarkPath.ts';

const resetMarkSchema = z.object({
  /** The person confirmed; the data folder was put aside; it was deleted, and what lies outside remains. */
  stage: z.enum(['asked', 'moved', 'outside']),
  outside: z.array(z.enum(RESET_OUTSIDE_KINDS)),
  /** What the app's stores in the system's keyring are called. The name can follow from a folder that is gone by then. */
  stores: z.array(z.string()).default([]),
  /** Where the data folder is put. It is known before anything lies there. */
  aside: z.string().optional(),
  /** The starts that could not delete it. */
  failedStarts: z.int().default(0),
});
export type ResetMark = z.infer<typeof resetMarkSchema>;

/** A reset that the person has just confirmed. */
export function askedResetMark(
  outside: readonly ResetOutsideKind[],
  stores: readonly string[] = [],
): ResetMark {
  return { stage: 'asked', outside: [...outside], stores: [...stores], failedStarts: 0 };
}

export function writeResetMark(dataFolder: string, mark: ResetMark): void {
  writeOwnerOnlyFile(resetMarkPath(dataFolder), `${JSON.stringify(mark)}\n`);
}

/** Nothing where no reset is under way. A mark that can't be read throws: nobody may guess what it asks for. */
export function readResetMark(dataFolder: string): ResetMark | undefined {
  const file = resetMarkPath(dataFolder);
  if (!existsSync(file)) return undefined;
  const text = readFileSync(file, 'utf8');
  try {
    return resetMarkSchema.parse(JSON.parse(text));
  } catch (cause) {
    throw new Error(resetMarkUnreadable({ file }), { cause });
  }
}

export function removeResetMark(dataFolder: string): void {
  rmSync(resetMarkPath(dataFolder), { force: true });
}
