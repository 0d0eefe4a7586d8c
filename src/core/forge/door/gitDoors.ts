import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { defaultBranchOf } from '../../git/defaultBranch.ts';
import { hostEnv, type TaskShell } from '../../processes/hostEnv.ts';
import type { ForgeSignIns } from '../signIns/forgeSignIns.ts';
import { shellThroughDoor } from './doorShell.ts';
import { GitDoor } from './gitDoor.ts';

const HOOKS = fileURLToPath(new URL('../../../../resources/crew-hooks', import.meta.url));

/** The project that a task works on, as its git reaches it. */
export interface DoorProject {
  /** The captain's own folder of it; absent where the task works right there. */
  readonly folder?: string | undefined;
  readonly origin: string | null;
  /** The captain's fork, to which contributions are pushed. */
  readonly fork?: string | undefined;
  readonly defaultBranch?: () => Promise<string>;
}

export interface GitDoorsOptions {
  readonly signIns: Pick<ForgeSignIns, 'addressOf' | 'gitHosts' | 'gitSignIn'>;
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
    const places = [origin, fork].flatMap((address) => (address ? (projectAt(address) ?? []) : []));
    const { key, port } = await this.#door.grant(task, {
      writesTo: () => places.map(({ host, path }) => `${host}/${path}`),
      defaultBranch: defaultBranch ?? (async () => (folder ? (await defaultBranchOf(folder)).name : 'main')),
    });
    const [own] = places;
    return shellThroughDoor(
      {
        ...{ port, key, hosts: this.#options.signIns.gitHosts() },
        ...(own && {
          project: {
            web: `https://${own.host}/${own.path}`,
            ssh: [`git@${own.host}:${own.path}`, `ssh://git@${own.host}/${own.path}`],
          },
        }),
        ...(folder !== undefined && {
          captains: { repository: join(folder, '.git'), settings: this.#captainsSettings() },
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

  #captainsSettings(): string {
    if (this.#settings === undefined) {
      const path = join(this.#options.settingsFolder, 'captains-folder');
      writeOwnerOnlyFile(path, `[core]\n\thooksPath = ${JSON.stringify(HOOKS)}\n`);
      this.#settings = path;
    }
    return this.#settings;
  }
}

/** Host and path of a project's address, whichever way it is written. */
function projectAt(address: string): { readonly host: string; readonly path: string } | undefined {
  const [, named, short] = /^[\w.-]+@([\w.-]+):(?!\/\/)(.+)$/.exec(address) ?? [];
  const url = named === undefined ? URL.parse(address) : undefined;
  const host = named ?? url?.hostname;
  const path = (short ?? url?.pathname.slice(1) ?? '').replace(/\/$/, '').replace(/\.git$/, '');
  return host && path ? { host, path: decodeURIComponent(path) } : undefined;
}
