import {
  type MessageName,
  problemAllowance,
  problemClosed,
  problemConnection,
  problemDiskFull,
  problemModelGone,
  problemPictures,
  problemProvider,
  problemRecordHeld,
  problemRefused,
  problemRunsOn,
  problemSentOn,
  problemSignIn,
  problemTimedOut,
  problemTooBusy,
  problemTooLong,
  problemUnknown,
} from '../i18n/messages.ts';
import type { Said } from '../i18n/saidSchema.ts';

interface KnownProblem {
  readonly message: MessageName;
  readonly words: () => string;
  /** How programs and providers say it, and the HTTP statuses that mean it. */
  readonly texts: RegExp;
  readonly statuses?: readonly number[];
}

/** The words for a problem that the app doesn't know. */
export const PLAIN_PROBLEM_FALLBACK = problemUnknown;

/** A fault of the program names what stood in its code, which can read like a problem. A failed fetch is one. */
const PROGRAM_FAULT = /^(?:Uncaught )?(?:Type|Reference|Range)Error: (?!fetch failed)/;

const RUNAWAY =
  /kept running past the|Response incomplete: max_time_limit|Internal error during token generation|\bTurn timed out after \d|\bRequest timed out after \d/i;

/** The first that fits is said, so that what a person can mend comes before what they can only wait for. */
const KNOWN_PROBLEMS: readonly KnownProblem[] = [
  {
    message: 'problemSentOn',
    words: problemSentOn,
    texts: /redirect to another address|requests on to another address/i,
  },
  {
    message: 'problemRunsOn',
    words: problemRunsOn,
    texts: /kept running past the|answer had no end/i,
  },
  {
    message: 'problemAllowance',
    words: problemAllowance,
    texts:
      /insufficient[_ ](?:quota|credit|balance)|(?:usage|spending|session|weekly|\d+-hour) limit|quota exceeded|exceeded your current quota|credit balance is too low|allowance is used up/i,
    statuses: [402],
  },
  {
    message: 'problemSignIn',
    words: problemSignIn,
    texts:
      /invalid (?:x-)?api[- ]key|incorrect api key|invalid[_ ]grant|authentication[_ ](?:error|failed)|unauthori[sz]ed|token (?:has |is )?(?:expired|revoked|invalid)|not (?:logged|signed) in|please (?:run \/login|log in|sign in)|did not accept your sign-in/i,
    statuses: [401],
  },
  {
    message: 'problemTooLong',
    words: problemTooLong,
    texts:
      /context[_ ](?:length|window)|prompt is too long|too many (?:input )?tokens|maximum context|request too large|too long for the model/i,
    statuses: [413],
  },
  {
    message: 'problemModelGone',
    words: problemModelGone,
    texts:
      /model[_ ]not[_ ]found|unknown model|no such model|model\b.{0,80}\b(?:does not exist|is not available|was not found|has been retired)|does not offer this model/i,
  },
  {
    message: 'problemPictures',
    words: problemPictures,
    texts: /(?:cannot|can't) read pictures|does not support images?/i,
  },
  {
    message: 'problemTooBusy',
    words: problemTooBusy,
    texts: /overloaded|rate[_ ]limit|too many requests|at capacity|service unavailable|is too busy/i,
    statuses: [429, 503, 529],
  },
  {
    message: 'problemTimedOut',
    words: problemTimedOut,
    texts: /max_time_limit|\btimed[- ]?out\b|\btimeout\b|deadline exceeded|ETIMEDOUT|took too long/i,
    statuses: [408, 504],
  },
  {
    message: 'problemConnection',
    words: problemConnection,
    texts:
      /\bconnection (?:error|was lost|reset|refused|closed|dropped)|fetch failed|network error|socket hang up|stream (?:closed|ended) early|other side closed|ECONNRE(?:SET|FUSED)|ENOTFOUND|EAI_AGAIN|EPIPE|ENETUNREACH|EHOSTUNREACH/i,
  },
  {
    message: 'problemRefused',
    words: problemRefused,
    texts:
      /permission[_ ](?:denied|error)|\bforbidden\b|not allowed for this (?:account|organi[sz]ation)|does not let this account/i,
    statuses: [403],
  },
  {
    message: 'problemDiskFull',
    words: problemDiskFull,
    texts: /ENOSPC|no space left|disk (?:is )?full|has no room left/i,
  },
  {
    message: 'problemRecordHeld',
    words: problemRecordHeld,
    texts: /database is locked|writing in your saved work/i,
  },
  {
    message: 'problemClosed',
    words: problemClosed,
    texts: /the app closed before this/i,
  },
  {
    message: 'problemProvider',
    words: problemProvider,
    texts: /internal (?:server )?error|server[_ ]error|bad gateway|api_error|had a fault of its own/i,
    statuses: [500, 502],
  },
];

/**
 * A problem in words that say what happened and what to do. A text that isn't known is never passed on: it can be an
 * error's own name, a piece of code or worse.
 */
export function plainProblem(problem: string | null | undefined): string {
  return (knownProblem(problem)?.words ?? PLAIN_PROBLEM_FALLBACK)();
}

/** The same words as a saved fact, for a line that is kept. */
export function plainProblemFact(problem: string | null | undefined): Said {
  return { m: knownProblem(problem)?.message ?? ('problemUnknown' satisfies MessageName) };
}

/** Whether a model ran on until it was cut off, which the same question to the same model would do again. */
export function isRunawayProviderError(error: string): boolean {
  return RUNAWAY.test(error);
}

function knownProblem(problem: string | null | undefined): KnownProblem | undefined {
  if (!problem || PROGRAM_FAULT.test(problem)) return undefined;
  const status = statusIn(problem);
  return (
    KNOWN_PROBLEMS.find(({ texts }) => texts.test(problem)) ??
    KNOWN_PROBLEMS.find(({ statuses }) => status !== undefined && statuses?.includes(status))
  );
}

const STATUS =
  /(?:^\s*|\b(?:upstream|provider|status|code|http|api error|request failed with)\b[\s:=(]*)([45]\d\d)\b/i;

/** The HTTP status that an error names, as in "upstream 529", "401 Unauthorized" or "(HTTP 500)". */
function statusIn(text: string): number | undefined {
  const [, status] = STATUS.exec(text) ?? [];
  return status === undefined ? undefined : Number(status);
}
