import { jsonIn } from '../../../shared/common/jsonIn.ts';
import { INTEGRATIONS_COMMAND } from '../../../shared/integrations/integrationsCommand.ts';
import type { OutsideWordsRule } from '../../../shared/link/outsideWords.ts';
import { HANDED_OVER_DIR } from '../../common/paths.ts';
import { callsIn, resultsIn } from '../records/completedCalls.ts';
import { blocksOf, recordOf, type SessionEntry } from '../records/sessionFile.ts';

/** Stands in a saved conversation where words from outside were; an agent that resumes it reads this. */
export const REMOVED_WORDS_NOTE = '[Words from outside stood here. The time for keeping them has passed.]';

const DAY_MS = 24 * 60 * 60_000;
const OPENING = /\[\[([a-z][a-z-]*) fence=([0-9a-f]{16}) read=([^\]\s]*)\]\]/g;
/** What follows an opening mark whose closing one was cut off; behind any other the mark is only spoken of. */
const CUT_WORDS = /^(?:\r?\n|\\n|$)/;
/** Stands in every mark. */
export const MARK_BEGIN = ' fence=';

/** What the app calls a file that came from outside; long outputs have other names. */
const HANDED_OVER_NAME = /-[0-9a-f]{16}(?:\.[a-z0-9]+)?$/;
const IN_HANDED_OVER = new RegExp(`${HANDED_OVER_DIR}(?:/([^\\s"'\\\\;|&)]*))?`, 'g');

