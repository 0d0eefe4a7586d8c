import { ownAddress } from '../../../main/webview/page/addresses.ts';
import type { NoteTarget } from '../../../shared/cardMarkup/notePlacement.ts';
import type { CardAnswer } from '../../../shared/cards/answers.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { utf8ByteLength } from '../../../shared/common/utf8.ts';
import type { OfferedKey } from '../../../shared/keyboard/typing.ts';
import { PANEL_INTEGRATIONS_ACTION, PANEL_SERVER_ACTION } from '../../../shared/panels/panelActions.ts';
import { PERSONAL_STORE_VALUE_MAX_BYTES } from '../../../shared/panels/panelStore.ts';
import type { FrameTheme } from '../../../shared/plugins/frameDocument.ts';
import { ignored } from '../common/ignored.ts';
import type { Span } from '../common/shownText.ts';
import { answerWith, type FrameAnswer, refusal } from './frameAnswer.ts';
import { type FrameHome, FrameHomeRequests, type HomeGrants } from './frameHome.ts';
import {
  FRAME_BRIDGE_VERSION,
  type FrameMessage,
  type FrameMessageOf,
  type FramePicture,
  type FramePlace,
  type FrameRequest,
  frameMessageSchema,
  frameRequestSchema,
  type LinkedEntry,
  type QuestionLanding,
  type QuestionStep,
  type WindowMessage,
  type WindowMessageOf,
} from './messages.ts';

/**
 * The most that the value of an action takes, as the UTF-8 of its JSON. Whoever acts on a value of a card or a panel holds it to
 * less, and says so in words of its own.
 */
const ACTION_VALUE_MAX_BYTES = 4_800;
/** The most requests of a frame that wait for their answers at once. */
export const FRAME_MAX_IN_FLIGHT = 32;
/** How long a document may take to answer the window. */
export const FRAME_COLLECT_TIMEOUT_MS = 1_500;
export const FRAME_WATCHDOG_PERIOD_MS = 1_000;
/** After so many periods in a row without an answer a document counts as stopped. */
export const FRAME_WATCHDOG_MISSES = 10;
/** A document that has yet to begin is given longer: on a busy computer its process takes a while to start. */
export const FRAME_BIRTH_MISSES = 90;
/** A document that says more in each of as many periods is stopped as well: the window would do little but listen. */
export const FRAME_MESSAGES_PER_PERIOD = 500;

/** What a frame may do, and who hears what it tells. */
export interface FrameMountSpec extends HomeGrants {
  /** The actions that its script may ask for. */
  readonly actions?: readonly string[];
  readonly onAction?: (action: string, value: unknown) => unknown;
  /** The data files that it may read, by their addresses. */
  readonly data?: readonly string[];
  readonly readData?: (src: string) => Promise<unknown>;
  /** The offer that is drawn, and the parts of it that can be shown. */
  readonly revision?: { readonly offerId: string; readonly starts: readonly number[] };
  readonly onKey?: (press: OfferedKey) => void;
  readonly onResize?: (height: number) => void;
  /** The document is as it will look, for the first time. */
  readonly onDrawn?: (height: number, width: number, live: boolean) => void;
  readonly onPointer?: (pressed: boolean) => void;
  readonly onLink?: (href: string) => void;
  readonly onDraft?: (words: string) => void;
  /** What may be keys of tasks in the document's words; `linkTasks` says which are. */
  readonly onTaskKeys?: (keys: readonly string[]) => void;
  readonly onTask?: (gesture: TaskGesture, key: string, place: FramePlace | undefined) => void;
  /** What may be ids of knowledge in the document's words; `linkEntries` says which are. */
  readonly onEntryIds?: (ids: readonly string[]) => void;
  readonly onEntry?: (id: string) => void;
  /** Takes what the person points at while `annotate` says that they do. */
  readonly onPointed?: (pointed: Pick<FrameMessageOf<'pointed'>, 'target' | 'place' | 'words'>) => void;
  /** Opens the pictures of the document at the one that was pressed. */
  readonly onImage?: (index: number, pictures: readonly FramePicture[]) => void;
  /** Lets a part of the document fill the window; `setExpanded` says once it does. Its switch has these names. */
  readonly onExpand?: (expanded: boolean) => void;
  readonly expandWords?: { readonly more: string; readonly less: string };
  /** Plays a recording that the document names. */
  readonly onDemo?: (src: string) => void;
  /** What the document's questions were answered with before; each new document begins with that. */
  readonly answers?: () => readonly CardAnswer[];
  /** What is answered in the document has changed; the reading is as the document gave it. */
  readonly onAnswers?: (reading: unknown) => void;
  /** The document has stopped answering. */
  readonly onUnresponsive?: () => void;
}

