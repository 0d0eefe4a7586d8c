import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorWords } from '../../../shared/common/errorWords.ts';
import type { DeletedWords } from '../../../shared/integrations/deletedWords.ts';
import type { Cleaned, DueWords } from '../../../shared/link/outsideWords.ts';
import { dataPath } from '../../common/dataFolder.ts';
import { Listeners } from '../../common/listeners.ts';
import {
  type AppPaths,
  crewmateFolder,
  crewmateHandoverDir,
  crewmateSessionsDir,
} from '../../common/paths.ts';
import { QueueOfOne } from '../../common/queueOfOne.ts';
import { PersonalStore } from '../../personal/personalStore.ts';
import type { Later, PlacedWords } from '../../placed/placedWords.ts';
import {
  cleanConversation,
  conversationsIn,
  type KeepsConversations,
} from '../../session/outsideWords/cleanConversation.ts';
import { cleanSavedWords, textsToClean } from '../../session/outsideWords/cleanSavedWords.ts';
import { AppDatabase } from '../../storage/appDatabase.ts';
import { DATABASE_FILE } from '../../storage/compatibility.ts';
import { SOURCE_RUN_COPY_DIR } from '../../storage/dataFolder/sourceRunCopy.ts';
import { STEERWRIGHT_RECIPIENT } from '../../storage/inbox/recipients.ts';
import type { DueReader, KeptWords, OutsideWordsStore } from '../../storage/outsideWordsStore.ts';
import { canWriteLater } from '../../storage/recordFaults.ts';
import { cleanRecord } from '../../storage/recordWords.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { IntegrationCaller } from '../integrationBinding.ts';
import type { ForgottenValues, PanelReads } from './panelReads.ts';

/** Does something with a saved conversation while that is closed. False, and nothing is done, while its agent is at work. */
export type WhileAside = (work: () => Promise<void>) => Promise<boolean>;

export interface SavedOutsideDataHost {
  readonly db: AppDatabase;
  readonly paths: AppPaths;
  readonly reads: OutsideWordsStore;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly panels: PanelReads;
  /** What the person's own client keeps of conversations. */
  readonly client: KeepsConversations;
  readonly whileAside: (reader: string, work: () => Promise<void>) => Promise<boolean>;
  readonly elsewhere: Pick<PlacedWords, 'clean' | 'later'>;
  /** Rows of the saved record changed. */
  readonly recordChanged: () => void;
  readonly now: () => number;
}

const AGAIN_MS = 15 * 60_000;

/** What came of one saved conversation. */
export type Visit = Cleaned | Later;

/**
 * Keeps words from outside no longer than their services allow. Whoever reads such words is noted first; once they are due,
 * they go from all that is saved of that conversation, as soon as nobody works in it.
 */
export class SavedOutsideData {
  readonly #host: SavedOutsideDataHost;
  readonly #queue = new QueueOfOne();
  readonly #changes = new Listeners<[]>();
  #deleting: DeletedWords | undefined;
  /** The conversations that could not be cleaned though nobody works there, and when they are tried again. */
  readonly #notBefore = new Map<string, number>();
  #isStopped = false;

  constructor(host: SavedOutsideDataHost) {
    this.#host = host;
  }

  /** Called before the words are served, since words that nobody noted would stay. */
  noteRead(caller: IntegrationCaller, words: KeptWords): void {
    const { reads, panels, now } = this.#host;
    if (caller.kind === 'panel') panels.note(caller.key, words.label);
    else reads.noteRead(caller.kind === 'task' ? caller.taskId : STEERWRIGHT_RECIPIENT, words, now());
  }

  /** Of the words that a panel has read, those that may be kept for the fewest days. */
  readByPanel(key: string): KeptWords | undefined {
    return this.#host.panels.readBy(key);
  }

  /** Lists a file from outside that lies where a task's crewmate finds what came to it. Called before it is written. */
  noteFile(taskId: string, name: string, keptDays: number): void {
    const { reads, now } = this.#host;
    reads.noteFile(taskId, name, keptDays, now());
  }

  /** While the captain's delete is under way: how far it is. */
  get deleting(): DeletedWords | undefined {
    return this.#deleting;
  }

  /** Told whenever `deleting` differs. */
  get onDeleting() {
    return this.#changes.subscribe;
  }

