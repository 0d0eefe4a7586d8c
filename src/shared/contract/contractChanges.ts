/** What a folder of changes holds: the major it stands on, and the named changes since. */
export interface ContractChanges {
  readonly major: number;
  readonly names: readonly string[];
}

const MAJOR_FILE = /^major-([1-9]\d*)\.md$/;
const CHANGE_FILE = /^([a-z][a-z0-9]*(?:-[a-z0-9]+)*)\.md$/;

/** The files of `changes/`, beside its README. */
export const CONTRACT_CHANGE_FILES = [
  'major-16.md',
  'card-drafts.md',
  'card-words.md',
  'removal-notice.md',
  'sign-in-return.md',
  'window-asks.md',
] as const;

export const CONTRACT_CHANGES: ContractChanges = readContractChanges(CONTRACT_CHANGE_FILES);

/** Reads a folder by its file names. A file that is not named for a change is refused, and so is a second major. */
export function readContractChanges(files: readonly string[]): ContractChanges {
  const majors = files.flatMap((file) => MAJOR_FILE.exec(file)?.[1] ?? []);
  const [major] = majors;
  if (major === undefined) throw new Error('The contract changes have no major file.');
  if (majors.length > 1) throw new Error(`The contract changes have ${majors.length} major files.`);
  const names = files.filter((file) => !MAJOR_FILE.test(file)).map(changeName);
  return { major: Number(major), names };
}

function changeName(file: string): string {
  const name = CHANGE_FILE.exec(file)?.[1];
  if (name === undefined) {
    throw new Error(
      `${file} is not named for a contract change: lower-case words joined by hyphens, and ".md".`,
    );
  }
  return name;
}

/** The contract version that the changes allow: only a major moves it. */
export function protocolVersionOf({ major }: ContractChanges): string {
  return `${major}.0.0`;
}

/** A change by its name, for code that depends on it; refused when no file declares it. */
export function contractChange(name: string, changes: ContractChanges = CONTRACT_CHANGES): string {
  if (changes.names.includes(name)) return name;
  throw new Error(`No contract change is named ${name}`);
}

/** Whether a peer listed a change; one that listed nothing has none. */
export function listsChange(listed: readonly string[] | null | undefined, change: string): boolean {
  return listed?.includes(change) ?? false;
}

export type ViewsDeclaration = 'keep' | 'break';

/** What a major's file says of older views. */
// Waits for its first caller.
export function viewsDeclaration(majorFile: string): ViewsDeclaration {
  const said = [...majorFile.matchAll(/^Views: (keep|break)\.$/gm)].map(([, views]) => views);
  if (said.length === 1 && (said[0] === 'keep' || said[0] === 'break')) return said[0];
  throw new Error('A major file says exactly once, on a line of its own, "Views: keep." or "Views: break."');
}

/** Whether the oldest major whose views are served fits what the major says of them. */
// Waits for its first caller.
export function viewFloorAgrees(major: number, views: ViewsDeclaration, floor: number): boolean {
  return views === 'break' ? floor === major : floor < major;
}
