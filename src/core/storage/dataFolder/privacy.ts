import { mkdirSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import {
  dataFolderUncheckedMessage,
  dataFolderUncheckedTitle,
  dataFolderUnfinishedMessage,
  dataFolderUnfinishedTitle,
  dataFolderUnsafeMessage,
  dataFolderUnsafeTitle,
} from '../../../shared/i18n/messages.ts';

/** In the data folder; the process's temporary files go here where other accounts reach the system's. */
export const PRIVATE_TEMP_DIR = 'private-temp';

export const UNSAFE_FOLDER_TITLE = dataFolderUnsafeTitle;
export const UNCHECKED_FOLDER_TITLE = dataFolderUncheckedTitle;
export const UNFINISHED_FOLDER_TITLE = dataFolderUnfinishedTitle;

/** Descriptors to give to paths, then paths whose descriptors to tell, all in SDDL. */
export interface AccessAsk {
  readonly set: readonly { readonly path: string; readonly sddl: string }[];
  readonly read: readonly string[];
}

export interface AccessAnswer {
  /** The security id of the account that was asked as. */
  readonly user: string;
  readonly set: readonly { readonly path: string; readonly error: string | null }[];
  readonly read: readonly {
    readonly path: string;
    readonly sddl: string | null;
    readonly error: string | null;
  }[];
}

export interface DataFolderPrivacy {
  /** Unsafe: the folder can't be closed. Unchecked: nobody could be asked. Unfinished: closing it stopped midway. */
  readonly refused: { readonly kind: 'unsafe' | 'unchecked' | 'unfinished' } | null;
  /** The private temporary folder, when it is in use. */
  readonly temp: string | null;
}

/** Full access for the owner, the system and its administrators, and nothing taken over from the folder above. */
const OWNER_ONLY = 'D:PAI(A;OICI;FA;;;OW)(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)';
const TRUSTED = new Set(['OW', 'CO', 'SY', 'BA', 'S-1-3-0', 'S-1-3-4', 'S-1-5-18', 'S-1-5-32-544']);

/**
 * Closes the data folder to other accounts on Windows, and moves this process's temporary files into it where
 * others reach the system's folder for them. Elsewhere the files' modes already keep it to its owner.
 */
export async function keepDataFolderPrivate(
  platform: string,
  dataFolder: string,
  environment: Record<string, string | undefined>,
  systemTemp: string,
  run: (ask: AccessAsk) => Promise<AccessAnswer>,
): Promise<DataFolderPrivacy> {
  if (platform !== 'win32') return { refused: null, temp: null };
  let answer: AccessAnswer;
  try {
    mkdirSync(dataFolder, { recursive: true });
    answer = await run({ set: [{ path: dataFolder, sddl: OWNER_ONLY }], read: [dataFolder, systemTemp] });
  } catch {
    return { refused: { kind: 'unchecked' }, temp: null };
  }
  const failure = answer.set.find(({ path }) => path === dataFolder)?.error;
  if (failure) return { refused: { kind: stoppedMidway(failure) ? 'unfinished' : 'unsafe' }, temp: null };
  const reached = (path: string) => {
    const told = answer.read.find((read) => read.path === path);
    return told !== undefined && othersReach(told.sddl, answer.user);
  };
  if (reached(dataFolder)) return { refused: { kind: 'unsafe' }, temp: null };
  if (!reached(systemTemp)) return { refused: null, temp: null };
  const temp = join(dataFolder, PRIVATE_TEMP_DIR);
  mkdirSync(temp, { recursive: true });
  environment.TEMP = temp;
  environment.TMP = temp;
  return { refused: null, temp };
}

/** What to tell the person about a folder that must not be opened, in their language. */
export function dataFolderRefusal(
  folder: string,
  { refused }: DataFolderPrivacy,
): { readonly title: string; readonly message: string } | null {
  switch (refused?.kind) {
    case 'unsafe':
      return { title: UNSAFE_FOLDER_TITLE(), message: dataFolderUnsafeMessage({ folder }) };
    case 'unchecked':
      return { title: UNCHECKED_FOLDER_TITLE(), message: dataFolderUncheckedMessage({ folder }) };
    case 'unfinished':
      return { title: UNFINISHED_FOLDER_TITLE(), message: dataFolderUnfinishedMessage({ folder }) };
    case undefined:
      return null;
  }
}

/** Removes what earlier launches left. What another program still holds open waits for the next launch. */
export function clearPrivateTemp(folder: string): void {
  for (const name of readdirSync(folder)) {
    try {
      rmSync(join(folder, name), { recursive: true, force: true });
    } catch (error) {
      console.warn(`[ambrovex] ${join(folder, name)} could not be removed yet:`, error);
    }
  }
}

function stoppedMidway(error: string): boolean {
  return /IOException|another process/i.test(error);
}

/** A descriptor without a list of who may enter lets everyone in; so does one that nobody could read. */
function othersReach(sddl: string | null, user: string): boolean {
  const entries = sddl?.split('D:')[1]?.match(/\([^)]*\)/g);
  if (!entries) return true;
  return entries.some((entry) => {
    const [type, , , , , account] = entry.slice(1, -1).split(';');
    return type !== 'D' && account !== undefined && account !== user && !TRUSTED.has(account);
  });
}
