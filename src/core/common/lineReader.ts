import type { Readable } from 'node:stream';
import { StringDecoder } from 'node:string_decoder';

/**
 * Hands over each line of a child program's output, without its line break, and at the end what stood after the
 * last one. Only a line feed ends a line: JSON text may hold every other separator that Unicode knows. A line that is
 * longer than allowed is handed over in parts.
 */
export function readLines(
  output: Readable,
  onLine: (line: string) => void,
  longest = Number.POSITIVE_INFINITY,
): void {
  const decoder = new StringDecoder('utf8');
  let pieces: string[] = [];
  let waiting = 0;
  const finishLine = () => {
    const line = pieces.join('');
    pieces = [];
    waiting = 0;
    onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
  };
  output.on('data', (chunk: Buffer) => {
    const text = decoder.write(chunk);
    let from = 0;
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', from)) {
      pieces.push(text.slice(from, end));
      finishLine();
      from = end + 1;
    }
    if (from === text.length) return;
    pieces.push(text.slice(from));
    waiting += text.length - from;
    if (waiting > longest) finishLine();
  });
  output.on('end', () => {
    pieces.push(decoder.end());
    if (pieces.some((piece) => piece !== '')) finishLine();
  });
}
