import { spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { z } from 'zod';
import type { DataName } from '../../core/common/dataFolder.ts';
import { writeOwnerOnlyFile } from '../../core/common/ownerOnlyFile.ts';
import type { DataFolderPrivacy } from '../../core/storage/dataFolder/privacy.ts';
import { PERSON_WORD_ARG, type PersonWord } from './launchWords.ts';

/** The process whose launch asked. Its end must end the box. */
export const WORD_REQUESTER_ARG = '--word-requester';

/** How many answers each word's box has. */
export const WORD_BUTTONS = { dock: 1, 'once-closed': 2 } as const satisfies Record<PersonWord, number>;
/** The answer "Open here once it closes". */
export const OPEN_ONCE_CLOSED = 1;

/** In the data folder: which profile is kept for the boxes. A name that holds anything else is left as it is. */
export const WORD_RECORDS = [
  'word-profile.json',
  'word-profile-2.json',
  'word-profile-3.json',
] as const satisfies readonly DataName[];
export const WORD_TEMP_DIR = 'temp';

/** The exit code of a copy whose profile another copy holds. */
export const WORD_HELD_EXIT = 3;

const PROFILE_NAME = /^word-profile-[A-Za-z0-9]{6}$/;
const recordSchema = z.strictObject({ profile: z.string().regex(PROFILE_NAME) });

/** The index of the pressed button; or the word was to be shown and was not; or null: it was taken away before. */
export type PersonReply = number | 'unshown' | null;

/** How this program is started again: its path and what stands before its words. */
export interface WordLauncher {
  readonly program: string;
  readonly args: readonly string[];
}

/** Whether the data folder is closed to other accounts, so that a profile in it is. */
export function wordProfilePrivate(
  platform: NodeJS.Platform,
  judged: DataFolderPrivacy | undefined,
): boolean {
  return platform !== 'win32' || judged?.refused === null;
}

/**
 * Has a copy of the app show one box, and answers what the person pressed. Without a data folder there is nowhere
 * private to show it from.
 */
export async function askPersonWord(
  word: PersonWord,
  launcher: WordLauncher,
  dataFolder: string | null,
  signal?: AbortSignal,
): Promise<PersonReply> {
  if (signal?.aborted) return null;
  if (dataFolder === null) return 'unshown';
  for (const name of WORD_RECORDS) {
    const profile = keptProfile(dataFolder, name);
    if (profile === null) continue;
    mkdirSync(join(profile, WORD_TEMP_DIR), { recursive: true, mode: 0o700 });
    const reply = await showThrough(word, launcher, profile, signal);
    if (signal?.aborted) return null;
    if (reply !== 'held') return reply ?? 'unshown';
  }
  return 'unshown';
}

/** Starts one copy on one profile. Only a whole answer of a copy that ended well counts. */
export function showThrough(
  word: PersonWord,
  { program, args }: WordLauncher,
  profile: string,
  signal?: AbortSignal,
): Promise<number | 'held' | null> {
  const temp = join(profile, WORD_TEMP_DIR);
  const words = [
    `${PERSON_WORD_ARG}=${word}`,
    `--user-data-dir=${profile}`,
    `${WORD_REQUESTER_ARG}=${process.pid}`,
  ];
  return new Promise((resolve) => {
    const copy = spawn(program, [...args, ...words], {
      env: { ...process.env, TMPDIR: temp, TEMP: temp, TMP: temp },
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const end = () => copy.kill('SIGKILL');
    signal?.addEventListener('abort', end, { once: true });
    let said = '';
    copy.stdout.setEncoding('utf8').on('data', (text: string) => {
      said += text;
    });
    copy.on('error', () => resolve(null));
    copy.on('close', (code) => {
      signal?.removeEventListener('abort', end);
      const reply = /^\d$/.test(said) ? Number(said) : WORD_BUTTONS[word];
      if (code === WORD_HELD_EXIT) resolve('held');
      else resolve(code === 0 && reply < WORD_BUTTONS[word] ? reply : null);
    });
  });
}

/** Shows words one after another: each call waits until the word before it has answered, however it ended. */
export function oneWordAtATime(): <Reply>(ask: () => Promise<Reply>) => Promise<Reply> {
  let last: Promise<unknown> = Promise.resolve();
  return (ask) => {
    const asked = last.then(ask, ask);
    last = asked;
    return asked;
  };
}

/** The profile that a record keeps, drawn now where there is none yet; null for a name that holds something else. */
function keptProfile(dataFolder: string, recordName: string): string | null {
  const path = join(dataFolder, recordName);
  try {
    const record = recordSchema.parse(JSON.parse(readFileSync(path, 'utf8')));
    return join(dataFolder, record.profile);
  } catch (error) {
    if (!(error instanceof Error && 'code' in error && error.code === 'ENOENT')) return null;
  }
  const profile = `word-profile-${randomBytes(3).toString('hex')}`;
  writeOwnerOnlyFile(path, `${JSON.stringify({ profile })}\n`);
  return join(dataFolder, profile);
}

/** Whether a folder is one that boxes are shown from. */
export function isWordProfile(folder: string): boolean {
  return PROFILE_NAME.test(basename(folder));
}
