import { type FileHandle, open, stat } from 'node:fs/promises';
import type { TaskRecord } from '../../../shared/records/task.ts';
import { conversationOf } from '../../../shared/records/taskSession.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import type { ToolCall, ToolResult } from '../../session/records/completedCalls.ts';
import { readSessionDelta } from '../../session/records/sessionDelta.ts';
import { parseEntry, sessionFilesIn } from '../../session/records/sessionFile.ts';
import { type StoryLine, storyOf } from './sessionStory.ts';

/** What follows one another in a conversation, as much as is read at a time. */
export interface SessionStretch {
  readonly conversation: string;
  readonly lines: readonly StoryLine[];
}

/** Up to where a conversation was read. */
export interface ReadPlace {
  readonly offset: number;
  /** The bytes right before it, by which a file is known again. */
  readonly before: string;
}
export type ReadPlaces = Map<string, ReadPlace>;

/** What was read of a conversation stands there no longer: it was cleaned, or copied anew. */
export class ConversationRewrittenError extends Error {
  override readonly name = 'ConversationRewrittenError';
}

export interface KeptSessionsOptions {
  /** Where a task's conversations are kept. */
  readonly folderOf: (taskId: string) => string;
  /** The file that a client of the person's writes for a task. It is further along than the copy of it while it works. */
  readonly currentSession?: (task: TaskRecord) => string | undefined;
}

export interface CalledTool {
  readonly call: ToolCall;
  readonly result?: ToolResult;
}

/** More than the end that most lines have in common. */
const KNOWN_BY_BYTES = 400;

/** Names a call among all that a task's crewmate made. */
export function callRef(conversation: string, { callId }: Pick<ToolCall, 'callId'>): string {
  return `${conversation}/${callId}`;
}

/** The conversations that were kept of the crew, as their runtimes wrote them down. */
export class KeptSessions {
  readonly #options: KeptSessionsOptions;
  readonly #begun = new Map<string, number>();

  constructor(options: KeptSessionsOptions) {
    this.#options = options;
  }

  /**
   * Everything that a task's conversations tell, the earliest first. A line that is still being written is left out. With
   * the places of an earlier read it goes on from there, and moves them along. Throws `ConversationRewrittenError` where
   * one of them is no place any more.
   */
  async *read(
    task: TaskRecord,
    places: ReadPlaces = new Map(),
  ): AsyncGenerator<SessionStretch, void, undefined> {
    for (const path of await this.filesOf(task)) {
      const conversation = conversationOf(path);
      for await (const { lines, place } of linesOf(path, places.get(conversation))) {
        places.set(conversation, place);
        yield { conversation, lines: lines.flatMap(toldBy) };
      }
    }
  }

  /** A call by its reference, with its result once it has one; nothing when its conversation is gone. */
  async call(task: TaskRecord, ref: string): Promise<CalledTool | undefined> {
    let call: ToolCall | undefined;
    for await (const { conversation, lines } of this.read(task)) {
      for (const line of lines) {
        if (line.kind === 'call' && callRef(conversation, line.call) === ref) call = line.call;
        if (line.kind === 'result' && call && callRef(conversation, line.result) === ref) {
          return { call, result: line.result };
        }
      }
    }
    return call && { call };
  }

  /** The files of a task's conversations, the earliest first. */
  async filesOf(task: TaskRecord): Promise<readonly string[]> {
    const kept = await sessionFilesIn(this.#options.folderOf(task.id));
    const running = this.#options.currentSession?.(task);
    const files = running === undefined ? kept : await withRunning(kept, running);
    if (files.length < 2) return files;
    const begun = await Promise.all(files.map(async (path) => ({ path, at: await this.#beginningOf(path) })));
    return begun.toSorted((one, other) => one.at - other.at).map(({ path }) => path);
  }

  async #beginningOf(path: string): Promise<number> {
    const known = this.#begun.get(path);
    if (known !== undefined) return known;
    for await (const { lines } of linesOf(path)) {
      const dated = lines.flatMap(toldBy).find(({ at }) => at !== undefined);
      if (dated?.at === undefined) continue;
      this.#begun.set(path, dated.at);
      return dated.at;
    }
    return Number.POSITIVE_INFINITY;
  }
}

function toldBy(line: string): readonly StoryLine[] {
  return storyOf(parseEntry(line) ?? {});
}

async function withRunning(kept: readonly string[], running: string): Promise<readonly string[]> {
  const copy = kept.find((path) => conversationOf(path) === conversationOf(running));
  if (copy === undefined) return [...kept, running];
  const isFurther = (await sizeOf(running)) > (await sizeOf(copy));
  return isFurther ? kept.map((path) => (path === copy ? running : path)) : kept;
}

async function sizeOf(path: string): Promise<number> {
  return (await unlessMissing(stat(path)))?.size ?? 0;
}

/** A conversation's whole lines, piece by piece, so that nothing else waits for a long one. */
export async function* linesOf(
  path: string,
  from: Partial<ReadPlace> = {},
): AsyncGenerator<{ readonly lines: readonly string[]; readonly place: ReadPlace }, void, undefined> {
  const file = await unlessMissing(open(path, 'r'));
  if (file === undefined) return;
  try {
    let { offset = 0 } = from;
    if (from.before !== undefined && from.before !== (await bytesBefore(file, offset))) {
      throw new ConversationRewrittenError(path);
    }
    for (;;) {
      const delta = await readSessionDelta(file, offset);
      if (delta.lines.length === 0) return;
      offset = delta.offset;
      yield { lines: delta.lines, place: { offset, before: await bytesBefore(file, offset) } };
    }
  } finally {
    await file.close();
  }
}

async function bytesBefore(file: FileHandle, offset: number): Promise<string> {
  const length = Math.min(offset, KNOWN_BY_BYTES);
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, offset - length);
  return buffer.toString('latin1', 0, bytesRead);
}