/** What the person does with a task's key in a document. */
export type TaskGesture = FrameMessageOf<'task'>['gesture'];

/** The words that a document showed, by the read that its matches are named with. */
export interface FrameWords {
  readonly read: number;
  readonly text: string;
}

export interface FrameControllerDeps {
  readonly post: (message: WindowMessage & { readonly zw: number }) => void;
  /** For documents that are granted something of the home. */
  readonly home?: FrameHome | undefined;
  /** Whether nobody sees the page now: a document that waits then has not stopped. */
  readonly isPaused?: () => boolean;
  /** Milliseconds of a clock that never goes back. */
  readonly now?: () => number;
}

interface Born {
  readonly document: string | undefined;
}

/** The window's side of one frame: grants what its documents ask for, and asks them what they show. */
export class FrameController {
  readonly #spec: () => FrameMountSpec;
  readonly #deps: FrameControllerDeps;
  readonly #waiting = new Map<number, (answer: FrameMessage | undefined) => void>();
  readonly #home: FrameHomeRequests;
  #born: Born | undefined;
  /** How many documents have begun or were on their way. */
  #documents = 0;
  /** What the frame has said since that was last looked at. */
  #heard = 0;
  #drawn = false;
  #inFlight = 0;
  #seq = 0;
  #watchdog: ReturnType<typeof setInterval> | undefined;
  #isDisposed = false;
  #look: { readonly theme: FrameTheme; readonly colors?: string } | undefined;
  #width: string | undefined;
  #isHeld = false;
  #state: unknown;
  #reading: number | undefined;
  #annotation: Omit<WindowMessageOf<'annotation'>, 'document'> | undefined;

  /** `spec` is asked each time, since what a frame may do can change while it is shown. */
  constructor(spec: () => FrameMountSpec, deps: FrameControllerDeps) {
    this.#spec = spec;
    this.#deps = deps;
    this.#home = new FrameHomeRequests(deps.home, spec, (message) => this.#tellBorn(message));
  }

  get subscriptionCount(): number {
    return this.#home.subscriptionCount;
  }

  get isReady(): boolean {
    return this.#born !== undefined && !this.#isDisposed;
  }

