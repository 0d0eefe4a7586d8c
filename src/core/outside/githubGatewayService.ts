import { z } from 'zod';
import { excerpt } from '../../shared/common/cutText.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { jsonIn } from '../../shared/common/jsonIn.ts';
import { GITHUB_COM } from '../../shared/forge/forgeKinds.ts';
import { standingOverride } from '../../shared/records/holdOverride.ts';
import { isClosedTask, type TaskRecord } from '../../shared/records/task.ts';
import type { WriteOutcome } from '../../shared/records/taskDelivery.ts';
import { fixedHoldWords, softHoldWords } from '../../shared/words/holds.ts';
import { fenceOutside } from '../common/fenceOutside.ts';
import { apiAnswerText, apiFailureText, readApi, requestIdOf } from '../forge/api/apiAnswer.ts';
import { refusal } from '../forge/api/apiRequest.ts';
import type { ApiAnswer, ApiRoute, ForgeApi } from '../forge/api/forgeApi.ts';
import { guardWrite, isWork } from '../forge/api/writeGuard.ts';
import { ForgeError } from '../forge/failures.ts';
import type { Forge } from '../forge/forge.ts';
import type { HomeForges } from '../forge/homeForges.ts';
import { IntegrationOutcomeUnknown } from '../integrations/integrationBinding.ts';
import { TOLD_CHARACTERS } from '../integrations/integrationCalls.ts';
import type { Checks } from '../settling/settlingCore.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import type { TaskCopies } from '../tasks/taskCopies.ts';
import type { TaskService } from '../tasks/taskService.ts';
import type { CrewmateToolDelegate } from '../tools/crewmateToolDelegate.ts';
import { type Allowance, API_CALLS_PER_TASK, CallBudget } from './callBudget.ts';
import { type HeldOf, heldCallOf, holdCall, type WriteAskSent } from './heldCalls.ts';
import {
  isPublicArea,
  privateAreaWords,
  READER_NO_PROJECT,
  READER_READ_REFUSAL,
  readerFenceLabel,
  wholeForReader,
} from './readerRules.ts';

type GivenWrite = Parameters<NonNullable<CrewmateToolDelegate['onGithubWrite']>>[0];
type HeldWrite = [
  task: TaskRecord,
  api: ForgeApi,
  route: ApiRoute,
  write: SentWrite,
  alongside: (answer: string) => void,
];

export interface ApiRead {
  readonly path: string;
  readonly method?: string | undefined;
}

export interface GatewayHost {
  readonly tasks: Pick<TaskService, 'allowances' | 'atomic' | 'delivery' | 'get'>;
  readonly taskCopies: Pick<TaskCopies, 'takeFile'>;
  /** The standing directions in the captain's own words that hold for the task; absent where none are kept. */
  readonly heardDirections?: (task: TaskRecord) => readonly { readonly id: string }[];
  /** The code host of the task's project; nothing for a task without one, or whose project lies on none. */
  readonly forgeFor: (task: TaskRecord) => Forge | undefined;
  readonly forges: Pick<HomeForges, 'accountForge' | 'forgeAt'>;
  readonly checks: Pick<Checks, 'checkForCrew' | 'reading' | 'rerunAccepted' | 'watchRun'>;
  /** Throws why a write can't carry out the effect of a validation that it names. */
  readonly beforeValidationWrite: (taskId: string, write: GivenWrite) => Promise<void>;
  /** Shows the reader's held calls to the captain. */
  readonly presentAsks: (taskId: string) => void;
  readonly now: () => number;
  readonly sleep: (ms: number) => Promise<unknown>;
}

const GONE = 'Your task is closed, so nothing was sent.';
const OUTSIDE_PROJECT = "it goes outside this task's own project";
const NO_WORK = 'it changes more of the project than work on it does, or speaks in the name of the user';
const NO_PROJECT = 'this task has no project';
const OUTSIDE_ACTION =
  'this task does an outside action, so every write it makes but a run start or rerun on its own project asks the captain';
const MAY_HAVE_HAPPENED =
  'It may have taken effect all the same: read the place before you go on, and never send it again on a guess.';
