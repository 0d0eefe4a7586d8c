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
  'outside-words.md',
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