  /** Takes whatever came from the frame's window. What isn't a message of its current document is dropped. */
  receive(data: unknown): void {
    if (this.#isDisposed) return;
    this.#heard += 1;
    const { success, data: message } = frameMessageSchema.safeParse(data);
    if (!success) return;
    if (message.type === 'ready') this.#begin(message);
    else if (this.#born && message.document === this.#born.document) this.#take(message);
  }

  setTheme(theme: FrameTheme, colors?: string): void {
    this.#look = { theme, ...(colors !== undefined && { colors }) };
    this.#tellBorn({ type: 'theme', ...this.#look });
  }

  setWidth(width: string): void {
    this.#width = width;
    this.#tellBorn({ type: 'width', width });
  }

  /** Lets a document that is drawn ahead wait, with whatever moves in it. */
  setHeld(isHeld: boolean): void {
    if (isHeld === this.#isHeld) return;
    this.#isHeld = isHeld;
    this.#tellBorn({ type: 'held', held: isHeld });
  }

  /** What a document of the app's own draws. */
  setState(state: unknown): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#tellBorn({ type: 'state', state });
  }

  /** Gives the document's questions answers from elsewhere. */
  fill(answers: readonly CardAnswer[]): void {
    this.#tellBorn({ type: 'fill', answers });
  }

  setExpanded(expanded: boolean): void {
    this.#tellBorn({ type: 'expanded', expanded });
  }

  move(key: string): void {
    this.#tellBorn({ type: 'move', key });
  }

  /** Another document is on its way into the frame. */
  expectDocument(): void {
    this.#documents += 1;
    this.#born = undefined;
    this.#home.letGo();
    this.#settleAll();
  }

  /** What is answered in the document now, as it gave it; nothing when it doesn't answer. */
  async collect(focusUnpicked = false): Promise<unknown> {
    const answer = await this.#ask((seq) => ({ type: 'collect', seq, focusUnpicked }));
    return answer?.type === 'collected' ? answer.reading : undefined;
  }

  async question(step: QuestionStep): Promise<QuestionLanding | undefined> {
    const answer = await this.#ask((seq) => ({ type: 'question', seq, ...step }));
    return answer?.type === 'questioned' ? answer.landed : undefined;
  }

  /**
   * Marks where notes are, and lets the person point at parts or not. A document that is born later begins with the same
   * marks.
   */
  annotate(
    mode: boolean,
    queued: readonly NoteTarget[],
    current?: NoteTarget,
    focus = false,
    clear = false,
  ): void {
    const annotation = { type: 'annotation', mode, queued, ...(current && { current }) } as const;
    this.#annotation = { ...annotation, focus: false, clear: false };
    this.#tellAnnotation({ ...annotation, focus, clear });
  }

  /** Shows a part of the drawn offer, or words of it; false for any other offer or part. */
  async reveal(
    offerId: string,
    start: number,
    keyboard: boolean,
    span?: NoteTarget['span'],
  ): Promise<boolean> {
    const { revision } = this.#spec();
    const document = this.#born?.document;
    if (document === undefined || revision?.offerId !== offerId || !revision.starts.includes(start))
      return false;
    const answer = await this.#ask((seq) => ({
      type: 'reveal',
      seq,
      document,
      offerId,
      start,
      keyboard,
      ...(span && { span }),
    }));
    return answer?.type === 'revealed' && answer.found;
  }

  linkTasks(keys: readonly string[]): void {
    this.#tellBorn({ type: 'task-keys', keys });
  }

  /** Again with other words, where an entry has changed. */
  linkEntries(entries: readonly LinkedEntry[]): void {
    this.#tellBorn({ type: 'entries', entries });
  }

  /** The words that the document shows now. Each read begins a new finding, and an earlier one gives nothing any more. */
  async findRead(): Promise<FrameWords | undefined> {
    if (this.#reading !== undefined) this.#settle(this.#reading, undefined);
    const asked = this.#ask((seq) => ({ type: 'find-read', seq }));
    const read = this.#seq;
    this.#reading = read;
    const answer = await asked;
    return answer?.type === 'find-text' ? { read, text: answer.text } : undefined;
  }

  findMark(read: number, spans: readonly Span[]): void {
    this.#tellBorn({ type: 'find-mark', read, spans });
  }

  /**
   * Shows one of the matches apart from the others, or none. Where it is to be brought into sight, answers where it
   * stands in the document.
   */
  async findShow(read: number, match: number | null, inSight: boolean): Promise<FramePlace | undefined> {
    const answer = await this.#ask((seq) => ({ type: 'find-show', seq, read, match, inSight }));
    return answer?.type === 'find-shown' ? answer.place : undefined;
  }

  findEnd(): void {
    this.#tellBorn({ type: 'find-end' });
  }

  /** Resolves once everything that the document said before has been heard, or it is silent. */
  async heard(): Promise<void> {
    await this.#ask((seq) => ({ type: 'ping', seq }));
  }

  /** Reports a document that stops answering or never stops talking, until the frame goes. */
  watch(): void {
    if (this.#watchdog !== undefined || this.#isDisposed) return;
    const { isPaused, now = () => performance.now() } = this.#deps;
    let misses = 0;
    let floods = 0;
    let asked: { answered: boolean } | undefined;
    let watched = this.#documents;
    let last = now();
    const report = () => {
      this.#unwatch();
      this.expectDocument();
      this.#spec().onUnresponsive?.();
    };
    this.#watchdog = setInterval(() => {
      const periods = Math.max(1, (now() - last) / FRAME_WATCHDOG_PERIOD_MS);
      last = now();
      floods = this.#heard > periods * FRAME_MESSAGES_PER_PERIOD ? floods + 1 : 0;
      this.#heard = 0;
      if (floods === FRAME_WATCHDOG_MISSES) return report();
      // Where the page itself comes late, the computer is too busy to tell anything of a document.
      if (periods > 1.5) return;
      const isOther = watched !== this.#documents;
      watched = this.#documents;
      // What an earlier document left unanswered is no fault of this one.
      if (isPaused?.() || isOther) {
        misses = 0;
        asked = undefined;
      }
      if (isPaused?.()) return;
      if (this.#born && (!asked || asked.answered)) {
        const ping = { answered: false };
        misses = 0;
        asked = ping;
        this.#ask((seq) => ({ type: 'ping', seq }), null).then((answer) => {
          ping.answered = answer !== undefined;
        }, ignored);
        return;
      }
      misses += 1;
      if (misses >= (this.#born ? FRAME_WATCHDOG_MISSES : FRAME_BIRTH_MISSES)) report();
    }, FRAME_WATCHDOG_PERIOD_MS);
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#unwatch();
    this.#settleAll();
    this.#home.dispose();
  }

  #begin({ document }: FrameMessageOf<'ready'>): void {
    this.expectDocument();
    this.#born = { document };
    this.#home.begin();
    if (this.#look) this.#tellBorn({ type: 'theme', ...this.#look });
    if (this.#width !== undefined) this.#tellBorn({ type: 'width', width: this.#width });
    if (this.#isHeld) this.#tellBorn({ type: 'held', held: true });
    if (this.#state !== undefined) this.#tellBorn({ type: 'state', state: this.#state });
    this.fill(this.#spec().answers?.() ?? []);
    const { onImage, expandWords: expand } = this.#spec();
    if (onImage) this.#tellBorn({ type: 'caps', pictures: true, ...(expand && { expand }) });
    if (this.#annotation) this.#tellAnnotation(this.#annotation);
  }

  #tellAnnotation(annotation: Omit<WindowMessageOf<'annotation'>, 'document'>): void {
    const document = this.#born?.document;
    if (document !== undefined && this.#spec().onPointed) this.#tellBorn({ ...annotation, document });
  }

  #take(message: Exclude<FrameMessage, FrameMessageOf<'ready'>>): void {
    const {
      onKey,
      onPointer,
      onLink,
      onDraft,
      onAnswers,
      onTaskKeys,
      onTask,
      onEntryIds,
      onEntry,
      onPointed,
      onImage,
      onDemo,
      onExpand,
    } = this.#spec();
    switch (message.type) {
      case 'request':
        void this.#serve(message);
        break;
      case 'resize':
        this.#resized(message);
        break;
      case 'key':
        onKey?.(message.press);
        break;
      case 'pointer':
        onPointer?.(message.pressed);
        break;
      case 'link':
        onLink?.(message.href);
        break;
      case 'draft':
        onDraft?.(message.words);
        break;
      case 'task-keys':
        onTaskKeys?.(message.keys);
        break;
      case 'task':
        onTask?.(message.gesture, message.key, message.place);
        break;
      case 'entry-ids':
        onEntryIds?.(message.ids);
        break;
      case 'entry':
        onEntry?.(message.id);
        break;
      case 'pointed':
        onPointed?.(message);
        break;
      case 'picture':
        onImage?.(message.index, message.pictures);
        break;
      case 'expand':
        onExpand?.(message.expanded);
        break;
      case 'demo':
        onDemo?.(message.src);
        break;
      case 'answers':
        onAnswers?.(message.reading);
        break;
      default:
        this.#settle(message.seq, message);
    }
  }

  /** A height that was read while the page had no width, or while the document waited, says nothing. */
  #resized({ height, width, initialized, held, live }: FrameMessageOf<'resize'>): void {
    if (width === 0 || held) return;
    const { onResize, onDrawn } = this.#spec();
    onResize?.(height);
    if (!initialized || this.#drawn) return;
    this.#drawn = true;
    onDrawn?.(height, width, live);
  }

  async #serve(message: FrameMessageOf<'request'>): Promise<void> {
    const { id, zw: _, type: __, document, ...payload } = message;
    // What a document sends can be more than JSON holds, a circle for one.
    const answer = await this.#answer(payload).catch((error) => refusal('bad_request', errorWords(error)));
    if (document === this.#born?.document) this.#tellBorn({ type: 'response', id, ...answer });
  }

  async #answer(payload: unknown): Promise<FrameAnswer> {
    const { success, data: request } = frameRequestSchema.safeParse(payload);
    if (!success) return refusal('bad_request', 'malformed request');
    if (request.verb === 'subscribe') return this.#home.subscribe(request);
    if (request.verb === 'unsubscribe') return this.#home.unsubscribe(request);
    if (this.#inFlight >= FRAME_MAX_IN_FLIGHT) {
      return refusal('too_many_in_flight', `${FRAME_MAX_IN_FLIGHT} requests wait for their answers`);
    }
    this.#inFlight += 1;
    try {
      return await this.#carryOut(request);
    } finally {
      this.#inFlight -= 1;
    }
  }

  #carryOut(
    request: Exclude<FrameRequest, { readonly verb: 'subscribe' | 'unsubscribe' }>,
  ): Promise<FrameAnswer> {
    switch (request.verb) {
      case 'action':
        return this.#act(request);
      case 'data':
        return this.#readData(request);
      case 'store':
        return this.#home.askStore(request);
      case 'fetch':
        return this.#home.fetch(request);
    }
  }

  async #act({ action, value }: Extract<FrameRequest, { readonly verb: 'action' }>): Promise<FrameAnswer> {
    const { actions = [], onAction } = this.#spec();
    if (!actions.includes(action)) {
      return refusal('action_not_declared', `"${action}" is not a declared action`);
    }
    const most =
      action === PANEL_SERVER_ACTION || action === PANEL_INTEGRATIONS_ACTION
        ? PERSONAL_STORE_VALUE_MAX_BYTES
        : ACTION_VALUE_MAX_BYTES;
    if (value !== undefined && utf8ByteLength(JSON.stringify(value)) > most) {
      return refusal('value_too_large', `an action value may be ${most} bytes`);
    }
    try {
      return answerWith(plain(await onAction?.(action, value)));
    } catch (error) {
      return refusal('bad_request', errorWords(error));
    }
  }

  async #readData(request: Extract<FrameRequest, { readonly verb: 'data' }>): Promise<FrameAnswer> {
    const { data = [], readData } = this.#spec();
    // A script that reads the address off an element finds it as the engine knows it.
    const src = ownAddress(request.src) ?? request.src;
    if (!readData || !data.includes(src)) {
      return refusal('capability_not_granted', `this frame's body names no data file at "${src}"`);
    }
    try {
      return { ok: true, result: await readData(src) };
    } catch (error) {
      return refusal('data_failed', errorWords(error));
    }
  }

  /** Asks the document, and gives its answer; nothing when it goes or, within the limit, doesn't answer. */
  #ask(
    message: (seq: number) => WindowMessage,
    limit: number | null = FRAME_COLLECT_TIMEOUT_MS,
  ): Promise<FrameMessage | undefined> {
    if (!this.isReady) return Promise.resolve(undefined);
    this.#seq += 1;
    const seq = this.#seq;
    return new Promise((resolve) => {
      const timer = limit === null ? undefined : setTimeout(() => this.#settle(seq, undefined), limit);
      this.#waiting.set(seq, (answer) => {
        clearTimeout(timer);
        resolve(answer);
      });
      this.#tellBorn(message(seq));
    });
  }

  #settle(seq: number, answer: FrameMessage | undefined): void {
    const resolve = this.#waiting.get(seq);
    this.#waiting.delete(seq);
    resolve?.(answer);
  }

  #settleAll(): void {
    for (const seq of [...this.#waiting.keys()]) this.#settle(seq, undefined);
  }

  #unwatch(): void {
    clearInterval(this.#watchdog);
    this.#watchdog = undefined;
  }

  #tellBorn(message: WindowMessage): void {
    if (this.isReady) this.#deps.post({ ...message, zw: FRAME_BRIDGE_VERSION });
  }
}

/** What can cross into a frame: text, and the plain members of a record. */
function plain(answer: unknown): unknown {
  if (answer === undefined || typeof answer === 'string') return answer;
  if (typeof answer !== 'object' || answer === null) return answer;
  return JSON.parse(JSON.stringify(answer));
}
