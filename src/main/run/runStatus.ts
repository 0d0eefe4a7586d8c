/*
 * Turns the records of a data folder into the answer of the status command. The folder is read
 * once into a `RunStatus`, which then becomes either lines of text or one line of JSON; both take
 * their problem words from the same table. Nothing is printed here: the caller gets the exit code
 * and both outputs.
 */
import { formatDateTime } from '../../shared/i18n/language.ts';
import {
  statusDisplayNone,
  statusDisplayOwn,
  statusDisplaySession,
  statusInterrupted,
  statusKeychainAbsent,
  statusKeychainLocked,
  statusKeychainUnlocked,
  statusLastStop,
  statusLastStopUnknown,
  statusNoStop,
  statusNotRunning,
  statusOtherProcess,
  statusRunning,
  statusUnreadable,
  statusUsage,
  statusUsageJson,
} from '../../shared/i18n/messages.ts';
import { type LastStop, type RunEnvironment, type RunStatus, readRunStatus } from './runRecords.ts';

/**
 * The keys are the values found in the records, which are looked up here directly, so the two must
 * change together.
 */
export const STATUS_WORDS = {
  noStop: statusNoStop,
  display: { session: statusDisplaySession, own: statusDisplayOwn, none: statusDisplayNone },
  keychain: {
    locked: statusKeychainLocked,
    unlocked: statusKeychainUnlocked,
    absent: statusKeychainAbsent,
  },
  interrupted: statusInterrupted,
  unreadable: statusUnreadable,
  otherProcess: statusOtherProcess,
  usage: () => [statusUsage(), statusUsageJson()],
} as const;

export interface CommandAnswer {
  readonly exitCode: number;
  readonly stdout: string;
  readonly stderr: string;
}

/** Answers `ambrovex status` and the words behind it. */
export function runStatusCommand(words: readonly string[], folder: string): CommandAnswer {
  const asJson = words[0] === '--json';
  // `--json` may stand alone; `--json x` and `x` both end with 2 and the usage.
  if (words.length > (asJson ? 1 : 0)) {
    return { exitCode: 2, stdout: '', stderr: printed(STATUS_WORDS.usage()) };
  }
  const status = readRunStatus(folder);
  const unreadable = status.problems.includes('unreadable');
  // Only unreadable records give 1. A stopped run, or a folder held by another process, still
  // gives 0.
  return {
    exitCode: unreadable ? 1 : 0,
    stdout: asJson ? printed([JSON.stringify(statusRecord(status))]) : printed(statusText(status)),
    stderr: '',
  };
}

/** A status in words, one line each. */
export function statusText(status: RunStatus): readonly string[] {
  const { running, run, lastStop, environment, problems } = status;
  // Comes first, because `running` is null with a problem and would otherwise read as not running.
  if (problems.length > 0) return problemWords(problems);
  if (running && run) {
    const time = formatDateTime(Date.parse(run.startedAt));
    return [statusRunning({ time, pid: String(run.pid) }), ...environmentWords(environment)];
  }
  return [statusNotRunning(), ...(lastStop ? lastStopWords(lastStop) : [STATUS_WORDS.noStop()])];
}

function statusRecord({ problems, ...status }: RunStatus) {
  return { ...status, problems: problemWords(problems) };
}

function problemWords(problems: RunStatus['problems']): readonly string[] {
  return problems.map((problem) => STATUS_WORDS[problem]());
}

function lastStopWords({ stoppedAt, startedAt, lines }: LastStop): readonly string[] {
  // Without a stop time only the start is known, so that is the time shown.
  return stoppedAt === null
    ? [statusLastStopUnknown({ time: formatDateTime(Date.parse(startedAt)) }), STATUS_WORDS.interrupted()]
    : [statusLastStop({ time: formatDateTime(Date.parse(stoppedAt)) }), ...lines];
}

function environmentWords(environment: RunEnvironment | null): readonly string[] {
  // The marker may hold no surroundings, for example before their reading has arrived.
  if (environment === null) return [];
  const { display, keychain } = environment;
  return [
    ...(display === 'unknown' ? [] : [STATUS_WORDS.display[display]()]),
    ...(keychain === 'not-applicable' ? [] : [STATUS_WORDS.keychain[keychain]()]),
  ];
}

/**
 * Ends every line, the last too; no lines give an empty text.
 */
function printed(lines: readonly string[]): string {
  return lines.map((line) => `${line}\n`).join('');
}
