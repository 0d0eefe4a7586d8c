import { existsSync, readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { sameValue } from '../../../shared/common/sameValue.ts';
import { writeOwnerOnlyFile } from '../../common/ownerOnlyFile.ts';
import { removeAll } from '../../common/removeWhole.ts';
import { unlessMissing } from '../../common/unlessMissing.ts';
import { type BuiltPanel, builtPanelSchema, type PanelBuilds } from './builtPanel.ts';

const placedSchema = z.object({ builtFor: z.string(), panels: z.array(builtPanelSchema) });
type Placed = z.infer<typeof placedSchema>;

/** The panels as they stand on the rails, kept beside what they were compiled to. A panel that is changed keeps that until it is placed. */
export class PlacedPanels {
  readonly #builds: PanelBuilds;
  readonly #path: string;

  constructor(builds: PanelBuilds) {
    this.#builds = builds;
    this.#path = join(builds.cacheRoot, 'placed.json');
  }

  /** Whether any stood there last, also under another version of the app. */
  get haveStood(): boolean {
    return this.#kept().panels.length > 0;
  }

  /** Whether a runbook's panel stood there last under the id, also under another version of the app. */
  isOfRunbook(id: string): boolean {
    return this.#kept().panels.some((panel) => panel.id === id && panel.runbook !== undefined);
  }

  /** Those that can still be drawn: the modules of another version of the app are gone. */
  read(): readonly BuiltPanel[] {
    const { builtFor, panels } = this.#kept();
    if (builtFor !== this.#builds.builtFor) return [];
    return panels.filter((built) =>
      [built.panel, built.server].every((module) => module === null || existsSync(module.entryPath)),
    );
  }

  keep(panels: readonly BuiltPanel[]): void {
    const { builtFor } = this.#builds;
    const placed = { builtFor, panels: [...panels] };
    if (!sameValue(this.#kept(), placed)) writeOwnerOnlyFile(this.#path, JSON.stringify(placed));
  }

  /** Deletes what was compiled for versions that nobody shows any more. */
  async clearOthers(panels: readonly BuiltPanel[]): Promise<void> {
    const { cacheRoot } = this.#builds;
    const kept = new Set(panels.flatMap(({ panel, server }) => [panel?.outputDir, server?.outputDir]));
    const folders = (await unlessMissing(readdir(cacheRoot, { withFileTypes: true }))) ?? [];
    for (const folder of folders.filter((entry) => entry.isDirectory())) {
      for (const build of await readdir(join(cacheRoot, folder.name))) {
        const path = join(cacheRoot, folder.name, build);
        if (!kept.has(path)) await removeAll(path);
      }
    }
  }

  /** All of it is made again from the panels, so a file that can't be read, as of another version of the app, is written over. */
  #kept(): Placed {
    try {
      return placedSchema.parse(JSON.parse(readFileSync(this.#path, 'utf8')));
    } catch {
      return { builtFor: this.#builds.builtFor, panels: [] };
    }
  }
}
