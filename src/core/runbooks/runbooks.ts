import { createHash } from 'node:crypto';
import { cpSync, existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import {
  type RunbookCondition,
  type RunbookCopy,
  type RunbookManifest,
  type RunbookView,
  type RunbookWork,
  runbookMatches,
} from '../../shared/records/runbook.ts';
import { Listeners } from '../common/listeners.ts';
import type { NamingRule } from '../git/naming.ts';
import {
  type FoundRunbook,
  type RunbookSkill,
  readRunbook,
  readSkill,
  runbookFolders,
} from './readRunbook.ts';
import { readGuidance, runbookPath } from './runbookPath.ts';

/** The built-ins in the order in which their passages follow one another. */
export const BUILTIN_RUNBOOK_ORDER = [
  'casual',
  'sequences',
  'care',
  'testing',
  'delivery',
  'comments',
  'naming',
  'batches',
  'programs',
  'cleanup',
  'secrets',
  'feedback',
  'lessons',
  'architecture',
] as const;

export interface RunbooksOptions {
  /** The folder of the app's own runbooks. */
  readonly builtins: string;
  /** The folder in which the person keeps theirs. */
  readonly own?: string | undefined;
  readonly settings: {
    getRunbookStates(): Readonly<Record<string, boolean>>;
    setRunbookStates(states: Readonly<Record<string, boolean>>): void;
  };
}

/** A runbook that somebody else made and the person took in. */
export interface AddedRunbook {
  readonly id: string;
  readonly folder: string;
}

/** A panel that a runbook brings. */
export interface RunbookPanelEntry {
  readonly id: string;
  readonly runbook: string;
  readonly dir: string;
  /** Its maker's name; null for the person's own. */
  readonly by: string | null;
}

interface UsedRunbook extends FoundRunbook {
  readonly manifest: RunbookManifest;
}

/** What crewmates of one kind of work are told and can call up. */
export interface CrewGuidance {
  readonly text: string;
  readonly skills: readonly RunbookSkill[];
}

/** The folders of guidance and their switches. Every text is built from what they hold and how they stand when it is asked for. */
export class Runbooks {
  readonly #options: RunbooksOptions;
  readonly #changes = new Listeners<[]>();
  #readBuiltins: readonly FoundRunbook[] | undefined;
  #added: () => readonly AddedRunbook[] = () => [];
  /** Patterns of naming rules that took too long on some name, until the app starts again. */
  readonly #hanging = new Set<string>();

  constructor(options: RunbooksOptions) {
    this.#options = options;
  }

  /** Hears whenever other runbooks are on than before, or other ones are there. */
  get subscribe() {
    return this.#changes.subscribe;
  }

  /** Hands over which runbooks of others the person took in. Whoever changes that calls `addedChanged`. */
  followAdded(added: () => readonly AddedRunbook[]): void {
    this.#added = added;
  }

  /** Others are there than before. One that was taken in just now is on or off as it says itself, whatever had its id before. */
  addedChanged(id?: string): void {
    const taken = this.#found().find((one) => one.id === id)?.manifest;
    if (taken) this.set(taken.id, !taken.startsOff);
    else this.#changes.tell();
  }

  /** Whether the app's own runbooks or the person's have the id. */
  isTaken(id: string): boolean {
    return this.#found().some((one) => one.id === id && one.source !== 'installed');
  }

  /** The name of the runbook that no longer says how changes are named once this one, or this version of it, is added. */
  turnedOffBy({ id, naming, startsOff }: RunbookManifest): string | undefined {
    const isThere = this.#found().some((one) => one.id === id);
    const isOn = isThere ? this.isOn(id) : !startsOff;
    const now = this.#used().find(({ manifest }) => manifest.naming)?.manifest;
    return naming && isOn && now?.id !== id ? now?.name : undefined;
  }

  /** The panels that the runbooks bring, while they are on. */
  panels(): readonly RunbookPanelEntry[] {
    return this.#used().flatMap(({ folder, source, manifest: { id, author, panels } }) =>
      panels.map((panel) => ({
        id: `${id}-${basename(panel)}`,
        runbook: id,
        dir: runbookPath(folder, panel),
        by: source === 'yours' ? null : author,
      })),
    );
  }

  list(): readonly RunbookView[] {
    const used = new Set(this.#used().map(({ id }) => id));
    return this.#found().map(({ id, manifest, source, folder, error }) => {
      const problem = this.#hangs(manifest)
        ? 'Its naming rule takes too long, so no name is held to it.'
        : error;
      return {
        id,
        name: manifest?.name ?? id,
        description: manifest?.description ?? '',
        author: manifest?.author ?? '',
        enabled: manifest !== undefined && used.has(id),
        source,
        ...(source === 'yours' && { path: folder }),
        ...(problem !== undefined && { error: problem }),
      };
    });
  }

  builtins(): readonly RunbookManifest[] {
    return this.#found().flatMap(({ source, manifest }) =>
      source === 'builtin' && manifest ? [manifest] : [],
    );
  }

  /**
   * Of several runbooks that say how changes are named, the one that was turned on last holds alone. When that is turned off,
   * none takes its place by itself.
   */
  set(id: string, on: boolean): void {
    const { settings } = this.#options;
    const known = this.#found();
    const runbook = known.find((one) => one.id === id);
    if (!runbook) throw new Error(`The runbook "${id}" is not available.`);
    const { naming } = runbook.manifest ?? {};
    const others = naming && (on || this.isOn(id)) ? known.filter((one) => one.manifest?.naming) : [];
    settings.setRunbookStates({
      ...settings.getRunbookStates(),
      ...Object.fromEntries(others.map((other) => [other.id, false])),
      [id]: on,
    });
    if (naming) this.#hanging.delete(naming.pattern);
    this.#changes.tell();
  }

  isOn(id: string): boolean {
    return this.#used().some((runbook) => runbook.id === id);
  }

  /** The host's wakes that the runbooks ask for. */
  wakes(): ReadonlySet<string> {
    return new Set(this.#used().flatMap(({ manifest }) => manifest.wakes));
  }

  /** What the steerwright is told, and a digest by which a change of it shows. */
  steerwright(): { readonly text: string; readonly sha: string } {
    const text = this.#used()
      .flatMap(({ folder, manifest: { name, steerwright } }) =>
        steerwright ? [underHeading(name, readGuidance(folder, steerwright))] : [],
      )
      .join('\n\n');
    return { text, sha: createHash('sha256').update(text).digest('hex') };
  }

  crew(work: RunbookWork): CrewGuidance {
    const skills = this.#used().flatMap(({ folder, manifest }) =>
      forWork(manifest.skills, work).map((skill) => readSkill(folder, skill.folder)),
    );
    return { text: this.crewSections(work).join('\n\n'), skills: firstOfEachName(skills) };
  }

  crewSections(work: RunbookWork): readonly string[] {
    return this.#used().flatMap(({ folder, manifest }) =>
      forWork(manifest.crew, work).map(({ file }) => readGuidance(folder, file)),
    );
  }

  /** The rule by which commits and changes are named; nothing while no runbook has one. */
  naming(): NamingRule | undefined {
    const naming = this.#used().find(({ manifest }) => manifest.naming && !this.#hangs(manifest))?.manifest
      .naming;
    return naming && { ...naming, failed: () => void this.#hanging.add(naming.pattern) };
  }

  #hangs(manifest: RunbookManifest | undefined): boolean {
    return manifest?.naming !== undefined && this.#hanging.has(manifest.naming.pattern);
  }

  /** A runbook of the person's own with everything that a built-in holds. */
  copy({ of: id, ...copy }: RunbookCopy): RunbookView {
    const { own } = this.#options;
    const runbook = this.#found().find((one) => one.id === id && one.source === 'builtin');
    if (!runbook?.manifest || own === undefined) throw new Error(`The runbook "${id}" is not available.`);
    const folder = join(own, copy.id);
    if (existsSync(folder) || this.#found().some((one) => one.id === copy.id)) {
      throw new Error(`The id "${copy.id}" is already taken.`);
    }
    // It is there only once it is whole.
    const draft = join(own, `.${copy.id}`);
    rmSync(draft, { recursive: true, force: true });
    cpSync(runbook.folder, draft, { recursive: true });
    const manifest = { ...runbook.manifest, ...copy, author: 'You' };
    writeFileSync(join(draft, 'runbook.json'), `${JSON.stringify(manifest, null, 2)}\n`);
    renameSync(draft, folder);
    this.#changes.tell();
    const view = this.list().find((one) => one.id === copy.id);
    if (view === undefined) throw new Error(`The copy of "${id}" can't be read.`);
    return view;
  }

  /** The folder in which the person keeps their own; it is there afterwards. */
  ownFolder(): string {
    const { own } = this.#options;
    if (own === undefined) throw new Error('This computer keeps no runbooks of your own.');
    mkdirSync(own, { recursive: true, mode: 0o700 });
    return own;
  }

  /** The folder of a runbook. */
  folderOf(id: string): string | undefined {
    return this.#found().find((runbook) => runbook.id === id)?.folder;
  }

  #found(): readonly FoundRunbook[] {
    const { own } = this.#options;
    const found = [
      ...this.#builtins(),
      ...(own === undefined
        ? []
        : runbookFolders(own).map((name) => readRunbook(join(own, name), name, 'yours'))),
      ...this.#added().map(({ id, folder }) => readRunbook(folder, id, 'installed')),
    ];
    // Of one id the first holds; the others say why they don't, and which they are.
    return found.map((runbook, index) =>
      found.findIndex(({ id }) => id === runbook.id) === index
        ? runbook
        : {
            folder: runbook.folder,
            source: runbook.source,
            id: runbook.id,
            error: `${basename(runbook.folder)}/runbook.json: the id "${runbook.id}" is already taken.`,
          },
    );
  }

  /** They come with the app, so they are read once. */
  #builtins(): readonly FoundRunbook[] {
    if (this.#readBuiltins) return this.#readBuiltins;
    const { builtins } = this.#options;
    const there = runbookFolders(builtins);
    this.#readBuiltins = BUILTIN_RUNBOOK_ORDER.filter((id) => there.includes(id)).map((id) =>
      readRunbook(join(builtins, id), id, 'builtin'),
    );
    return this.#readBuiltins;
  }

  /** Those that are on. Only one says how changes are named: the person's own before the app's, until they choose. */
  #used(): readonly UsedRunbook[] {
    const states = this.#options.settings.getRunbookStates();
    const on = this.#found().filter(
      (runbook): runbook is UsedRunbook =>
        runbook.manifest !== undefined && (states[runbook.manifest.id] ?? !runbook.manifest.startsOff),
    );
    const naming = on.findLast(({ manifest }) => manifest.naming);
    return on.filter((runbook) => !runbook.manifest.naming || runbook === naming);
  }
}

/** Without one of its own, a passage would read as the end of the one before it. */
function underHeading(name: string, passage: string): string {
  return passage.startsWith('#') ? passage : `# ${name}\n\n${passage}`;
}

function forWork<Entry extends { readonly when?: RunbookCondition | undefined }>(
  entries: readonly Entry[],
  work: RunbookWork,
): readonly Entry[] {
  return entries.filter(({ when }) => runbookMatches(when, work));
}

function firstOfEachName(skills: readonly RunbookSkill[]): readonly RunbookSkill[] {
  return skills.filter(({ name }, index) => skills.findIndex((other) => other.name === name) === index);
}
