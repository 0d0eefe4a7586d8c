import { CustomApiError } from './customApiError.ts';

/** What Chat Completions ends a stream with. */
export const LAST_FRAME = '[DONE]';

/**
 * The data of each frame of an event stream, in whatever pieces it arrives. A stream that ends within a frame is no whole
 * answer.
 */
export async function* framesOf(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let data: string[] = [];
  /** The pieces of a line that goes on: put together once, since one line can hold a whole file. */
  let begun: string[] = [];
  let isOpen = false;
  for await (const chunk of chunks) {
    const text = decoder.decode(chunk, { stream: true });
    let from = 0;
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', from)) {
      begun.push(text.slice(from, end));
      const line = withoutReturn(begun.join(''));
      begun = [];
      from = end + 1;
      if (line !== '') {
        isOpen ||= !line.startsWith(':');
        data.push(...dataOf(line));
        continue;
      }
      if (data.length > 0) yield data.join('\n');
      data = [];
      isOpen = false;
    }
    if (from < text.length) begun.push(text.slice(from));
  }
  const rest = withoutReturn(begun.join(''));
  // Some servers leave out what would end the very last one.
  if ([...data, ...dataOf(rest)].join('\n') === LAST_FRAME) yield LAST_FRAME;
  else if (isOpen || (rest !== '' && !rest.startsWith(':'))) throw new CustomApiError('malformed');
}

function withoutReturn(line: string): string {
  return line.endsWith('\r') ? line.slice(0, -1) : line;
}

function dataOf(line: string): readonly string[] {
  if (!line.startsWith('data:')) return [];
  return [line.slice(line[5] === ' ' ? 6 : 5)];
}
