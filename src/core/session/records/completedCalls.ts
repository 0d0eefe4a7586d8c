import { bareToolName } from '../../tools/toolNames.ts';
import { blocksOf, recordOf, type SessionEntry } from './sessionFile.ts';

/** A tool call as its entry tells it. */
export interface ToolCall {
  readonly callId: string;
  readonly tool: string;
  readonly input: unknown;
}

/** What came back of one. */
export interface ToolResult {
  readonly callId: string;
  readonly content: unknown;
  readonly failed: boolean;
}

/** The calls that an assistant's entry makes, in either dialect. */
export function callsIn(entry: SessionEntry): readonly ToolCall[] {
  if (recordOf(entry.message)?.role !== 'assistant') return [];
  return blocksOf(entry).flatMap(({ type, id, name, input, arguments: args }) => {
    if (typeof id !== 'string' || typeof name !== 'string') return [];
    if (type === 'toolCall') return { callId: id, tool: bareToolName(name), input: args };
    return type === 'tool_use' ? { callId: id, tool: bareToolName(name), input } : [];
  });
}

/** The results that an entry brings, in either dialect. */
export function resultsIn(entry: SessionEntry): readonly ToolResult[] {
  const message = recordOf(entry.message);
  if (message?.role === 'toolResult') return resultOf(message.toolCallId, message.content, message.isError);
  return blocksOf(entry).flatMap((block) =>
    block.type === 'tool_result' ? resultOf(block.tool_use_id, block.content, block.is_error) : [],
  );
}

function resultOf(callId: unknown, content: unknown, isError: unknown): readonly ToolResult[] {
  if (typeof callId !== 'string' || content === undefined) return [];
  const parts = Array.isArray(content) ? content.map(withPlainPicture) : content;
  return [{ callId, content: parts, failed: isError === true }];
}

/** A picture reads the same however its runtime wraps its bytes. */
function withPlainPicture(block: unknown): unknown {
  const picture = recordOf(block);
  const source = recordOf(picture?.source);
  if (picture?.type !== 'image' || source?.type !== 'base64') return block;
  return { type: 'image', data: source.data, mimeType: source.media_type };
}
