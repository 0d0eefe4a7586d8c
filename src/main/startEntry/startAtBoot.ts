/*
 * Sets up or takes away the systemd user unit that runs the app without a window, and answers with
 * an exit code and the lines to print. The words are read first, then the settings file is
 * checked, then systemd is looked for. Only after these does setUp write anything, so a refusal
 * leaves no half-made entry. What the command can't do itself, such as a change of lingering that
 * is refused, comes back as a sudo line for the person to run.
 */
import { statSync } from 'node:fs';
import {
  bootAtLogin,
  bootLingers,
  bootLog,
  bootNoSystemd,
  bootNotStarted,
  bootOff,
  bootOpenHere,
  bootStarted,
  bootStartedAgain,
  bootStillLingers,
  bootUnknown,
  bootUsage,
  bootWasOff,
} from '../../shared/i18n/messages.ts';
import { lockHolder } from '../launch/folderLock.ts';
import { RUN_SETTINGS_EXIT, readRunSettings } from '../run/runSettings.ts';
import type { CommandAnswer } from '../run/runStatus.ts';
import { RUN_WORDS } from '../run/runWords.ts';
import type { ServiceManager } from './serviceManager.ts';
import {
  type EntryContext,
  entryInPlace,
  isStartedByEntry,
  removeEntry,
  setEntryAtLogin,
  writeEntry,
} from './startEntry.ts';

export interface BootContext extends EntryContext {
  readonly user: string;
  /**
   * The lock on this folder tells startNow whether a copy of the app is open.
   */
  readonly dataDir: string;
  /** Where a relative name of the settings file starts. */
  readonly cwd: string;
  readonly loginctl: ServiceManager;
  /** Whether systemd runs this computer; undefined when it can't be told. */
  readonly systemdRuns: () => boolean | undefined;
}

/** Answers `ambrovex start-at-boot`, which has the whole app run without a window whenever this computer does. */
export async function startAtBoot(words: readonly string[], context: BootContext): Promise<CommandAnswer> {
  const asked = askedFor(words);
  if (!asked) return answer(2, [], [bootUsage()]);
  if (asked.off) return answer(0, await undo(context));
  // A file to mend is refused before anything is written.
  const settings = asked.settings === undefined ? undefined : readRunSettings(asked.settings, context.cwd);
  if (settings && !settings.ok) return answer(RUN_SETTINGS_EXIT, [], RUN_WORDS.settings(settings));
  // This succeeds only where the user's own systemd can be reached. If it can't, but systemd does
  // run the computer, the entry is still written and just not started now.
  const isReached = (await context.systemctl('--user', 'show-environment')).ok;
  const runs = isReached || context.systemdRuns();
  // Both false and undefined end here with exit code 1; only false is sure enough to say that
  // there is no systemd.
  if (!runs) return answer(1, [], [runs === false ? bootNoSystemd() : bootUnknown({ user: context.user })]);
  return answer(0, await setUp(context, settings?.file, isReached));
}

async function setUp(
  context: BootContext,
  settings: string | undefined,
  isReached: boolean,
): Promise<readonly string[]> {
  const { user, loginctl, service } = context;
  writeEntry(context, settings);
  await setEntryAtLogin(context, true);
  // Without lingering, systemd runs a user's units only while that user is logged in, so a refusal
  // here means a start at login and not at boot. The switch makes the call fail rather than ask
  // for a password.
  const lingers = (await loginctl('enable-linger', '--no-ask-password', user)).ok;
  return [
    ...(lingers ? [bootLingers({ user })] : [bootAtLogin({ user }), `sudo loginctl enable-linger ${user}`]),
    ...(isReached ? [await startNow(context)] : []),
    bootLog({ command: `journalctl --user --unit ${service}` }),
  ];
}

/** A run that the entry started before begins anew with it. Any other copy that is open stays. */
async function startNow(context: BootContext): Promise<string> {
  const { systemctl, service, dataDir } = context;
  const holder = lockHolder(dataDir);
  // No holder leads to a start, and a holder that the entry started to a restart. Another copy, or
  // a holder whose number isn't known, is left alone, and nothing is started beside it.
  const isItsOwn = holder?.pid !== undefined && (await isStartedByEntry(context, holder.pid));
  if (holder && !isItsOwn) return bootOpenHere();
  const { ok, output } = await systemctl('--user', isItsOwn ? 'restart' : 'start', service);
  if (!ok) return bootNotStarted({ reason: output });
  return isItsOwn ? bootStartedAgain() : bootStarted();
}

async function undo(context: BootContext): Promise<readonly string[]> {
  const { user, systemctl, loginctl, service } = context;
  if (!entryInPlace(context)) return [bootWasOff({ user })];
  // The stop comes while the unit is still in place. The reload comes after the removal, since
  // systemd keeps what it has read until it is told to read again.
  await systemctl('--user', 'stop', service);
  removeEntry(context);
  await systemctl('--user', 'daemon-reload');
  // Lingering holds for all of the user's services, so it is only reported here, not switched off.
  // With --value the answer is the bare word, which can be compared as it is.
  const { output } = await loginctl('show-user', user, '--property=Linger', '--value');
  const lingers =
    output === 'yes' ? [bootStillLingers({ user }), `sudo loginctl disable-linger ${user}`] : [];
  return [bootOff({ user }), ...lingers];
}

/** Whether systemd runs this computer, as its own library tells it. */
export function systemdRuns(folder = '/run/systemd/system'): boolean | undefined {
  try {
    // A missing folder gives undefined here instead of throwing, and so false. Any other failure
    // throws, and then the answer is that it can't be told.
    return statSync(folder, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return undefined;
  }
}

/**
 * Takes three forms: no words, --off alone, or --settings with one value. Others, such as
 * --settings without a file or --off with a further word, give undefined, which startAtBoot
 * answers with the usage and exit code 2.
 */
function askedFor(
  words: readonly string[],
): { readonly off: boolean; readonly settings?: string } | undefined {
  const [first, value, ...more] = words;
  if (first === undefined) return { off: false };
  if (first === '--off' && value === undefined) return { off: true };
  if (first === '--settings' && value !== undefined && more.length === 0)
    return { off: false, settings: value };
  return undefined;
}

function answer(exitCode: number, out: readonly string[], error: readonly string[] = []): CommandAnswer {
  // Every line ends with a line break, and an empty list prints nothing at all.
  const printed = (lines: readonly string[]) => lines.map((line) => `${line}\n`).join('');
  return { exitCode, stdout: printed(out), stderr: printed(error) };
}
