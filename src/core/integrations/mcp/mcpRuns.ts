import { z } from 'zod';
import {
  integrationMcpAddressNamed,
  integrationMcpKeyNamed,
  integrationMcpLineUnreadable,
} from '../../../shared/i18n/messages.ts';
import { redactCredentials, redactSecretWords } from '../../common/secretWords.ts';

const textsSchema = z.record(z.string(), z.string());

/** How a server runs: a program of this computer, or an address. Where a key belongs, a saved one names it: `{secret:notes-key}`. */
export const mcpRunsSchema = z.union([
  z.object({ command: z.string().min(1), args: z.array(z.string()), env: textsSchema }),
  z.object({ url: z.string().min(1), headers: textsSchema }),
]);
export type McpRuns = z.infer<typeof mcpRunsSchema>;
export type McpProgramRuns = Extract<McpRuns, { readonly command: string }>;
export type McpAddressRuns = Extract<McpRuns, { readonly url: string }>;

const NAMED_KEY = /\{secret:([^{}]*)\}/g;
/** Names of variables, and of headers. */
const ASSIGNMENT = /^([A-Za-z_][\w-]*)=(.*)$/s;
const NAMED_VALUE = /^([^\s=:]+[=:]\s*)(.+)$/s;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const KEY_NAME =
  /(?:^|[-_.])(?:\w*(?:key|token|secret|password|passwd)|pwd|pat|auth|authorization|bearer|credentials?|cookie|session|sig|signature)$/i;

/** Whatever is shorter stands in other words as well. */
const KEY_MIN_CHARACTERS = 6;

/**
 * Reads the line that the captain typed: a program with its arguments, or an address. `NAME=value` before it is a variable
 * of the program, or a header that goes along to the address. Throws in words for them.
 */
export function readRuns(line: string): McpRuns {
  const isNamed = (text: string) => text.search(NAMED_KEY) !== -1;
  if (isNamed(line)) throw new Error(integrationMcpKeyNamed());
  const runs = runsIn(line);
  // Quotes take a name apart, and the line puts it together.
  if (isNamed(JSON.stringify(runs))) throw new Error(integrationMcpKeyNamed());
  return runs;
}

