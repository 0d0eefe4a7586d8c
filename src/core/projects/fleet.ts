import { lstat, mkdir, readlink, realpath, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { projectsFolderExists, projectsNameTaken, projectsNameWrong } from '../../shared/i18n/messages.ts';
import { PERSONAL_WORKSPACE_NAME } from '../common/paths.ts';
import { unlessMissing } from '../common/unlessMissing.ts';

const NAME_BYTES_MAX = 200;
// biome-ignore lint/suspicious/noControlCharactersInRegex: They are what no name may hold.
const NOT_IN_A_NAME = /[/\\:\u0000-\u001f\u007f]/;
const NOT_A_NAME: ReadonlySet<string> = new Set(['', '.', '..', '.git']);

/** A project's name as it was typed. It names a folder, so whatever could lead out of one is refused. */
export function projectName(typed: string): string {
  const name = typed.trim();
  if (NOT_A_NAME.has(name) || NOT_IN_A_NAME.test(name) || Buffer.byteLength(name) > NAME_BYTES_MAX) {
    throw new Error(projectsNameWrong({ name: typed }));
  }
  return name;
}

/** The first of "name", "name-2", "name-3" and so on for which the question is answered with yes. */
export async function firstName(name: string, suits: (name: string) => Promise<boolean>): Promise<string> {
  for (let number = 1; ; number += 1) {
    const next = number === 1 ? name : `${name}-${number}`;
    if (await suits(next)) return next;
  }
}

/**
 * The app's own folder of projects. Each project has its name there: as a real folder, or as a link to where it lies. A
 * link that no project goes by is what a stopped change left, and counts as none.
 */
export class Fleet {
  readonly root: string;
  readonly #names: () => readonly string[];
  /** Names of projects that are being made. */
  readonly #taken = new Set<string>();

  constructor(root: string, namesOfProjects: () => readonly string[]) {
    this.root = root;
    this.#names = namesOfProjects;
  }

  async isFree(name: string): Promise<boolean> {
    const folded = name.toLowerCase();
    if (folded === PERSONAL_WORKSPACE_NAME || this.#named(folded)) return false;
    const there = await unlessMissing(lstat(join(this.root, name)));
    return there === undefined || there.isSymbolicLink();
  }

  /** Keeps a name from everybody else until the returned function is called. */
  take(name: string): () => void {
    this.#taken.add(name);
    return () => this.#taken.delete(name);
  }

  async refuseTaken(name: string): Promise<void> {
    if (await this.isFree(name)) return;
    const path = join(this.root, name);
    if (this.#named(name.toLowerCase())) throw new Error(projectsNameTaken({ name }));
    throw new Error(projectsFolderExists({ path }));
  }

  /** Gives a project's folder its name here; one that lies here under that name has it already. */
  async enter(name: string, path: string): Promise<void> {
    const place = join(this.root, name);
    if (place === path) return;
    await mkdir(this.root, { recursive: true, mode: 0o700 });
    if ((await unlessMissing(lstat(place)))?.isSymbolicLink()) await rm(place);
    await symlink(path, place, 'junction');
  }

  /** Gives a project another name; its folder stays where it is, also when that is here. */
  async rename(path: string, former: string, name: string): Promise<void> {
    const isSpelling = former.toLowerCase() === name.toLowerCase();
    if (!isSpelling && join(this.root, name) !== path) await this.refuseTaken(name);
    // Some disks take "Web" and "web" for one.
    if (isSpelling) await this.leave(former);
    await this.enter(name, path);
    if (!isSpelling) await this.leave(former);
  }

  /** Takes a name away. Only a link goes, never a folder. */
  async leave(name: string): Promise<void> {
    const place = join(this.root, name);
    if ((await unlessMissing(lstat(place)))?.isSymbolicLink()) await rm(place);
  }

  /** Whether a path is this folder itself or a link in it, however it is written. */
  async holdsAsName(path: string): Promise<boolean> {
    const root = await unlessMissing(realpath(this.root));
    if (root === undefined) return false;
    if ((await unlessMissing(realpath(path))) === root) return true;
    if ((await unlessMissing(realpath(join(path, '..')))) !== root) return false;
    return (await unlessMissing(readlink(path)).catch(() => undefined)) !== undefined;
  }

  #named(folded: string): boolean {
    return [...this.#names(), ...this.#taken].some((name) => name.toLowerCase() === folded);
  }
}
