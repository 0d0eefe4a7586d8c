/*
 * Turns the words of a browser command line into one request, an operation with its input, or
 * throws InvalidUseError before anything is sent. A table maps each command's name to its usage
 * form and its parser; small factories build the entries that differ by a name or a fixed request.
 * The parsers share the helpers at the end, which check refs, ref-and-text pairs and single words.
 * No state is kept between calls, and whether a ref or page exists is not known here: just its
 * shape is checked.
 */
import { BROWSER_KEYS, SCROLL_DIRECTIONS, type ScrollDirection } from '../shared/browser/browserKeys.ts';
import type { CrewmateBrowserOperation } from '../shared/browser/crewmateBrowser.ts';
import { InvalidUseError, readWords } from './commandLine.ts';

/** What a command line asks of the task's browser. */
export interface BrowserAsk {
  /**
   * The caller puts "browser." before it, so "act" goes out as "browser.act".
   */
  readonly op: CrewmateBrowserOperation;
  /**
   * Options that weren't given are left out, not set to undefined.
   */
  readonly input: Readonly<Record<string, unknown>>;
}

/**
 * A table entry: the form is printed as usage, and ask either returns a complete request or
 * throws.
 */
interface BrowserCommand {
  readonly form: string;
  readonly ask: (words: readonly string[]) => BrowserAsk;
}

const FIELDS_MAX = 50;
/** How long a page's program may take to answer, where its crewmate doesn't say. */
const START_WITHIN_SECONDS = 60;
const REF = /^@(g\d+:e\d+)$/i;

const act = (input: Readonly<Record<string, unknown>>): BrowserAsk => ({ op: 'act', input });
/**
 * For commands whose request is fixed. This and the two factories below are consts called while
 * the table is being built, so they must stand above it; the function declarations at the end are
 * hoisted and needn't.
 */
const plain = (form: string, ask: BrowserAsk): BrowserCommand => ({
  form,
  ask: (words) => {
    if (words.length > 0) throw new InvalidUseError(`${form} takes no arguments`);
    return ask;
  },
});
const onRef = (action: 'click' | 'hover'): BrowserCommand => ({
  form: `${action} @ref`,
  ask: (words) => act({ action, ref: refIn(only(words, `${action} needs one ref`)) }),
});
const onPage = (name: string, askOf: (page: number) => BrowserAsk): BrowserCommand => ({
  form: `${name} <n>`,
  ask: (words) => {
    const word = only(words, `${name} needs one page`);
    // One to six digits, so "2" becomes 2, while "1.5", "-1" and "" are refused before Number
    // could accept them.
    if (!/^\d{1,6}$/.test(word))
      throw new InvalidUseError(`"${word}" is not a page: pages are whole numbers`);
    return askOf(Number(word));
  },
});

