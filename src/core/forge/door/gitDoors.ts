import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isPublicForgeHost } from '../../../shared/forge/forgeKinds.ts';
import { forgeOf } from '../../../shared/forge/forgeOf.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { defaultBranchOf } from '../../git/defaultBranch.ts';
import { gitFound } from '../../git/gitProcess.ts';
import { hostEnv, type TaskShell } from '../../processes/hostEnv.ts';
import type { ForgeSignIns } from '../signIns/forgeSignIns.ts';
import { type DoorPlace, shellThroughDoor } from './doorShell.ts';
import { GitDoor } from './gitDoor.ts';

const HOOKS = fileURLToPath(new URL('../../../../resources/crew-hooks', import.meta.url));

/** The project that a task works on, as its git reaches it. */
export interface DoorProject {
  /** The captain's own folder of it; absent where the task works right there. */
  readonly folder?: string | undefined;
  readonly origin: string | null;
  /** The captain's fork, to which contributions are pushed. It can be made while the task is under way. */
  readonly fork?: () => string | undefined;
  readonly defaultBranch?: () => Promise<string>;
}

export interface GitDoorsOptions {
  readonly signIns: Pick<ForgeSignIns, 'addressOf' | 'gitHosts' | 'gitSignIn' | 'knownHosts'>;
  /** Where the settings lie that a crewmate's git reads in the captain's own folder. */
  readonly settingsFolder: string;
  readonly now: () => number;
}

/** Gives each task's git a way to the code hosts on which no token stands and the default branch doesn't move. */
export class GitDoors {
  readonly #options: GitDoorsOptions;
  readonly #door: GitDoor;
  #settings: string | undefined;

  constructor(options: GitDoorsOptions) {
    const { signIns, now } = options;
    this.#options = options;
    this.#door = new GitDoor({
      now,
      signIn: (host) => signIns.gitSignIn(host),
      addressOf: (host) => signIns.addressOf(host),
    });
  }

  async shellOf(task: string, { folder, origin, fork, defaultBranch }: DoorProject): Promise<TaskShell> {
    const own = this.#placesOf(origin);
    const projects = [...own, ...this.#placesOf(fork?.())];
    const { key, port } = await this.#door.grant(task, {
      writesTo: () => [...own, ...this.#placesOf(fork?.())].map(({ host, path }) => `${host}/${path}`),
      defaultBranch: defaultBranch ?? (async () => (folder ? (await defaultBranchOf(folder)).name : 'main')),
    });
    return shellThroughDoor(
      {
        ...{ port, key, projects, hosts: this.#options.signIns.gitHosts() },
        ...(folder !== undefined && {
          captains: { repository: await repositoryIn(folder), settings: this.#captainsSettings() },
        }),
      },
      hostEnv(),
    );
  }

  withdraw(task: string): void {
    this.#door.withdraw(task);
  }

  close(): void {
    this.#door.close();
  }

  /** None for a project that lies on no host. */
  #placesOf(address: string | null | undefined): readonly DoorPlace[] {
    if (!address) return [];
    const { kind, host, owner, name } = forgeOf(address, this.#options.signIns.knownHosts());
    if (!host || !owner || !name) return [];
    const plain = `${owner}/${name}`;
    // Such a server has a word before the project that its ssh addresses lack.
    const isBare = kind === 'bitbucket' && !isPublicForgeHost(host) && !/^scm\//i.test(plain);
    const path = isBare ? `scm/${plain}` : plain;
    const usual = [
      `https://${this.#options.signIns.addressOf(host)}/${path}`,
      `git@${host}:${plain}`,
      `ssh://git@${host}/${plain}`,
    ];
    const asWritten = address
      .trim()
      .replace(/\/$/, '')
      .replace(/\.git$/i, '');
    return [{ host, path, addresses: [...new Set([...usual, asWritten])] }];
  }

  #captainsSettings(): string {
    if (this.#settings === undefined) {
      const path = join(this.#options.settingsFolder, 'captains-folder');
      writeOwnerOnlyFile(path, `[core]\n\thooksPath = ${JSON.stringify(HOOKS)}\n`);
      this.#settings = path;
    }
    return this.#settings;
  }
}

/** A project can itself be a part of another, or a second working copy: its repository then lies elsewhere. */
async function repositoryIn(folder: string): Promise<string> {
  const own = join(folder, '.git');
  const found = await unlessMissing(stat(own));
  return found?.isFile() ? ((await gitFound(folder, ['rev-parse', '--absolute-git-dir'])) ?? own) : own;
}