function runsIn(line: string): McpRuns {
  const words = wordsIn(line);
  const start = words?.findIndex((word) => !ASSIGNMENT.test(word)) ?? -1;
  const [command, ...args] = words?.slice(start) ?? [];
  if (!words || start === -1 || command === undefined) throw new Error(integrationMcpLineUnreadable());
  const before = Object.fromEntries(
    words.slice(0, start).map((word) => {
      const [, name = '', value = ''] = ASSIGNMENT.exec(word) ?? [];
      return [name, value];
    }),
  );
  if (!/^https?:\/\//i.test(command)) return { command, args, env: before };
  const url = URL.parse(command);
  if (!url || args.length > 0) throw new Error(integrationMcpLineUnreadable());
  if (url.username !== '' || url.password !== '') throw new Error(integrationMcpAddressNamed());
  url.hash = '';
  return { url: url.href, headers: before };
}

/** Puts whatever `keep` answers in the place of each key, one after another. Every value that was assigned is one. */
export async function withKeptKeys(
  runs: McpRuns,
  keep: (value: string) => Promise<string>,
): Promise<McpRuns> {
  const assigned = async (values: Readonly<Record<string, string>>) => {
    const kept: Record<string, string> = {};
    for (const [name, value] of Object.entries(values)) kept[name] = value && named(await keep(value));
    return kept;
  };
  if ('url' in runs) {
    const { url, headers } = runs;
    return { url: await joined(addressParts(url), keep), headers: await assigned(headers) };
  }
  const { command, args, env } = runs;
  const keptArgs: string[] = [];
  for (const parts of args.map(argumentParts)) keptArgs.push(await joined(parts, keep));
  return { command, args: keptArgs, env: await assigned(env) };
}

/** The text without the keys of the server that says it. What is assigned under any other name is a setting, such as a folder. */
export function withoutKeysOf(runs: McpRuns, text: string): string {
  const assigned = Object.entries('url' in runs ? runs.headers : runs.env)
    .filter(([name]) => KEY_NAME.test(name))
    // A header says first of which kind its key is.
    .map(([, value]) => value.replace(/^\w+ /, ''));
  const parts = 'url' in runs ? addressParts(runs.url) : runs.args.flatMap(argumentParts);
  return [...assigned, ...parts.flatMap(({ text: key, isKey }) => (isKey ? key : []))]
    .filter((key) => key.length >= KEY_MIN_CHARACTERS)
    .reduce((left, key) => left.replaceAll(key, '[redacted]'), text);
}

/** The references of the keys that a saved server names. */
export function keysNamedIn(runs: McpRuns): readonly string[] {
  const found = [...JSON.stringify(runs).matchAll(NAMED_KEY)].map(([, ref = '']) => ref);
  return [...new Set(found)];
}

/** The server as it runs, with its keys in their places. */
export function withKeys(runs: McpRuns, keys: ReadonlyMap<string, string>): McpRuns {
  const filled = (text: string) => text.replace(NAMED_KEY, (_, ref: string) => keys.get(ref) ?? '');
  const all = (values: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(values).map(([name, value]) => [name, filled(value)]));
  return 'url' in runs
    ? { url: filled(runs.url), headers: all(runs.headers) }
    : { command: runs.command, args: runs.args.map(filled), env: all(runs.env) };
}

/** A text in parts, each a key or not. */
type Parts = readonly { readonly text: string; readonly isKey?: boolean }[];

async function joined(parts: Parts, keep: (value: string) => Promise<string>): Promise<string> {
  let whole = '';
  for (const { text, isKey } of parts) whole += isKey ? named(await keep(text)) : text;
  return whole;
}

function named(ref: string): string {
  return `{secret:${ref}}`;
}

/** The value behind a flag that is named like a key, and whatever reads as one. */
function argumentParts(argument: string, index: number, all: readonly string[]): Parts {
  const flag = all[index - 1] ?? '';
  const isFlagged = flag.startsWith('-') && KEY_NAME.test(flag) && !argument.startsWith('-');
  if (isFlagged) return [{ text: argument, isKey: true }];
  const [, name = '', value = argument] = NAMED_VALUE.exec(argument) ?? [];
  const isKey = redactCredentials(argument) !== argument || KEY_NAME.test(name.replace(/[=:]\s*$/, ''));
  return isKey ? [{ text: name }, { text: value, isKey }] : [{ text: argument }];
}

/** Services hand out addresses that are keys themselves, in a field or as a part of the path. */
function addressParts(address: string): Parts {
  const { origin, pathname, search } = new URL(address);
  const looksSecret = (text: string) => UUID.test(text) || redactSecretWords(text) !== text;
  const path = pathname
    .split('/')
    .flatMap((text, at) => [{ text: at === 0 ? '' : '/' }, { text, isKey: looksSecret(text) }]);
  const fields = search.split(/(?=[?&])/).flatMap((field) => {
    const [, name = field, value = ''] = /^([^=]*=)(.*)$/s.exec(field) ?? [];
    const isKey = value !== '' && (KEY_NAME.test(name.slice(1, -1)) || looksSecret(value));
    return [{ text: name }, { text: value, isKey }];
  });
  return [{ text: origin }, ...path, ...fields].filter(({ text }) => text !== '');
}

/** The words of a line as a shell would take them; nothing where a quote stays open. */
function wordsIn(line: string): readonly string[] | undefined {
  const words: string[] = [];
  let word: string | undefined;
  let quote = '';
  const characters = [...line.trim()];
  for (let at = 0; at < characters.length; at += 1) {
    const one = characters[at] ?? '';
    const next = characters[at + 1] ?? '';
    // Before anything else it is part of a path, as on Windows.
    const isEscape = one === '\\' && quote !== "'" && (quote ? /["\\]/ : /[\s'"\\]/).test(next);
    if (isEscape) {
      word = `${word ?? ''}${next}`;
      at += 1;
    } else if (one === quote) quote = '';
    else if (quote === '' && (one === '"' || one === "'")) {
      quote = one;
      word ??= '';
    } else if (quote === '' && /\s/.test(one)) {
      if (word !== undefined) words.push(word);
      word = undefined;
    } else word = `${word ?? ''}${one}`;
  }
  if (word !== undefined) words.push(word);
  return quote === '' ? words : undefined;
}
