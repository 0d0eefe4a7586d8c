import { constants, createContext, runInContext } from 'node:vm';

/** What the script's own realm gives to the process around it. Only texts cross. */
interface Realm {
  /** All that the script has said since the last time, as a JSON list. */
  take(): string;
  /** An answer or a refusal, as JSON. */
  hear(text: string): void;
  /** What something says that the script threw. */
  wordsOf(error: unknown): string;
}

/** The most characters of one call or of the result. The channel of the process loses what is longer than twice as much. */
const SAID_MAX_CHARS = 8 * 1024 * 1024;

/**
 * Runs before the script, in its realm. It takes away what would make another run go another way, what takes memory that
 * no limit of the process counts, and everything that works by itself: then nothing happens in there but what an answer
 * sets off.
 */
const PRELUDE = `'use strict'; ((run, argsText) => {
  const { parse, stringify } = JSON;
  const { apply, construct } = Reflect;
  const refuse = (name) => {
    throw new Error(name + ' is not available in a program: a replay must make the same calls.');
  };
  const without = (owner, name, words) => { owner[name] = () => refuse(words); };
  // Whoever reads the stack of an error runs a function of the process, and one that fails there leads out of the realm.
  Object.defineProperty(Error, 'stackTraceLimit', { value: undefined, writable: false, configurable: false });
  const taken = /^(Atomics|WebAssembly|WeakRef|FinalizationRegistry|console|DataView|.+Array|.*ArrayBuffer)$/;
  for (const name of Object.getOwnPropertyNames(globalThis)) if (taken.test(name)) delete globalThis[name];
  without(Math, 'random', 'Math.random()');
  const Clock = Date;
  function ProgramDate(...given) {
    if (!new.target) refuse('Date()');
    if (given.length === 0) refuse('new Date()');
    return construct(Clock, given, new.target);
  }
  ProgramDate.prototype = Clock.prototype;
  Clock.prototype.constructor = ProgramDate;
  ProgramDate.parse = Clock.parse;
  ProgramDate.UTC = Clock.UTC;
  without(ProgramDate, 'now', 'Date.now()');
  globalThis.Date = ProgramDate;
  if (typeof Temporal === 'object') {
    for (const name of Object.getOwnPropertyNames(Temporal.Now)) without(Temporal.Now, name, 'Temporal.Now.' + name + '()');
  }
  const dates = Intl.DateTimeFormat.prototype;
  const { get: formatOf } = Object.getOwnPropertyDescriptor(dates, 'format');
  Object.defineProperty(dates, 'format', {
    get() {
      const format = apply(formatOf, this, []);
      return (date) => (date === undefined ? refuse('Intl.DateTimeFormat without a date') : format(date));
    },
  });
  const { formatToParts } = dates;
  dates.formatToParts = function (date) {
    return date === undefined ? refuse('Intl.DateTimeFormat without a date') : apply(formatToParts, this, [date]);
  };

  const waiting = new Map();
  let said = [];
  let calls = 0;
  const say = (message) => { said[said.length] = message; };
  const call = (op) => (...input) => new Promise((resolve, reject) => {
    calls += 1;
    const text = stringify({ type: 'call', id: calls, op, input });
    if (text.length > ${SAID_MAX_CHARS}) throw new Error(op + '() was given more text than it can take.');
    waiting.set(calls, { resolve, reject });
    say(text);
  });
  const wordsOf = (error) => {
    try { return String(error instanceof Error ? error.message : error); } catch { return 'The script failed.'; }
  };
  const failed = (error) => say(stringify({ type: 'failed', message: wordsOf(error) }));
  const done = (value) => {
    try {
      const text = stringify({ type: 'done', value: value === undefined ? null : value });
      if (text.length > ${SAID_MAX_CHARS}) throw new Error('The script returned more than can be kept.');
      say(text);
    } catch (error) { failed(error); }
  };
  run(parse(argsText), call('task'), call('ask'), call('log'), call('phase')).then(done, failed);
  return {
    take() {
      const text = '[' + said.join(',') + ']';
      said = [];
      return text;
    },
    hear(text) {
      const { type, id, value, message } = parse(text);
      const asked = waiting.get(id);
      waiting.delete(id);
      if (asked === undefined) return;
      if (type === 'answer') asked.resolve(value);
      else asked.reject(new Error(message));
    },
    wordsOf,
  };
})`;

/**
 * Begins a script in a realm that holds the language and nothing else: no object of the process reaches it, since from any
 * one of them a way leads to all that the process can do. It makes no code from texts, so what it can reach is what it says.
 */
export function beginScript(script: string, args: unknown): Realm {
  const realm = createContext(constants.DONT_CONTEXTIFY, { codeGeneration: { strings: false, wasm: false } });
  const argsText = JSON.stringify(JSON.stringify(args ?? null));
  return runInContext(`${PRELUDE}(${scriptFunction(script)}, ${argsText})`, realm);
}

/** The script as the function that its realm calls. In a block of its own, its names may hide what it is given. */
export function scriptFunction(script: string): string {
  return `(async (args, task, ask, log, phase) => {{\n${script}\n}})`;
}