  /** Takes away what is due by now. With nothing due it costs one look, however much is saved. */
  sweep(): Promise<void> {
    return this.#queue.run(async () => {
      if (this.#isStopped) return;
      await this.#forgetCopied(this.#host.panels.age());
      await this.#clean(() => {});
    });
  }

  /**
   * The captain's delete of every word from outside, whatever its age. What somebody still works in is cleaned by the first
   * sweep after that.
   */
  deleteNow(): Promise<DeletedWords> {
    return this.#queue.run(async () => {
      const { reads, panels, db, now } = this.#host;
      reads.deleteAll(now());
      const forgotten = panels.deleteAll();
      this.#notBefore.clear();
      let counts: DeletedWords = { conversations: 0, waiting: 0 };
      this.#tell(counts);
      try {
        await this.#forgetCopied(forgotten);
        const isWhole = await this.#clean((visit) => {
          const { conversations, waiting } = counts;
          if (visit === 'changed') counts = { conversations: conversations + 1, waiting };
          else if (isOpen(visit)) counts = { conversations, waiting: waiting + 1 };
          this.#tell(counts);
        });
        return isWhole && db.emptyJournal()
          ? counts
          : { conversations: 0, waiting: counts.conversations + counts.waiting };
      } finally {
        this.#tell(undefined);
      }
    });
  }

  /** Settles once nothing of this works any more; what is left is due at the next start. */
  stop(): Promise<void> {
    this.#isStopped = true;
    return this.#queue.run(() => {});
  }

  #tell(deleting: DeletedWords | undefined): void {
    this.#deleting = deleting;
    this.#changes.tell();
  }

  /** False where the conversations are clean and the rest is not, which the next sweep sees to. */
  async #clean(heard: (visit: Visit) => void): Promise<boolean> {
    const { reads, db, paths, now } = this.#host;
    const at = now();
    const due = reads.due(at);
    for (const { reader, due: words } of due) {
      const folder = crewmateHandoverDir(paths, reader);
      for (const name of words.files) rmSync(join(folder, name), { force: true });
    }
    const all = allOf(due);
    const overflow = dataPath(paths.userData, 'overflow');
    let spilt: readonly string[] | undefined;
    const visits: (readonly [reader: DueReader, visit: Visit])[] = [];
    for (const one of due) {
      if (this.#isStopped) return false;
      const visit = await this.#visit(one, async () => {
        // Long outputs of all agents lie in one folder, and are read in parts.
        spilt ??= await textsToClean(overflow, all);
        return { ...one.due, files: [...one.due.files, ...spilt] };
      });
      visits.push([one, visit]);
      heard(visit);
    }
    const done = visits.filter(([, visit]) => !isOpen(visit));
    if (done.length === 0) return true;
    for (const [{ reader, due: words }, visit] of visits) {
      if (isOpen(visit)) reads.leaveNamed(reader, spilt ?? [], words.since);
    }
    try {
      // Calls of the steerwright and of panels that wait for a click quote what a service asked.
      await cleanSavedWords([overflow, dataPath(paths.userData, 'integrations', 'asks.json')], all);
      await cleanRecord(db, all, { changed: this.#host.recordChanged });
      await this.#inKeptCopy((copy) => cleanRecord(copy, all, { isCopy: true }));
    } catch (error) {
      console.error('[outside words] The saved record is cleaned later:', error);
      for (const [{ reader }] of done) this.#notBefore.set(reader, now() + AGAIN_MS);
      return false;
    }
    if (!db.emptyJournal()) return false;
    for (const [{ reader }] of done) reads.gone(reader, at);
    return true;
  }

  async #forgetCopied(forgotten: readonly ForgottenValues[]): Promise<void> {
    if (forgotten.length === 0) return;
    if (forgotten.some(({ isAny }) => isAny)) this.#host.db.emptyJournal();
    await this.#inKeptCopy((copy) => {
      const store = new PersonalStore({ db: copy, now: this.#host.now });
      for (const { panel, writtenUntil } of forgotten) store.forgetBefore(panel, writtenUntil);
    });
  }

  /**
   * A run from source leaves a copy of the record as it was before. Throws where the same can be done there later; a copy that
   * nobody can read holds up nothing.
   */
  async #inKeptCopy(work: (copy: AppDatabase) => Promise<void> | void): Promise<void> {
    const path = dataPath(this.#host.paths.userData, SOURCE_RUN_COPY_DIR, DATABASE_FILE);
    if (!existsSync(path)) return;
    try {
      const copy = new AppDatabase(path);
      try {
        await work(copy);
        copy.emptyJournal();
      } finally {
        copy.close();
      }
    } catch (error) {
      if (canWriteLater(error)) throw error;
      console.error('[outside words] The record from before a run from source could not be cleaned:', error);
    }
  }

  /** A conversation is closed for its visit, so none is begun where it would come to nothing. */
  async #visit({ reader }: DueReader, dueOf: () => Promise<DueWords>): Promise<Visit> {
    const { tasks, elsewhere, whileAside, now } = this.#host;
    const deviceId = tasks.get(reader)?.deviceId ?? null;
    const later = deviceId === null ? undefined : elsewhere.later(deviceId);
    if (later) return later;
    if (now() < (this.#notBefore.get(reader) ?? 0)) return 'waiting';
    let visit: Visit = 'waiting';
    try {
      const isFree = await whileAside(reader, async () => {
        visit = await this.#cleanAside(reader, deviceId, await dueOf());
      });
      if (!isFree) return 'waiting';
    } catch (error) {
      console.error(`[outside words] The conversation of ${reader} is cleaned later:`, errorWords(error));
    }
    if (visit === 'waiting') this.#notBefore.set(reader, now() + AGAIN_MS);
    else this.#notBefore.delete(reader);
    return visit;
  }

  async #cleanAside(reader: string, deviceId: string | null, due: DueWords): Promise<Visit> {
    const { paths, client, elsewhere } = this.#host;
    if (reader === STEERWRIGHT_RECIPIENT) {
      const conversations = paths.steerwrightSessionsDir;
      return cleanConversation({ conversations, folders: [dirname(conversations)] }, due, client);
    }
    const conversations = crewmateSessionsDir(paths, reader);
    const known = (await conversationsIn(conversations)) ?? [];
    // There first: what the home copied from there would come again.
    const there = deviceId === null ? 'gone' : await elsewhere.clean(deviceId, reader, due, known);
    if (isOpen(there)) return there;
    const here = await cleanConversation(
      { conversations, folders: [crewmateFolder(paths, reader)] },
      due,
      client,
    );
    return here === 'changed' || there === 'gone' ? here : there;
  }
}

function isOpen(visit: Visit): visit is Later | 'waiting' {
  return visit === 'waiting' || typeof visit !== 'string';
}

/** What is due of anybody. */
function allOf(due: readonly DueReader[]): DueWords {
  return {
    since: Math.min(...due.map(({ due: { since } }) => since)),
    rules: due.flatMap(({ due: { rules } }) => rules),
    files: [],
  };
}
