// Waits for integrations, whose words are kept for a while only.

import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { fencedSpans } from '../../../shared/outsideWords.ts';

/** How long the words of some fences may be kept. */
export interface OutsideWordsRule {
  readonly labels: readonly string[];
  readonly keptDays: number;
}

/** Stands in a saved conversation where words from outside were; an agent that resumes it reads this. */
export const REMOVED_WORDS_NOTE = '[Words from outside stood here. The time for keeping them has passed.]';

const DAY_MS = 24 * 60 * 60_000;

/** Replaces each fenced answer that is due, with its marks, by the note. Nothing else of the text changes. */
export function scrubText(
  text: string,
  rule: OutsideWordsRule,
  now: number,
): { readonly text: string; readonly replaced: number } {
  const due = fencedSpans(text).filter(
    ({ label, readAt }) => rule.labels.includes(label) && !(readAt + rule.keptDays * DAY_MS > now),
  );
  let left = text;
  for (const { start, end } of due.toReversed()) {
    left = `${left.slice(0, start)}${REMOVED_WORDS_NOTE}${left.slice(end)}`;
  }
  return { text: left, replaced: due.length };
}

/**
 * The same inside the tool results of a saved conversation, of either runtime. A line with nothing due keeps
 * its exact bytes.
 */
export function scrubJsonLines(
  text: string,
  rule: OutsideWordsRule,
  at: number,
): { readonly text: string; readonly replaced: number } {
  let replaced = 0;
  const scrub = (words: string): string => {
    const result = scrubText(words, rule, at);
    replaced += result.replaced;
    return result.text;
  };
  const lines = text.split('\n').map((line) => {
    if (!line.includes(' fence=')) return line;
    const before = replaced;
    const record = jsonIn(line);
    scrubToolResults(record, scrub);
    return replaced === before ? line : JSON.stringify(record);
  });
  return { text: lines.join('\n'), replaced };
}

function scrubToolResults(record: unknown, scrub: (words: string) => string): void {
  if (!isObject(record)) return;
  const { message, toolUseResult } = record;
  if (isObject(message)) {
    if (message.role === 'toolResult') scrubContent(message, scrub);
    else if (Array.isArray(message.content)) {
      for (const block of message.content) {
        if (isObject(block) && block.type === 'tool_result') scrubContent(block, scrub);
      }
    }
  }
  if (isObject(toolUseResult) && typeof toolUseResult.stdout === 'string') {
    toolUseResult.stdout = scrub(toolUseResult.stdout);
  }
}

function scrubContent(result: Record<string, unknown>, scrub: (words: string) => string): void {
  if (typeof result.content === 'string') result.content = scrub(result.content);
  if (!Array.isArray(result.content)) return;
  for (const block of result.content) {
    if (isObject(block) && typeof block.text === 'string') block.text = scrub(block.text);
  }
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