/** All that a crewmate's shell can ask of its task's browser. */
export const BROWSER_COMMANDS: Readonly<Record<string, BrowserCommand>> = {
  open: {
    form: 'open <url> [--start <command>] [--within <seconds>]',
    ask(words) {
      const read = readWords(words, ['start', 'within']);
      // Words after a bare -- count as well, so an address that starts with dashes can still be
      // given there. More than one address is refused.
      const url = only([...read.plain, ...read.rest], 'open needs one address');
      const [command, within] = [read.flag('start'), read.flag('within')];
      // The seconds only mean something for a program to start; alone they would be dropped
      // without a word.
      if (command === undefined && within !== undefined) throw new InvalidUseError('--within needs --start');
      const withinSeconds = Number(within ?? START_WITHIN_SECONDS);
      // Written as a negation so that NaN fails too: "abc" gives NaN, and "0" or "-5" aren't above
      // zero. Without --within the 60 passes.
      if (!(withinSeconds > 0)) throw new InvalidUseError('--within is a number of seconds');
      return {
        op: 'navigate',
        input: { url, ...(command !== undefined && { start: { command, withinSeconds } }) },
      };
    },
  },
  snapshot: {
    form: 'snapshot [@ref | --from <line> | --find <words>]',
    ask(words) {
      const read = readWords(words, ['from', 'find']);
      const [ref, ...more] = [...read.plain, ...read.rest];
      const [from, find] = [read.flag('from'), read.flag('find')];
      const asked = [ref, from, find].filter((one) => one !== undefined);
      if (asked.length > 1 || more.length > 0)
        throw new InvalidUseError('snapshot reads one thing at a time');
      if (from !== undefined && !/^\d{1,9}$/.test(from))
        throw new InvalidUseError('--from is a whole number');
      return {
        op: 'inspect',
        input: {
          ...(ref !== undefined && { ref: refIn(ref) }),
          ...(from !== undefined && { from: Number(from) }),
          ...(find !== undefined && { find }),
        },
      };
    },
  },
  wait: {
    form: 'wait <words>',
    ask(words) {
      // The words are taken as they stand, without flag parsing, so a page text such as "--all"
      // can be waited for. Blank words trim to nothing and are refused.
      const waitFor = words.join(' ').trim();
      if (waitFor === '') throw new InvalidUseError('wait needs the words to wait for');
      return { op: 'inspect', input: { waitFor } };
    },
  },
  click: onRef('click'),
  hover: onRef('hover'),
  fill: {
    form: 'fill @ref <text>',
    ask([ref, ...text]) {
      const field = refIn(ref ?? '');
      if (text.length === 0) throw new InvalidUseError('fill needs the text to put in; "" clears the field');
      return act({ action: 'set', ref: field, text: text.join(' ') });
    },
  },
  fillform: {
    form: 'fillform @ref=<text>...',
    ask(pairs) {
      // The count is checked before any pair is read; then a single bad pair refuses the whole
      // form, so no part of it is sent.
      if (pairs.length === 0 || pairs.length > FIELDS_MAX) {
        throw new InvalidUseError(`fillform needs between 1 and ${FIELDS_MAX} fields, each @ref=<text>`);
      }
      return act({ action: 'fill', fields: pairs.map(fieldIn) });
    },
  },
  drag: {
    form: 'drag @from @to',
    ask(words) {
      const [from, to, ...more] = words;
      if (from === undefined || to === undefined || more.length > 0) {
        throw new InvalidUseError('drag needs two refs');
      }
      return act({ action: 'drag', ref: refIn(from), to: refIn(to) });
    },
  },
  upload: {
    form: 'upload <path>...',
    ask(files) {
      if (files.length === 0)
        throw new InvalidUseError('upload needs the path of a file in your working copy');
      // The paths go on as typed; the request that carries them also names the shell's working
      // directory.
      return act({ action: 'upload', files });
    },
  },
  press: { form: 'press <key> [@ref]', ask: press },
  scroll: { form: 'scroll <up|down|top|bottom> [@ref]', ask: scroll },
  screenshot: {
    form: 'screenshot [name] [--uid @ref] [--full-page] [--reason <why>]',
    ask(words) {
      const read = readWords(words, ['uid', 'reason'], ['full-page']);
      const [name, ...more] = [...read.plain, ...read.rest];
      const [uid, reason] = [read.flag('uid'), read.flag('reason')];
      if (more.length > 0) throw new InvalidUseError('screenshot takes at most one name');
      // One picture can't be both of a single element and of the full page.
      if (uid !== undefined && read.has('full-page')) {
        throw new InvalidUseError('Give --uid or --full-page, not both');
      }
      return {
        op: 'capture',
        input: {
          ...(name !== undefined && { name }),
          ...(uid !== undefined && { ref: refIn(uid) }),
          ...(read.has('full-page') && { fullPage: true }),
          ...(reason !== undefined && { reason }),
        },
      };
    },
  },
  back: plain('back', { op: 'navigate', input: { go: 'back' } }),
  forward: plain('forward', { op: 'navigate', input: { go: 'forward' } }),
  reload: plain('reload', { op: 'navigate', input: { go: 'reload' } }),
  pages: plain('pages', { op: 'pages', input: {} }),
  selectpage: onPage('selectpage', (page) => ({ op: 'navigate', input: { page } })),
  closepage: onPage('closepage', (page) => ({ op: 'close', input: { page } })),
  console: plain('console', { op: 'inspect', input: { show: 'console' } }),
  network: plain('network', { op: 'inspect', input: { show: 'network' } }),
  withdraw: plain('withdraw', { op: 'withdraw', input: {} }),
  stop: plain('stop', { op: 'close', input: {} }),
};

/**
 * Finds the key without regard to case but sends the spelling of the known list, so "enter" goes
 * out as "Enter". Each refusal carries that list as a note, which runCommand prints between the
 * error and the usage.
 */
function press([word, ref, ...more]: readonly string[]): BrowserAsk {
  const keys = [`Keys: ${BROWSER_KEYS.join(', ')}`];
  if (word === undefined) throw new InvalidUseError('press needs a key', keys);
  const key = BROWSER_KEYS.find((known) => known.toLowerCase() === word.toLowerCase());
  if (!key) throw new InvalidUseError(`"${word}" is not a key this browser presses`, keys);
  if (more.length > 0) throw new InvalidUseError('press takes one key and one ref', keys);
  return act({ action: 'press', key, ...(ref !== undefined && { ref: refIn(ref) }) });
}

function scroll(words: readonly string[]): BrowserAsk {
  let ref: string | undefined;
  let direction: ScrollDirection | undefined;
  for (const word of words) {
    const named = REF.exec(word)?.[1];
    const way = SCROLL_DIRECTIONS.find((one) => one === word.toLowerCase());
    if (named !== undefined && ref === undefined) ref = named;
    else if (way && !direction) direction = way;
    else throw new InvalidUseError(`"${word}" is not a direction or a ref`);
  }
  if (ref !== undefined) return act({ action: 'scroll', ref });
  if (!direction) throw new InvalidUseError('scroll needs a direction or a ref');
  return act({ action: 'scroll', direction });
}

function fieldIn(pair: string): { readonly ref: string; readonly text: string } {
  const end = pair.indexOf('=');
  if (end < 0) throw new InvalidUseError(`"${pair}" is not @ref=<text>`);
  return { ref: refIn(pair.slice(0, end)), text: pair.slice(end + 1) };
}

/**
 * Returns the ref without its @, the way requests carry it. A bare "g3:e2" is refused.
 */
function refIn(word: string): string {
  const ref = REF.exec(word)?.[1];
  if (ref === undefined) {
    throw new InvalidUseError(
      `"${word}" is not a ref: the page's outline has them in brackets, to be written as @g3:e2`,
    );
  }
  return ref;
}

/**
 * Demands exactly one word and throws the caller's message otherwise. An empty string counts as a
 * word and passes.
 */
function only(words: readonly string[], otherwise: string): string {
  const [word, ...more] = words;
  if (word === undefined || more.length > 0) throw new InvalidUseError(otherwise);
  return word;
}
