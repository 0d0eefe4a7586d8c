import { open } from 'node:fs/promises';
import { basename } from 'node:path';
import type { TaskRecord } from '../../shared/records/task.ts';
import { conversationOf } from '../../shared/records/taskSession.ts';
import { unlessMissing } from '../common/unlessMissing.ts';
import { sessionCompleteOffset } from '../session/records/sessionDelta.ts';
import type { SessionDialect } from '../session/records/sessionFile.ts';
import type { ReadSessions } from '../tasks/transcript/conversationReadings.ts';
import { type KeptSessions, linesOf } from '../tasks/transcript/keptSessions.ts';

/** Whose conversation is read: a task's, or the one that lies in this file. */
export type Observed = { readonly id: string } & (
  | { readonly task: TaskRecord }
  | { readonly file: string | undefined }
);

export interface ObservedLine {
  readonly dialect: SessionDialect;
  readonly text: string;
}

/** Of a longer conversation only its end is read. */
const READ_BYTES = 4 * 1024 * 1024;
/** The client names its files by the conversation's id alone. */
const CLIENT_FILE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.jsonl$/i;

/** The lines of conversations as their runtimes wrote them. */
export function observedLines(kept: Pick<KeptSessions, 'filesOf'>): ReadSessions<Observed, ObservedLine> {
  return {
    async *read(observed, places) {
      const files = 'task' in observed ? await kept.filesOf(observed.task) : [observed.file ?? []].flat();
      for (const path of files) {
        const conversation = conversationOf(path);
        const dialect = CLIENT_FILE.test(basename(path)) ? 'claude' : 'pi';
        const from = places.get(conversation) ?? { offset: await lateOffset(path) };
        for await (const { lines, place } of linesOf(path, from)) {
          places.set(conversation, place);
          yield { conversation, lines: lines.map((text) => ({ dialect, text })) };
        }
      }
    },
  };
}

async function lateOffset(path: string): Promise<number> {
  const file = await unlessMissing(open(path, 'r'));
  if (file === undefined) return 0;
  try {
    const { size } = await file.stat();
    return size <= READ_BYTES ? 0 : await sessionCompleteOffset(file, size - READ_BYTES);
  } finally {
    await file.close();
  }
}
