import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { bareToolName } from '../../tools/toolNames.ts';

/** Who wrote a conversation's file: the in-process runtime, or the person's Claude Code client. */
export type SessionDialect = 'pi' | 'claude';

export type SessionEntry = Readonly<Record<string, unknown>>;

export interface SessionFile {
  readonly dialect: SessionDialect;
  readonly sessionId: string | undefined;
  /** The whole file as written, an unfinished last line included. */
  readonly text: string;
  /** Every complete line, with the app's own tools under their own names. */
  readonly entries: readonly SessionEntry[];
}

/** The client's line, in the person's name, for a turn that was interrupted. */
export const CLIENT_INTERRUPT_NOTICE = '[Request interrupted by user]';
/** How the lines begin that the client writes in the person's name. Whoever shows what was said leaves them out. */
export const CLIENT_NOTICE =
  /^(?:\[Request interrupted by user|Caveat: The messages below were generated|<(?:command-(?:name|message)|local-command-\w+)>)/;

const ENDING = '.jsonl';
const SIDECAR_ENDING = '.served.jsonl';

/** The dialect that a file's first line tells; null for a line of no session, such as a torn one or a stamp. */
export function sessionDialect(line: string): SessionDialect | null {
  const type = parseEntry(line)?.type;
  if (typeof type !== 'string') return null;
  return type === 'session' ? 'pi' : 'claude';
}

/** Reads a conversation's file; nothing when its first line is no session's. */
// Waits for the reader of whole conversations.
export async function readSession(path: string): Promise<SessionFile | undefined> {
  const text = await readFile(path, 'utf8');
  const first = firstLineOf(text) ?? '';
  const dialect = sessionDialect(first);
  if (dialect === null) return undefined;
  const entries = text
    .split('\n')
    .slice(0, -1)
    .map(parseEntry)
    .filter((entry) => entry !== undefined);
  const id =
    dialect === 'pi'
      ? parseEntry(first)?.id
      : entries.find(({ sessionId }) => sessionId !== undefined)?.sessionId;
  return {
    dialect,
    sessionId: typeof id === 'string' ? id : undefined,
    text,
    entries: entries.map(withBareToolNames),
  };
}

/** The file of stamps that lies beside a session's. */
// Waits for the reader of whole conversations.
export function sidecarPathOf(path: string): string {
  return path.slice(0, -ENDING.length) + SIDECAR_ENDING;
}

/** The session files of a folder by name, without the stamps beside them; none when there is no folder. */
export async function sessionFilesIn(folder: string): Promise<readonly string[]> {
  const names = (await unlessMissing(readdir(folder))) ?? [];
  return names
    .filter((name) => name.endsWith(ENDING) && !name.endsWith(SIDECAR_ENDING))
    .toSorted()
    .map((name) => join(folder, name));
}

/** One line as its entry; nothing for a line that is torn or no object. */
export function parseEntry(line: string): SessionEntry | undefined {
  try {
    return recordOf(JSON.parse(line));
  } catch {
    return undefined;
  }
}

/** The blocks of an entry's message, as either dialect writes them. */
export function blocksOf(entry: SessionEntry): readonly SessionEntry[] {
  const content = recordOf(entry.message)?.content;
  return Array.isArray(content) ? content.map(recordOf).filter((block) => block !== undefined) : [];
}

export function recordOf(value: unknown): SessionEntry | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : undefined;
}

function withBareToolNames(entry: SessionEntry): SessionEntry {
  const message = recordOf(entry.message);
  if (message === undefined || !Array.isArray(message.content)) return entry;
  const content = message.content.map((block: unknown) => {
    const call = recordOf(block);
    const calls = call?.type === 'toolCall' || call?.type === 'tool_use';
    return calls && typeof call.name === 'string' ? { ...call, name: bareToolName(call.name) } : block;
  });
  return { ...entry, message: { ...message, content } };
}

function firstLineOf(text: string): string | undefined {
  return text.split('\n').find((line) => line.trim() !== '');
}