const COMMENTS = /\/(?:comments|notes|replies)\/?(?:\?|$)/;
/** A review that is made or submitted, which GitHub answers with 200. */
const REVIEWS = /\/pulls\/\d+\/reviews(?:\/\d+\/events)?\/?(?:\?|$)/;
const createdSchema = z.object({ id: z.union([z.string(), z.number()]) });
const READINGS = 3;
const BETWEEN_READINGS_MS = 5_000;
const SEAT = 'the steerwright';
const LOOKS = 'looks';
const OF_THE_SEAT: Allowance = { most: API_CALLS_PER_TASK, renews: true };
/** Every rule of the captain's looks each few minutes, and the host itself allows 5,000 requests an hour. */
const OF_LOOKS: Allowance = { most: 2_500, renews: true };

/**
 * The crew's own calls to code hosts, with the app's sign-in. It sends what concerns a task's own project, keeps
 * everything else for the captain, and never sends a write again whose answer was lost.
 */
export class GithubGatewayService {
  readonly #host: GatewayHost;
  readonly #budget: CallBudget;

  constructor(host: GatewayHost) {
    this.#host = host;
    this.#budget = new CallBudget(host.now);
  }

  async readForCrew(taskId: string, { path, method = 'GET' }: ApiRead): Promise<string> {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined) return GONE;
    if (isUnsafeDataReader(task)) return this.#readForReader(task, method, path);
    return this.#read(this.#apiOf(task), taskId, method, path);
  }

  async writeForCrew(
    taskId: string,
    write: GivenWrite,
    alongside: (answer: string) => void = () => {},
  ): Promise<string> {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return GONE;
    const { allowance, validationEffect, file, body } = write;
    const isReader = isUnsafeDataReader(task);
    if (isReader && !this.#host.forgeFor(task)?.api) return READER_NO_PROJECT;
    const api = this.#apiOf(task);
    return answering(api, async () => {
      if (file !== undefined && validationEffect !== undefined) {
        throw refusal('a write that carries out a validation is JSON, not a release file');
      }
      if (file !== undefined && body !== undefined) throw refusal('with a file, leave body out');
      const route = await this.#placed(task, api, write);
      if (file !== undefined) {
        if (isReader) throw refusal('an unsafe data reader sends no files');
        (await this.#host.taskCopies.takeFile(task, file)).stream.destroy();
      }
      // What strangers wrote can name a yes as well, so none of them counts for their reader.
      const stopped = () => this.#stopped(taskId, isReader ? undefined : allowance);
      const refused = stopped();
      if (refused !== undefined) return refused;
      if (isReader) return this.#keepForCard(task, api, route, write, alongside);
      const why = allowance === undefined ? whyHeld(task, api, route, write) : undefined;
      if (why !== undefined) return this.#keep(task, api, route, write, alongside, why);
      if (validationEffect !== undefined) {
        await this.#host.beforeValidationWrite(taskId, write);
        const refusedMeanwhile = stopped();
        if (refusedMeanwhile !== undefined) return refusedMeanwhile;
      }
      const answer = await this.#send(task, api, route, write).catch((error: unknown) => {
        throw mayHaveHappened(error);
      });
      return [
        apiAnswerText(api, answer),
        ...(allowance === undefined ? [] : [`Sent once on ${allowance}, which still stands, with no card.`]),
        ...(await this.#followRun(task, api, route, answer)),
      ].join('\n\n');
    });
  }

  /** Why a write can't go as things stand now: the captain may end its task, or take their yes back, at any moment. */
  #stopped(taskId: string, allowance: string | undefined): string | undefined {
    const task = this.#host.tasks.get(taskId);
    if (task === undefined || isClosedTask(task)) return GONE;
    if (allowance === undefined || this.#yesStands(task, allowance)) return undefined;
    return `Refused: nothing was kept or sent. ${allowance} is no yes that still stands on this task. ${softHoldWords('kept-write', 'crewmate')}`;
  }

  /** A retry's crewmate read in its brief what was allowed to the attempts before it. */
  #yesStands(task: TaskRecord, allowance: string): boolean {
    const { delivery } = task;
    if (allowance === 'standing') return standingOverride(delivery, delivery?.headSha) !== undefined;
    if (allowance.startsWith('d:')) {
      return this.#host.heardDirections?.(task).some(({ id }) => `d:${id}` === allowance) ?? false;
    }
    return this.#host.tasks.allowances.alreadyAllowed(task).some(({ card }) => card === allowance);
  }

  /**
   * Sends a kept write on the captain's click, once: it is taken off the waiting ones before it leaves, so whatever ends the
   * app meanwhile can't send it again.
   */
  async sendAsk(taskId: string, askId: string): Promise<WriteAskSent> {
    const { tasks } = this.#host;
    const task = tasks.get(taskId);
    const ask =
      task && !isClosedTask(task) ? heldCallOf(tasks.delivery.takeWriteAsk(taskId, askId)) : undefined;
    if (task === undefined || (ask?.kind !== 'write' && ask?.kind !== 'feedback')) {
      const why = 'It was sent or taken back before, or its task is closed. Nothing was sent now.';
      return { ok: false, call: '', place: '', outcome: { kind: 'refused', why } };
    }
    const { call, place } = ask;
    const { outcome, answer } = await this.#sendHeld(task, ask);
    tasks.delivery.recordWriteAskOutcome(taskId, askId, outcome);
    const told =
      answer && fenceOutside(this.#labelOf(task), this.#host.now(), excerpt(answer, TOLD_CHARACTERS));
    return { ok: outcome.kind === 'answered', call, place, outcome, ...(told && { answer: told }) };
  }

  /** A read of the captain's own account at GitHub, for the steerwright or within a task's allowance. */
  readAccount({ path, method = 'GET' }: ApiRead, taskId?: string): Promise<string> {
    const [caller, allowance] = taskId === undefined ? [SEAT, OF_THE_SEAT] : [taskId];
    return this.#read(this.#accountApi(), caller, method, path, allowance);
  }

  /**
   * A write that the captain lets through, for the same callers. It merges nothing either, whichever project it names. Throws
   * `IntegrationOutcomeUnknown` where nobody can know whether it took effect.
   */
  async writeAccount(
    { method, path, body }: Pick<GivenWrite, 'method' | 'path' | 'body'>,
    taskId?: string,
  ): Promise<{ readonly ok: boolean; readonly text: string }> {
    const api = this.#accountApi();
    const [, owner, name] = /^\/repos\/([^/?]+)\/([^/?]+)/i.exec(path) ?? [];
    const location = { kind: 'github', host: GITHUB_COM, dir: '' } as const;
    const forge =
      owner === undefined || name === undefined
        ? this.#host.forges.accountForge()
        : this.#host.forges.forgeAt({ ...location, owner, name });
    try {
      const route = await guarded(forge, forge.api ?? api, { method, path, body });
      const counted =
        taskId === undefined
          ? this.#budget.counted(api, SEAT, OF_THE_SEAT)
          : this.#budget.counted(api, taskId);
      const answer = await counted.call(route.method, route.path, body);
      if (taskId !== undefined) this.#keepComment(taskId, route, answer);
      return { ok: answer.status < 300, text: apiAnswerText(api, answer) };
    } catch (error) {
      if (!(error instanceof ForgeError)) throw error;
      if (hadNoEffect(error)) return { ok: false, text: apiFailureText(api, error) };
      throw new IntegrationOutcomeUnknown(error.message, { cause: error });
    }
  }

  /** A rule's look at what happens on the host, which spends nothing of the steerwright's allowance. */
  readForLook(path: string): Promise<string> {
    const api = this.#accountApi();
    const { look } = api;
    const looking = look ? { ...api, call: (_method: string, asked: string) => look(asked) } : api;
    return this.#read(looking, LOOKS, 'GET', path, OF_LOOKS);
  }

  #read(api: ForgeApi, caller: string, method: string, path: string, allowance?: Allowance): Promise<string> {
    return answering(api, async () => {
      const route = readOf(api, method, path);
      return apiAnswerText(api, await readApi(this.#budget.counted(api, caller, allowance), route));
    });
  }

  async #readForReader(task: TaskRecord, method: string, path: string): Promise<string> {
    const forge = this.#host.forgeFor(task);
    if (task.repoId === null) return READER_NO_PROJECT;
    const api = forge?.api;
    if (forge === undefined || api === undefined) return READER_READ_REFUSAL;
    return answering(api, async () => {
      const route = readOf(api, method, path);
      if (!route.own) return READER_READ_REFUSAL;
      // Marked before it is asked, so that no answer comes to a reader that counts as holding nothing.
      if (!isPublicArea(forge.kind, route)) {
        this.#host.tasks.delivery.markReaderHolds(task.id, privateAreaWords(route));
      }
      const answer = await readApi(this.#budget.counted(api, task.id), route);
      const label = readerFenceLabel(forge.kind);
      return wholeForReader(fenceOutside(label, this.#host.now(), apiAnswerText(api, answer)));
    });
  }

  #apiOf(task: TaskRecord): ForgeApi {
    return this.#host.forgeFor(task)?.api ?? this.#accountApi();
  }

  #accountApi(): ForgeApi {
    const { api } = this.#host.forges.accountForge();
    if (api === undefined) throw new Error('This code host takes no calls of its API.');
    return api;
  }

  #labelOf(task: TaskRecord): string {
    return readerFenceLabel(this.#host.forgeFor(task)?.kind ?? 'github');
  }

  #placed(
    task: TaskRecord,
    api: ForgeApi,
    write: Pick<GivenWrite, 'method' | 'path' | 'body'>,
  ): Promise<ApiRoute> {
    return guarded(this.#host.forgeFor(task), api, write);
  }

  async #send(task: TaskRecord, api: ForgeApi, route: ApiRoute, write: SentWrite): Promise<ApiAnswer> {
    const counted = this.#budget.counted(api, task.id);
    const answer =
      write.file === undefined
        ? await counted.call(route.method, route.path, write.body)
        : await this.#sendFile(task, counted, route, write.file);
    this.#keepComment(task.id, route, answer);
    return answer;
  }

  async #sendFile(task: TaskRecord, api: ForgeApi, route: ApiRoute, file: string): Promise<ApiAnswer> {
    if (api.sendFile === undefined) throw refusal(`${api.place} takes no release files here`);
    return api.sendFile(route, await this.#host.taskCopies.takeFile(task, file));
  }

  /** The task's own comments are never read back to it as somebody else's. */
  #keepComment(taskId: string, { method, path }: ApiRoute, { status, body }: ApiAnswer): void {
    const isOwnWords = status === 201 ? COMMENTS.test(path) : status === 200 && REVIEWS.test(path);
    if (method !== 'POST' || !isOwnWords) return;
    const created = createdSchema.safeParse(jsonIn(body)).data;
    const { tasks } = this.#host;
    const sent = tasks.get(taskId)?.delivery?.sentComments ?? [];
    if (created === undefined || sent.includes(created.id)) return;
    tasks.delivery.recordPermissionRecords(taskId, { sentComments: [...sent, created.id] });
  }

  #keep(...[task, api, route, write, alongside, why]: [...HeldWrite, why: string]): string {
    return this.#hold([task, api, route, write, alongside], (id) => {
      const effect = JSON.stringify({ kind: 'request_write', ask: id });
      return [
        `Not sent: ${why}. Kept as ask ${id}.`,
        softHoldWords('kept-write', 'crewmate'),
        `To ask the captain, show a card that says what it sends and where, with an action whose effect is ${effect}.`,
      ].join(' ');
    });
  }

  #keepForCard(...held: HeldWrite): string {
    const words = this.#hold(
      held,
      (id) =>
        `Not sent: this task reads words strangers can write, so every write waits for the captain. Kept as ask ${id}, which the app's own card shows them. Do not emit a card for it.`,
    );
    this.#host.presentAsks(held[0].id);
    return words;
  }

  /** Keeps a write for the captain, and answers what its crewmate hears of that. */
  #hold(
    [task, { place }, { method, path }, { body, file }, alongside]: HeldWrite,
    wordsOf: (askId: string) => string,
  ): string {
    const { tasks } = this.#host;
    return tasks.atomic(() => {
      const { id } = holdCall(tasks, task.id, {
        kind: 'write',
        call: `${method} ${path}`,
        ...{ place, method, path },
        ...(body !== undefined && { input: body }),
        ...(file !== undefined && { file }),
      });
      const words = wordsOf(id);
      alongside(words);
      return words;
    });
  }

  async #sendHeld(
    task: TaskRecord,
    ask: HeldOf<'feedback' | 'write'>,
  ): Promise<{ readonly outcome: WriteOutcome; readonly answer?: string }> {
    const { path, input: body } = ask;
    const write =
      ask.kind === 'write'
        ? { method: ask.method, path, body, file: ask.file }
        : { method: 'POST', path, body };
    // Feedback goes to the app's own project, wherever the task's lies.
    const api = ask.kind === 'write' ? this.#apiOf(task) : this.#accountApi();
    let hasLeft = false;
    try {
      const route =
        ask.kind === 'write'
          ? await this.#placed(task, api, write)
          : await guarded(this.#host.forges.accountForge(), api, write);
      hasLeft = true;
      const answer = await this.#send(task, api, route, write);
      const outcome = {
        kind: 'answered',
        status: answer.status,
        requestId: requestIdOf(answer) ?? null,
      } as const;
      return { outcome, answer: apiAnswerText(api, answer) };
    } catch (error) {
      const why = errorWords(error);
      return { outcome: { kind: hasLeft && !hadNoEffect(error) ? 'unknown' : 'refused', why } };
    }
  }

  /** Has the app watch what a write set going on the task's own project; answers what the crewmate reads of it. */
  async #followRun(
    { id: taskId }: TaskRecord,
    api: ForgeApi,
    route: ApiRoute,
    answer: ApiAnswer,
  ): Promise<readonly string[]> {
    const { checks, sleep } = this.#host;
    if (answer.status < 200 || answer.status >= 300) return [];
    const told: string[] = [];
    const rerun = route.rerun ? checks.rerunAccepted(taskId, route.rest ?? '') : undefined;
    const run = api.startedRun?.(route, answer) ?? rerun;
    if (run !== undefined) told.push(checks.watchRun(taskId, run));
    if (!route.rerun) return told;
    for (let reading = 1; ; reading += 1) {
      const words = await checks.checkForCrew(taskId).catch((error: Error) => error.message);
      const isRunning = checks.reading(taskId)?.overall === 'pending';
      if (isRunning || reading === READINGS) {
        const late = isRunning ? '' : ' The rerun did not read as running yet.';
        return [...told, `The checks after it, reading ${reading}:${late}\n${words}`];
      }
      await sleep(BETWEEN_READINGS_MS);
    }
  }
}

