import { errorWords } from '../../shared/common/errorWords.ts';
import { withoutFenced } from '../../shared/outsideWords.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import { fenceOutside } from '../common/fenceOutside.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type HeldOf, heldCallOf, holdCall, type WriteAskSent } from './heldCalls.ts';
import { isWebAddress, PageError, type PageNetwork, PrivateAddressError } from './pageNetwork.ts';
import { pageParts } from './pageParts.ts';

export type ProjectVisibility = 'public' | 'not-public' | 'unknown';

export interface ReaderWebHost {
  readonly tasks: Pick<TaskService, 'allowances' | 'atomic' | 'delivery' | 'get'>;
  /** Whether everybody may see the project of a reader, as its code host says now. */
  readonly projectVisibility: (task: TaskRecord) => Promise<ProjectVisibility>;
  readonly presentAsk: (taskId: string) => void;
  readonly network: PageNetwork;
  readonly now: () => number;
}

const WEB_LABEL = 'web-data';
/** Leaves room for the address and the marks in an answer that is handed over whole. */
const PART_CHARACTERS = 40_000;
const ADDRESS_MAX = 4_000;
const NOT_PUBLIC = 'its project, which is not public';
const NOT_KNOWN = 'its project, whose host could not say it is public';
const OWN_PAGE = "a page of the captain's own computer or network";
const NOT_NOW = 'The captain chose Not now. Nothing was opened.';
const ADDRESSES = /https?:\/\/[^\s<>"'`|\\^{}]+/gi;

/** Opens web pages for work that reads what strangers wrote, and holds an address by which such work could tell something. */
export class ReaderWebService {
  readonly #host: ReaderWebHost;

  constructor(host: ReaderWebHost) {
    this.#host = host;
  }

  async read(taskId: string, { url, part = 1 }: { url: string; part?: number | undefined }): Promise<string> {
    const address = URL.parse(url);
    if (address === null || !isWebAddress(address) || address.href.length > ADDRESS_MAX) {
      return 'Not opened: give a whole address of a web page, which begins with https:// or http:// and names no sign-in.';
    }
    address.hash = '';
    const { href } = address;
    const task = this.#host.tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return 'Not opened: your task is closed.';
    const holds = await this.#holds(task);
    const mayBePrivate = isNamed(task, href) || this.#isAllowed(taskId, href);
    if (holds !== undefined && !mayBePrivate) return this.#keep(taskId, address, `this task holds ${holds}`);
    try {
      const { status, words } = await this.#host.network({
        ...{ url: href, mayBePrivate },
        isPrivate: () => this.#holdsOwnPage(taskId),
      });
      const parts = pageParts(words, PART_CHARACTERS);
      const index = Math.min(part, parts.length);
      const lead = `web_read ${href}: part ${index} of ${parts.length}, answered ${status}.`;
      return `${lead}\n${this.#fenced(href, parts[index - 1] ?? '')}`;
    } catch (error) {
      if (error instanceof PrivateAddressError) {
        return this.#keep(taskId, address, "the address leads to the captain's own computer or network");
      }
      if (error instanceof Error) return `Not opened: ${error.message}`;
      throw error;
    }
  }

  /** Opens a page whose ask was taken from the record, on the captain's choice. */
  async sendTaken(
    taskId: string,
    { id, url, call, place }: HeldOf<'web'>,
    choice: 'once' | 'deny',
  ): Promise<WriteAskSent> {
    const sent = await this.#openOnce(taskId, url, choice);
    this.#host.tasks.delivery.recordWriteAskOutcome(taskId, id, sent.outcome);
    return { ...sent, call, place };
  }

  async #openOnce(
    taskId: string,
    url: string,
    choice: 'once' | 'deny',
  ): Promise<Pick<WriteAskSent, 'answer' | 'ok' | 'outcome'>> {
    if (choice === 'deny') return { ok: false, outcome: { kind: 'refused', why: NOT_NOW } };
    try {
      const { status, words } = await this.#host.network({
        ...{ url, mayBePrivate: true },
        isPrivate: () => this.#holdsOwnPage(taskId),
      });
      const [first = '', ...more] = pageParts(words, PART_CHARACTERS);
      const answer = this.#fenced(url, first);
      const rest = more.length === 0 ? '' : `\nweb_read opens the other ${more.length} parts.`;
      return { ok: true, outcome: { kind: 'answered', status, requestId: null }, answer: answer + rest };
    } catch (error) {
      const why = errorWords(error);
      const isUnsent = (error instanceof PageError && !error.sent) || error instanceof PrivateAddressError;
      return { ok: false, outcome: { kind: isUnsent ? 'refused' : 'unknown', why } };
    }
  }

  /**
   * What of the captain's the reader could tell by the addresses that it opens. The attempts before it told it what they
   * read.
   */
  async #holds(task: TaskRecord): Promise<string | undefined> {
    const { tasks, projectVisibility } = this.#host;
    const held = () => {
      const holds = tasks.allowances.workLine(task.id).flatMap(({ delivery }) => delivery?.readerHolds ?? []);
      return [...new Set(holds.map(({ what }) => what))].join(', and ');
    };
    const marked = held();
    if (marked) return marked;
    const visibility = await projectVisibility(task);
    if (visibility === 'not-public') tasks.delivery.markReaderHolds(task.id, NOT_PUBLIC);
    return held() || (visibility === 'unknown' ? NOT_KNOWN : undefined);
  }

  /** Marked before the page is asked for, so that none comes to a reader that counts as holding nothing. */
  #holdsOwnPage(taskId: string): void {
    this.#host.tasks.delivery.markReaderHolds(taskId, OWN_PAGE);
  }

  #isAllowed(taskId: string, url: string): boolean {
    return (this.#host.tasks.get(taskId)?.delivery?.writeAsks ?? []).some((ask) => {
      const call = heldCallOf(ask);
      const isAllowed = ask.choice === 'once' || (ask.outcome && ask.outcome.kind !== 'refused');
      return call?.kind === 'web' && call.url === url && isAllowed;
    });
  }

  #keep(taskId: string, { href: url, host: place }: URL, why: string): string {
    const { id } = holdCall(this.#host.tasks, taskId, { kind: 'web', call: `GET ${url}`, place, url });
    this.#host.presentAsk(taskId);
    return `Not opened: ${why}. Kept as ask ${id}, which the app's own card shows the captain. Do not emit a card for it; go on without the page, and end your turn when nothing else is left.`;
  }

  #fenced(url: string, words: string): string {
    return fenceOutside(WEB_LABEL, this.#host.now(), `Address: ${url}\n\n${words}`);
  }
}

/** Whether the task's brief names the address itself. Words from outside that stand in it name nothing. */
function isNamed({ prompt, intent }: TaskRecord, url: string): boolean {
  const own = withoutFenced([prompt, intent?.userWords ?? ''].join('\n'));
  return (own.match(ADDRESSES) ?? []).some((found) =>
    [found, found.replace(/[.,;:!?)\]*]+$/, '')].some((written) => {
      const named = URL.parse(written);
      if (named) named.hash = '';
      return named?.href === url;
    }),
  );
}
