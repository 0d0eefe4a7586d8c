import { sqliteCode } from '../../core/storage/recordFaults.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import {
  requestFailed,
  requestServiceSignInFailed,
  requestSignInFailed,
} from '../../shared/i18n/messages.ts';
import { plainProblem } from '../../shared/words/plainProblem.ts';

/** Errors that the language itself throws tell of a fault in the program, not of anything that a person did. */
const FAULTS: readonly (new (message: string) => Error)[] = [
  TypeError,
  ReferenceError,
  RangeError,
  SyntaxError,
];
const CLASS_NAMES = /^(?:Uncaught )?(?:[A-Z]\w*)?Error:\s*/;
const SHAPE_REFUSAL = /^Rejected amx:\S+: /;
const UNREADABLE = /^$|^malformed request$|^unknown request$|\bamx:[a-z]|\[object \w+\]/;

/**
 * What a refused request tells the person: the sentence of whoever refused it. Where that holds none, such as after a
 * fault of the program, it is one that fits the request.
 */
export function readableError(channel: string, error: unknown): string {
  const fault = faultWords(channel, error);
  if (fault !== undefined) return fault;
  let words = errorWords(error).replace(SHAPE_REFUSAL, '').trim();
  while (CLASS_NAMES.test(words)) words = words.replace(CLASS_NAMES, '');
  return UNREADABLE.test(words) ? fallback(channel) : words;
}

/**
 * What to say of an error that tells of a fault in the program; nothing for any other. Only the process that threw it can
 * tell: elsewhere all of them are plain text.
 */
export function faultWords(channel: string, error: unknown): string | undefined {
  // The saved record speaks as a database does.
  if (sqliteCode(error) > 0) return plainProblem(String(error));
  return FAULTS.some((fault) => error instanceof fault) || isShapeFault(error)
    ? fallback(channel)
    : undefined;
}

/** The schema library's errors word the shape of data. */
function isShapeFault(error: unknown): boolean {
  return error instanceof Error && 'issues' in error;
}

function fallback(channel: string): string {
  if (/^amx:accounts:(?:add|sign-in)$/.test(channel)) return requestSignInFailed();
  if (/^amx:integrations:.*sign-in/.test(channel)) return requestServiceSignInFailed();
  return requestFailed();
}