/** A pipe, or a command within another. */
const HANDS_ON = /[^|]\|(?!\|)|\$\(|`/;

interface Scrubbed {
  readonly text: string;
  readonly replaced: number;
}

/** Whether nobody may keep the words any more; a mark that tells no time is as old as any. */
export function isDue(label: string, readAt: number, rule: OutsideWordsRule, now: number): boolean {
  return rule.labels.includes(label) && isPast(readAt, rule, now);
}

function isPast(readAt: number, { keptDays }: OutsideWordsRule, now: number): boolean {
  return !(readAt + keptDays * DAY_MS > now);
}

/** Which words from outside stand in a text, whatever form it is saved in, and when they were read. */
export function marksIn(text: string): readonly { readonly label: string; readonly readAt: number }[] {
  if (!text.includes(MARK_BEGIN)) return [];
  return [...text.matchAll(OPENING)].map(([, label = '', , read = '']) => ({
    label,
    readAt: Date.parse(read),
  }));
}

/**
 * Replaces each fenced answer that is due, with its marks, by the note. Nothing else of the text changes. A mark counts
 * wherever it stands in a line: a search or a file's numbered lines put something before it, and an escaped text is one line.
 */
export function scrubText(text: string, rule: OutsideWordsRule, now: number): Scrubbed {
  let [left, from, replaced] = ['', 0, 0];
  if (!text.includes(MARK_BEGIN)) return { text, replaced };
  const opening = new RegExp(OPENING);
  for (let mark = opening.exec(text); mark; mark = opening.exec(text)) {
    const [line, label = '', fence = '', read = ''] = mark;
    const closing = `[[/${label} fence=${fence}]]`;
    const closed = text.indexOf(closing, opening.lastIndex);
    if (closed < 0 && !CUT_WORDS.test(text.slice(opening.lastIndex, opening.lastIndex + 2))) continue;
    const end = closed < 0 ? text.length : closed + closing.length;
    opening.lastIndex = Math.max(end, mark.index + line.length);
    if (!isDue(label, Date.parse(read), rule, now)) continue;
    left += text.slice(from, mark.index) + REMOVED_WORDS_NOTE;
    from = end;
    replaced += 1;
  }
  return replaced === 0 ? { text, replaced } : { text: left + text.slice(from), replaced };
}

/** What goes with the files that words came in, whose own words carry no mark. */
export interface FileReads {
  /** The names of the files. */
  readonly files: readonly string[];
  /** The calls that read one of them; a record that is gone through in pieces finds them here again. */
  readonly calls: Set<string>;
  /** Those that asked a service and handed its answer on to another command, which may have left the marks out. */
  readonly piped: Set<string>;
}

export function noReads(files: readonly string[] = []): FileReads {
  return { files, calls: new Set(), piped: new Set() };
}

/**
 * The same inside every text of a record of JSON lines, such as a saved conversation of either runtime; each changed text
 * counts once. What calls read of files from outside goes as well. A line with nothing due keeps its exact bytes.
 */
export function scrubJsonLines(
  text: string,
  rule: OutsideWordsRule,
  at: number,
  { files, calls, piped }: FileReads = noReads(),
): Scrubbed {
  let replaced = 0;
  const by = (change: typeof scrubText) => (words: string) => {
    const result = change(words, rule, at);
    if (result.replaced > 0) replaced += 1;
    return result.text;
  };
  const [scrub, scrubLine] = [by(scrubText), by(scrubSaved)];
  const hasHandedOver = files.some((name) => HANDED_OVER_NAME.test(name));
  const lines = text.split('\n').map((line) => {
    const namesFile =
      files.some((name) => line.includes(name)) || (hasHandedOver && line.includes(HANDED_OVER_DIR));
    const asksService = line.includes(INTEGRATIONS_COMMAND);
    const namesCall = [calls, piped].some((ids) => ids.values().some((id) => line.includes(id)));
    if (!namesFile && !asksService && !namesCall && !line.includes(MARK_BEGIN)) return line;
    const before = replaced;
    const record = recordOf(jsonIn(line));
    // A line that a crash cut short, or one that is no record.
    if (record === undefined) return scrubLine(line);
    for (const { callId, input } of namesFile || asksService ? callsIn(record) : []) {
      const words = JSON.stringify(input) ?? '';
      const isNamed = files.some((name) => words.includes(name));
      if (isNamed || (hasHandedOver && readsAnyHandedOver(words))) calls.add(callId);
      if (words.includes(INTEGRATIONS_COMMAND) && HANDS_ON.test(words)) piped.add(callId);
    }
    const isPartDue = rule.labels.length > 0 && isPast(Date.parse(String(record.timestamp)), rule, at);
    const read = resultsIn(record).flatMap(({ callId, content }) => {
      if (isRemoved(content)) return [];
      const isPart = isPartDue && piped.has(callId) && !isMarked(JSON.stringify(content));
      return calls.has(callId) || isPart ? callId : [];
    });
    if (read.length > 0) replaced += 1;
    const left = withTexts(read.length > 0 ? withoutResults(record, new Set(read)) : record, scrub);
    return replaced === before ? line : JSON.stringify(left);
  });
  return { text: lines.join('\n'), replaced };
}

/**
 * The same in a value that is saved as JSON, or in a plain text. Within JSON each text is taken by itself, so that it stays
 * JSON where a mark has lost its end, and all around keeps its exact form.
 */
export function scrubSaved(saved: string, rule: OutsideWordsRule, now: number): Scrubbed {
  const value = saved.includes(MARK_BEGIN) ? jsonIn(saved) : undefined;
  if (typeof value !== 'object' || value === null) return scrubText(saved, rule, now);
  let [left, from, replaced] = ['', 0, 0];
  for (const { start, end } of textsInJson(saved)) {
    const token = saved.slice(start, end);
    const words = token.includes(MARK_BEGIN) ? jsonIn(token) : undefined;
    if (typeof words !== 'string') continue;
    const result = scrubSaved(words, rule, now);
    if (result.replaced === 0) continue;
    left += saved.slice(from, start) + JSON.stringify(result.text);
    from = end;
    replaced += result.replaced;
  }
  return { text: left + saved.slice(from), replaced };
}

/** Where the texts of valid JSON stand in it, with their quotes. */
function* textsInJson(json: string): Generator<{ readonly start: number; readonly end: number }> {
  for (let start = json.indexOf('"'); start >= 0; ) {
    let end = json.indexOf('"', start + 1);
    while (isEscaped(json, end)) end = json.indexOf('"', end + 1);
    yield { start, end: end + 1 };
    start = json.indexOf('"', end + 1);
  }
}

function isEscaped(json: string, at: number): boolean {
  let from = at;
  while (json[from - 1] === '\\') from -= 1;
  return (at - from) % 2 === 1;
}

/** Whether a call names the folder of the files that came from elsewhere, or a pattern there, and so may read any of them. */
function readsAnyHandedOver(input: string): boolean {
  return input.matchAll(IN_HANDED_OVER).some(([, name = '']) => name === '' || /[*?[{]/.test(name));
}

/** The record without what the calls brought. Ids and everything around the results stay. */
function withoutResults(record: SessionEntry, calls: ReadonlySet<string>): SessionEntry {
  const { toolUseResult } = record;
  const message = recordOf(record.message) ?? {};
  const content =
    message.role === 'toolResult'
      ? [{ type: 'text', text: REMOVED_WORDS_NOTE }]
      : blocksOf(record).map((block) =>
          calls.has(String(block.tool_use_id)) ? { ...block, content: REMOVED_WORDS_NOTE } : block,
        );
  return {
    ...record,
    message: { ...message, content },
    // The client's own copy.
    ...(toolUseResult !== undefined && { toolUseResult: REMOVED_WORDS_NOTE }),
  };
}

/** Whether the words in a result stand between marks, or did. */
function isMarked(content: string): boolean {
  return marksIn(content).length > 0 || content.includes(REMOVED_WORDS_NOTE);
}

function isRemoved(content: unknown): boolean {
  const [first] = Array.isArray(content) ? content.map(recordOf) : [];
  return content === REMOVED_WORDS_NOTE || first?.text === REMOVED_WORDS_NOTE;
}

/** A value with each text in it changed. */
function withTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value);
  if (Array.isArray(value)) return value.map((one: unknown) => withTexts(one, change));
  const record = recordOf(value);
  if (record === undefined) return value;
  // A provider signs its thoughts, and refuses one that was changed.
  if (record.type === 'thinking' && typeof record.thinking === 'string') {
    return change(record.thinking) === record.thinking ? value : { type: 'text', text: REMOVED_WORDS_NOTE };
  }
  return Object.fromEntries(Object.entries(record).map(([name, one]) => [name, withTexts(one, change)]));
}