type SentWrite = Pick<GivenWrite, 'body' | 'file'>;

function readOf(api: ForgeApi, method: string, path: string): ApiRoute {
  const route = api.route(method, path, 0);
  if (route.write) throw refusal('github_read only reads: github_write writes');
  return route;
}

/** The write as its host's dialect places it, unless it is one that only a merge card may make. */
async function guarded(
  forge: Forge | undefined,
  api: ForgeApi,
  { method, path, body }: Pick<GivenWrite, 'method' | 'path' | 'body'>,
): Promise<ApiRoute> {
  const route = api.route(method, path, Buffer.byteLength(body ?? ''));
  if (!route.write) throw refusal('github_write only writes: github_read reads');
  await guardWrite(route, body, {
    grammar: api.writes,
    defaultBranch: async () => (await forge?.defaultBranch()) ?? '',
    holdWords: fixedHoldWords('recorded-path'),
  });
  return route;
}

/** Why the captain decides on a write that names no yes. */
function whyHeld(
  { repoId, shape }: TaskRecord,
  api: ForgeApi,
  route: ApiRoute,
  { body }: SentWrite,
): string | undefined {
  if (repoId === null) return NO_PROJECT;
  if (!route.own) return OUTSIDE_PROJECT;
  if (!isWork(route, body, api.writes)) return NO_WORK;
  const startsRun = route.rerun || api.startsRun?.(route) === true;
  return shape?.side_effect && !startsRun ? OUTSIDE_ACTION : undefined;
}

/** Answers a failure in words. */
async function answering(api: ForgeApi, call: () => Promise<string>): Promise<string> {
  try {
    return await call();
  } catch (error) {
    if (!(error instanceof ForgeError)) throw error;
    return apiFailureText(api, error);
  }
}

/** Whether a write that failed certainly took no effect: it never left, or the host refused it. */
function hadNoEffect(error: unknown): boolean {
  if (!(error instanceof ForgeError)) return false;
  return error.beforeSend || (error.status !== undefined && error.status < 500);
}

function mayHaveHappened(error: unknown): unknown {
  if (hadNoEffect(error) || !(error instanceof ForgeError)) return error;
  return new ForgeError(error.failure, `${error.message} ${MAY_HAVE_HAPPENED}`, { cause: error });
}
