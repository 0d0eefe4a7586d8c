import { hookAttribute } from '../codeNames.ts';
import { escapeHtmlAttribute, escapeHtmlText } from '../common/htmlEscape.ts';
import { wordedThere } from './here.ts';
import { formatList, formatTime, inLanguage, SOURCE_LANGUAGE } from './language.ts';
import { markedRuns } from './markedRuns.ts';
import { COUNTED_MESSAGES, MESSAGE_FILLS, MESSAGES, type MessageName } from './messages.ts';
import { type Said, type SaidFill, type SaidLine, type SaidPart, saidSchema } from './saidSchema.ts';

export * from './saidSchema.ts';

/** The messages that take no fills. */
export type PlainMessageName = {
  [Name in MessageName]: Parameters<(typeof MESSAGES)[Name]> extends [] ? Name : never;
}[MessageName];

/** What the fills of a message may be saved as: a count stays a number, and each text may be any fill. */
export type SaidFills<Name extends MessageName> =
  Parameters<(typeof MESSAGES)[Name]> extends [infer Fills]
    ? { readonly [Fill in keyof Fills]: Fills[Fill] extends number ? number : SaidFill }
    : never;

/** The name that marks a list of messages; no message can have it. */
export const SAID_LIST = '+';

export function said(message: PlainMessageName): Said;
export function said<Name extends MessageName>(message: Name, fills: SaidFills<Name>): Said;
export function said(message: MessageName, fills?: Readonly<Record<string, SaidFill>>): Said {
  return fills ? { m: message, a: fills } : { m: message };
}

/** Messages that are worded as one phrase, "this, that and those". */
export function saidList(messages: readonly MessageName[]): Said {
  return { m: SAID_LIST, a: Object.fromEntries(messages.entries()) };
}

export function saidLine(fact: Said): SaidLine {
  return { text: englishOf(fact), said: fact };
}

export function saidPart(run: string | Said): SaidPart {
  return typeof run === 'string' ? { text: run } : saidLine(run);
}

export function englishOf(fact: Said): string {
  const words = inLanguage(SOURCE_LANGUAGE, () => wordedThere(() => wordSaid(fact)));
  if (words === undefined) throw new TypeError(`No message words the fact ${JSON.stringify(fact)}`);
  return words;
}

/** The fact's words in the current language, or nothing when this build's catalog can't word it. */
export function wordSaid(fact: Said): string | undefined {
  const given = fact.a ?? {};
  if (fact.m === SAID_LIST) return wordList(given);
  if (!isMessageName(fact.m)) return undefined;
  const fills: Record<string, string | number> = {};
  for (const fill of MESSAGE_FILLS[fact.m] ?? []) {
    const value = Object.hasOwn(given, fill) ? wordFill(given[fill]) : undefined;
    if (value === undefined) return undefined;
    fills[fill] = value;
  }
  if (COUNTED_MESSAGES.has(fact.m) && typeof fills.count !== 'number') return undefined;
  const words: unknown = Reflect.apply(MESSAGES[fact.m], undefined, [fills]);
  return typeof words === 'string' ? words : undefined;
}

export function wordedLine(line: SaidPart): string {
  return (line.said && wordSaid(line.said)) ?? line.text;
}

/**
 * The fact's English as an element of a card body, which `wordSaidBody` words anew where the card is shown. Further
 * attributes are markup, already escaped.
 */
export function saidMark(fact: Said, element = 'span', attributes = ''): string {
  const mark = `${hookAttribute('said')}="${escapeHtmlAttribute(JSON.stringify(fact))}"`;
  const opening = [element, mark, attributes].filter((piece) => piece !== '').join(' ');
  return `<${opening}>${escapeHtmlText(englishOf(fact))}</${element}>`;
}

export interface WordedBody {
  readonly body: string;
  /** Where a position of the saved body lies in the worded one. */
  readonly at: (position: number) => number;
}

/** Words each marked run of a saved card body in the current language; one that can't be worded stays as saved. */
export function wordSaidBody(saved: string): WordedBody {
  const runs = markedRuns(saved).flatMap(({ fact, start, end }) => {
    const words = wordMark(fact);
    return words === undefined ? [] : [{ start, end, words: escapeHtmlText(words) }];
  });
  let body = '';
  let copied = 0;
  for (const { start, end, words } of runs) {
    body += saved.slice(copied, start) + words;
    copied = end;
  }
  return {
    body: body + saved.slice(copied),
    at: (position) => {
      let moved = 0;
      for (const { start, end, words } of runs) {
        if (position < end) return moved + Math.min(position, start + words.length);
        moved += words.length - (end - start);
      }
      return moved + position;
    },
  };
}

/** Agents write card bodies too, so a mark may hold anything, even facts nested deeper than the stack. */
function wordMark(json: string): string | undefined {
  try {
    return wordSaid(saidSchema.parse(JSON.parse(json)));
  } catch {
    return undefined;
  }
}

function wordFill(value: SaidFill | undefined): string | number | undefined {
  if (typeof value !== 'object') return value;
  return 'time' in value ? formatTime(value.time) : wordSaid(value);
}

function wordList(entries: Readonly<Record<string, SaidFill>>): string | undefined {
  const words = Object.keys(entries).map((_, index) => {
    const message = entries[index];
    return typeof message === 'string' ? wordSaid({ m: message }) : undefined;
  });
  const worded = words.filter((word) => word !== undefined);
  return worded.length === 0 || worded.length < words.length ? undefined : formatList(worded);
}

function isMessageName(name: string): name is MessageName {
  return Object.hasOwn(MESSAGES, name);
}
