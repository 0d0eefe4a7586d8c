import { callsIn, resultsIn, type ToolCall, type ToolResult } from '../../session/records/completedCalls.ts';
import { blocksOf, CLIENT_NOTICE, recordOf, type SessionEntry } from '../../session/records/sessionFile.ts';

/** One thing that an entry of a conversation tells, whichever runtime wrote it. */
export type StoryLine = {
  readonly id: string;
  /** Nothing where the entry names no time. */
  readonly at?: number;
} & (
  | { readonly kind: 'prompt' | 'said' | 'failed'; readonly text: string }
  | { readonly kind: 'call'; readonly call: ToolCall }
  | { readonly kind: 'result'; readonly result: ToolResult }
  /** What came before was shortened to fit. */
  | { readonly kind: 'shortened' }
);

type Told = StoryLine extends infer Line ? (Line extends StoryLine ? Omit<Line, 'id' | 'at'> : never) : never;

const UNNAMED_FAILURE = 'The turn failed.';

/** What an entry tells, in order. What the client writes in the person's name, or for itself, is left out. */
export function storyOf(entry: SessionEntry): readonly StoryLine[] {
  const { uuid, id = uuid, timestamp } = entry;
  const at = typeof timestamp === 'string' ? Date.parse(timestamp) : Number.NaN;
  return toldIn(entry).map((told, index) => ({
    id: index === 0 ? String(id) : `${id}.${index}`,
    ...(Number.isFinite(at) && { at }),
    ...told,
  }));
}

function toldIn(entry: SessionEntry): readonly Told[] {
  if (entry.isSidechain === true || entry.isMeta === true) return [];
  switch (entry.type) {
    case 'compaction':
      return [{ kind: 'shortened' }];
    case 'system':
      return entry.subtype === 'compact_boundary' ? [{ kind: 'shortened' }] : [];
    case 'attachment':
      return steerIn(recordOf(entry.attachment));
    case 'user':
    case 'assistant':
    case 'message':
      return messageIn(entry);
    default:
      return [];
  }
}

/** The client keeps what it was told in the middle of a turn apart from its prompts. */
function steerIn(attachment: SessionEntry | undefined): readonly Told[] {
  const { type, commandMode, prompt } = attachment ?? {};
  return type === 'queued_command' && commandMode === 'prompt' ? promptIn(textOf(prompt)) : [];
}

function messageIn(entry: SessionEntry): readonly Told[] {
  const message = recordOf(entry.message);
  const text = textOf(message?.content);
  if (message?.role === 'assistant') {
    if (entry.isApiErrorMessage === true) return [{ kind: 'failed', text }];
    const said: readonly Told[] = text.trim() === '' ? [] : [{ kind: 'said', text }];
    const calls = callsIn(entry).map((call): Told => ({ kind: 'call', call }));
    return [...said, ...calls, ...failureIn(message)];
  }
  const results = resultsIn(entry).map((result): Told => ({ kind: 'result', result }));
  const isPrompt = message?.role === 'user' && entry.origin === undefined && entry.isCompactSummary !== true;
  return isPrompt ? [...results, ...promptIn(text)] : results;
}

function failureIn({ stopReason, errorMessage }: SessionEntry): readonly Told[] {
  if (stopReason !== 'error') return [];
  return [{ kind: 'failed', text: typeof errorMessage === 'string' ? errorMessage : UNNAMED_FAILURE }];
}

function promptIn(text: string): readonly Told[] {
  return text.trim() === '' || CLIENT_NOTICE.test(text) ? [] : [{ kind: 'prompt', text }];
}

/** The words of a message or of a result, without its pictures. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return blocksOf({ message: { content } })
    .flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : []))
    .join('\n\n');
}
