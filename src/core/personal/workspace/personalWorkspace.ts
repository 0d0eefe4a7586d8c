import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { PERSONAL_ENTRY_FILES } from '../../../shared/panels/panelFiles.ts';
import { PERSONAL_ID_PATTERN } from '../../../shared/panels/panelId.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { gitAsApp } from '../../git/appGit.ts';
import { isGitRepo } from '../../git/gitProcess.ts';
import { type NamingRule, namedSubject } from '../../git/naming.ts';
import type { BuiltWorkspace } from '../building/liveBuilds.ts';
import { extensionSources, type PanelSource, readStamp, stampOrigin } from './panelSources.ts';
import { type SeededWorkspace, seedPersonalWorkspace } from './seedPersonalWorkspace.ts';
import {
  type CommitAnswer,
  changedExtensionIds,
  commitPaths,
  commitWorkspace,
  removeExtension,
} from './workspaceCommits.ts';

export interface PersonalWorkspaceOptions {
  readonly dir: string;
  readonly namingRule: () => NamingRule | null;
  /** What is to be said of a panel's sources; empty where there is nothing. */
  readonly lint: (sources: readonly PanelSource[]) => Promise<string>;
}

/** The folder in which the captain's own panels lie. Whatever changes it waits its turn. */
export class PersonalWorkspace implements BuiltWorkspace {
  readonly dir: string;
  readonly #options: PersonalWorkspaceOptions;
  readonly #writes = new QueueOfOne();

  constructor(options: PersonalWorkspaceOptions) {
    this.dir = options.dir;
    this.#options = options;
  }

  /** Makes it where there is none yet. */
  seed(): Promise<SeededWorkspace> {
    const { dir, namingRule } = this.#options;
    return this.#writes.run(() => seedPersonalWorkspace({ dir, namingRule: namingRule() }));
  }

  async exists(): Promise<boolean> {
    return (await unlessMissing(readdir(this.dir))) !== undefined;
  }

  /** Every folder that holds a panel, whatever its manifest says. */
  async panelIds(): Promise<readonly string[]> {
    return (await this.#panelFolders()).filter((name) => PERSONAL_ID_PATTERN.test(name));
  }

  async misnamedPanels(): Promise<readonly string[]> {
    return (await this.#panelFolders()).filter((name) => !PERSONAL_ID_PATTERN.test(name));
  }

  async #panelFolders(): Promise<readonly string[]> {
    const entries = (await unlessMissing(readdir(this.dir, { withFileTypes: true }))) ?? [];
    const found = entries.map(async (entry) => {
      if (!entry.isDirectory() || entry.name.startsWith('.')) return [];
      // One that can't be read, or that went meanwhile, keeps no other from being found.
      const files = await readdir(join(this.dir, entry.name)).catch((): string[] => []);
      return Object.values(PERSONAL_ENTRY_FILES).some((file) => files.includes(file)) ? [entry.name] : [];
    });
    return (await Promise.all(found)).flat().sort();
  }

  /** A folder without a panel counts once it names the task that makes it one; one that was deleted never does. */
  async changedIds(): Promise<readonly string[]> {
    const [changed, panels] = await Promise.all([changedExtensionIds(this.dir), this.panelIds()]);
    const stamps = await Promise.all(changed.map((id) => this.readStamp(id)));
    return changed.filter((id, index) => panels.includes(id) || stamps[index] !== null);
  }

  readStamp(id: string): Promise<string | null> {
    return readStamp(this.dir, id);
  }

  stamp(id: string, taskId: string): Promise<void> {
    return stampOrigin(this.dir, id, taskId);
  }

  commit(message: string, except: readonly string[] = []): Promise<CommitAnswer> {
    const { dir, namingRule } = this.#options;
    return this.#writes.run(() => commitWorkspace(dir, message, namingRule(), except));
  }

  /** Commits what lies at a path, whatever else has changed. */
  commitOnly(subject: string, path: string): Promise<CommitAnswer> {
    const { dir, namingRule } = this.#options;
    return this.#writes.run(async () => {
      await gitAsApp(dir, ['add', '--', path]);
      return commitPaths(dir, namedSubject(subject, namingRule()), [path]);
    });
  }

  async lint(id: string): Promise<string> {
    return this.#options.lint(await extensionSources(this.dir, id));
  }

  /** Deletes a panel of the captain's own, in a commit of its own where one can be made. */
  remove(id: string): Promise<CommitAnswer> {
    const { dir, namingRule } = this.#options;
    const subject = namedSubject(`remove ${id} on the captain's word`, namingRule());
    return this.#writes.run(async () => {
      const inGit = await isGitRepo(dir);
      return removeExtension(dir, id, inGit ? subject : undefined);
    });
  }
}
