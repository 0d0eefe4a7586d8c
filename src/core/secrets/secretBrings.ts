/*
 * Takes secrets for a task from a file or from what a tool prints, and saves the ones ticked on a
 * card. A request waits in memory under its task and id, and its card carries a random pass by
 * which a press finds it again. A file takes two presses: the first reads it and raises the card
 * with the names found, the second saves. A tool needs one press, which checks the program again,
 * runs it, reads its output and saves. Slow steps compare the waiting object itself with the map,
 * so an answer for a replaced or withdrawn request is dropped.
 */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';
import type { Card } from '../../shared/cards/card.ts';
import type { SecretForm } from '../../shared/cards/secretForm.ts';
import { escapeCardText } from '../../shared/cards/text.ts';
import { cardOnlyFromControls } from '../../shared/i18n/messages.ts';
import { said, saidMark } from '../../shared/i18n/said.ts';
import {
  type SecretBringAnswer,
  type SecretBringEnded,
  type SecretBringRequest,
  type SecretPicks,
  validSecretBring,
} from '../../shared/records/secretBring.ts';
import type { SecretEntry } from '../../shared/records/secretsView.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { HostCard, HostCardAction } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { CardChoiceUnavailableError } from '../cards/press.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import type { ChildEnvironment } from '../processes/hostEnv.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { type CheckedProgram, checkProgram } from './checkedProgram.ts';
import { allVisible, commandLine } from './commandLine.ts';
import { newReference } from './newReference.ts';
import { type ReadValues, readSource } from './readSource.ts';
import { intentKey } from './secretRequests.ts';
import { runWithSecrets, type SecretRunEnd } from './secretRunner.ts';
import type { OpenedSecrets, SecretsOwner } from './secretsOwner.ts';
import { appsOwnIntent, type SecretUses } from './secretUses.ts';

/** How the ids of these cards begin; the rest is the task's id and the bring's. */
export const SECRET_BRING_CARD = 'card-secrets-bring-';
/** The most that is read of a file or taken from a tool. */
const SOURCE_BYTES = 4 * 1024 * 1024;
/**
 * Two minutes, used when the host sets no `lifetimeMs` of its own.
 */
const TOOL_LIFETIME_MS = 120_000;

type Rows = Extract<SecretForm, { kind: 'picks' }>['rows'];

interface WaitingBring {
  readonly task: string;
  readonly request: SecretBringRequest;
  /** The file, or the folder in which the tool runs. */
  readonly place: string;
  /**
   * Set for a tool alone, and owned by this request: whoever replaces or forgets the request must
   * dispose of it.
   */
  readonly program?: CheckedProgram | undefined;
  /**
   * For a tool these are the names asked for. For a file they are replaced by what reading it
   * found.
   */
  rows: Rows;
  /** What "Read it" found, until the captain has chosen. */
  held: ReadValues | undefined;
  pass: string;
  /**
   * True while a press is at work. It stops a second press, and keeps a repeated ask from
   * replacing the request under it.
   */
  isPressed: boolean;
}

export interface SecretBringsHost {
  readonly owner: SecretsOwner;
  readonly uses: SecretUses;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly agentPrograms: AgentPrograms;
  readonly environment: () => ChildEnvironment;
  /** Where programs are kept as they were when their card showed them. */
  readonly copies: string;
  readonly now: () => number;
  /** Has the system ask the person to open its store. */
  readonly unlock: () => Promise<boolean>;
  readonly tell: (task: string, ended: SecretBringEnded, once: string) => void;
  readonly lifetimeMs?: number;
}

/** Takes secrets out of another tool straight into the app's own. The crewmate that asks never sees a value, nor the captain. */
export class SecretBrings {
  readonly #host: SecretBringsHost;
  readonly #waiting = new Map<string, WaitingBring>();
  readonly #ended = new Map<string, SecretBringEnded>();

  constructor(host: SecretBringsHost) {
    this.#host = host;
  }

  /** Paths are meant as in `cwd`, where the task's shell stands. */
  async bring(task: string, input: unknown, cwd = homedir()): Promise<SecretBringAnswer> {
    const request = validSecretBring(input);
    const { id: bring, from } = request;
    // Asking again under the same id replaces the waiting request, unless its button was already
    // pressed.
    const key = keyOf(task, bring);
    const known = this.#waiting.get(key);
    if (known?.isPressed) return { bring, state: 'waiting' };
    if (!this.#host.owner.isOffered) {
      return {
        bring,
        state: 'unavailable',
        help: 'This computer keeps no secrets. Ask the user for another way.',
      };
    }
    const { source, secrets } = from;
    // An absolute path stands as it is, and a relative one is joined to `cwd`. With `cwd` /work,
    // the file "a/.env" becomes /work/a/.env, and a tool without a folder runs in /work.
    const place = resolve(cwd, 'file' in source ? source.file : (source.folder ?? '.'));
    const program = 'run' in source ? await this.#check(source.run, place) : undefined;
    if ('run' in source && !program) {
      return {
        bring,
        state: 'unavailable',
        help: 'The program was not found, or can not be run. Name one that is installed.',
      };
    }
    // Looked up afresh, because the check above awaits: the earlier card may have been pressed or
    // withdrawn meanwhile. If it was pressed, the program just checked has no owner and is
    // disposed of here.
    const last = this.#waiting.get(key);
    if (last?.isPressed) {
      await program?.dispose();
      return { bring, state: 'waiting' };
    }
    await last?.program?.dispose();
    const rows = (secrets ?? []).map(({ name }, index) => ({ id: `s${index + 1}`, name }));
    const waiting = {
      task,
      request,
      place,
      program,
      rows,
      held: undefined,
      pass: randomUUID(),
      isPressed: false,
    };
    this.#waiting.set(key, waiting);
    // An id used again must not answer with the end of its earlier request.
    this.#ended.delete(key);
    this.#host.hostCards.raiseHostCard(this.#card(waiting));
    return { bring, state: 'waiting' };
  }

  // Waits for the command with which a crewmate asks how such a request of its own ended.
  bringStatus(task: string, bring: string): SecretBringEnded | undefined {
    // Undefined while the request waits, and also when it was dropped because its task closed,
    // since that records no end.
    return this.#ended.get(keyOf(task, bring));
  }

  /** The press of the card's button, with what was ticked then. A file is read first, and its names are shown. */
  async bringInto({ pass, picked }: SecretPicks): Promise<void> {
    const waiting = [...this.#waiting.values()].find((one) => one.pass === pass);
    if (!waiting || waiting.isPressed) return;
    const task = this.#host.tasks.get(waiting.task);
    if (!task || isClosedTask(task)) return this.#end(waiting, { state: 'withdrawn' });
    const { source } = waiting.request.from;
    // `held` tells the two presses of a file apart: undefined means not read yet, while an empty
    // map means it was read and gave nothing.
    if ('file' in source && !waiting.held) return this.#read(waiting);
    waiting.isPressed = true;
    try {
      await this.#press(waiting, picked);
    } catch {
      // Its words may quote a value.
      this.#end(waiting, { state: 'failed', why: 'it could not be run or read' });
    } finally {
      waiting.isPressed = false;
    }
  }

  taskClosed(taskId: string): void {
    // Goes over a copy, as `#forget` deletes from the map. Nothing is told, for the task that
    // asked is closed.
    for (const waiting of [...this.#waiting.values()]) if (waiting.task === taskId) this.#forget(waiting);
  }

  /** What ends with the app changes nothing any more: its card stands until the next start tells whoever asked. */
  close(): void {
    // With the map empty, a tool that is still running finds its request gone in `#end`, so it
    // neither tells an end nor withdraws the card.
    this.#waiting.clear();
  }

  /** The last run's request ended with it: nothing of it was written down. */
  endedWithRun({ id, taskId, lifecycleId }: Pick<Card, 'id' | 'taskId' | 'lifecycleId'>): void {
    const task = taskId === undefined ? undefined : this.#host.tasks.get(taskId);
    if (!task || isClosedTask(task)) return;
    // Cuts the id of the bring out of the card's id: for the task "t1", "card-secrets-bring-t1-db"
    // leaves "db". It must match how `cardIdOf` builds it.
    const bring = id.slice(`${SECRET_BRING_CARD}${taskId}-`.length);
    const ended = { bring, state: 'withdrawn', why: 'the app started again. Ask once more' } as const;
    this.#host.tell(task.id, ended, lifecycleId ?? id);
  }

  cardOf(cardId: string): HostCard | undefined {
    const waiting = [...this.#waiting.values()].find((one) => cardIdOf(one) === cardId);
    return waiting && this.#card(waiting);
  }

  async #read(waiting: WaitingBring): Promise<void> {
    const { reads, secrets, trim } = waiting.request.from;
    const names = secrets?.map(({ name }) => name);
    const bytes = await readOwnFile(waiting.place);
    const held = bytes && readSource(bytes, reads, names, trim);
    bytes?.fill(0);
    // The request may have been declined, replaced or closed during the read. Without this check
    // its card would be raised again.
    if (this.#waiting.get(keyOf(waiting.task, waiting.request.id)) !== waiting) return;
    // A file that can't be read, or not in the way asked, becomes an empty map. The card then says
    // so and offers only to decline.
    waiting.held = held ?? new Map();
    // Row ids count from s1 in the order found. A name with `cannot` keeps its row, but `#press`
    // leaves it out even if it is ticked.
    waiting.rows = [...waiting.held].map(([name, found], index) => ({
      ...{ id: `s${index + 1}`, name },
      ...('cannot' in found && { cannot: found.cannot }),
    }));
    // The buttons mean something else now.
    waiting.pass = randomUUID();
    this.#host.hostCards.raiseHostCard(this.#card(waiting));
  }

  async #press(waiting: WaitingBring, picked: readonly string[]): Promise<void> {
    const { from } = waiting.request;
    // What a tool prints is gone if nothing can take it.
    const opened = await this.#opened();
    if (typeof opened === 'string')
      return this.#end(waiting, { state: 'failed', why: 'Secrets can not be reached now' });
    const names = waiting.rows
      .filter(({ id, cannot }) => picked.includes(id) && !cannot)
      .map(({ name }) => name);
    let values = waiting.held;
    if (waiting.program && 'run' in from.source) {
      const end = await this.#run(waiting, waiting.program, from);
      if ('state' in end) return this.#end(waiting, end);
      // Noted before the outcome is judged, so a tool that failed or ran too late is in the
      // history as well.
      this.#note(waiting, end.exitCode);
      if (end.isLate || end.exitCode !== 0 || !end.output) {
        end.output?.fill(0);
        const why = end.isLate ? 'it did not end in time' : 'nothing of what it said was kept';
        return this.#end(waiting, { state: 'failed', exitCode: end.exitCode, why });
      }
      values = readSource(end.output, from.reads, names, from.trim);
      end.output.fill(0);
      if (!values)
        return this.#end(waiting, { state: 'failed', why: 'what it printed can not be read that way' });
    }
    // The tool may have run for minutes, so the store is asked for again instead of relying on the
    // one opened before.
    const now = await this.#opened();
    if (typeof now === 'string')
      return this.#end(waiting, { state: 'failed', why: 'Secrets can not be reached now' });
    const kept = await keep(now, names, values, from.tool);
    // One saved secret is enough for "kept". If three are ticked and one isn't in the output,
    // `keep` returns 2 and the request ends as kept; only 0 makes it fail.
    this.#end(
      waiting,
      kept === 0 ? { state: 'failed', why: 'none of these secrets was found there' } : { state: 'kept' },
    );
  }

  /** The press is the captain's own act, so the system may ask them to open its store. */
  async #opened(): Promise<OpenedSecrets | string> {
    const { owner, unlock } = this.#host;
    const opened = await owner.ready(true);
    // Tries a second time only if the store was locked and the person opened it. A string as the
    // result means that the store can't be used.
    return opened === 'locked' && (await unlock()) ? owner.ready(true) : opened;
  }

  /** Runs the tool as the card showed it, with what it needs to open up: that is a use of secrets like any other. */
  async #run(
    waiting: WaitingBring,
    program: CheckedProgram,
    { source, uses }: SecretBringRequest['from'],
  ): Promise<SecretRunEnd | Omit<SecretBringEnded, 'bring'>> {
    const { agentPrograms, environment, lifetimeMs = TOOL_LIFETIME_MS } = this.#host;
    const { task, request, place: cwd } = waiting;
    const run = 'run' in source ? source.run : [];
    // The program is looked up and read a second time, and its contents are compared with those
    // taken when the card was made. If they differ, or it is no longer found, nothing runs and the
    // request ends as "changed".
    const now = await this.#check(run, cwd);
    const isSame = now !== undefined && now.contents.join() === program.contents.join();
    await now?.dispose();
    if (!isSame) return { state: 'changed' };
    const limits = { outputBytes: SOURCE_BYTES, limitMs: lifetimeMs };
    // With secrets to hand over, the run goes through `SecretUses`, which may deny it; a string is
    // its refusal. Without any, the checked program is started directly under the same limits.
    if (uses && Object.keys(uses).length > 0) {
      const { uses: secretUses } = this.#host;
      const intent = appsOwnIntent(task);
      const end = await secretUses.runFor(
        intent,
        { id: intent.id, reason: request.reason, env: uses, argv: [...run], cwd },
        limits,
      );
      if (typeof end !== 'string') return end;
      if (end === 'denied') return { state: 'not-brought' };
      const why =
        end === 'unavailable'
          ? 'a secret or a variable under "uses" can not be used there. List the secrets, and check their references'
          : 'it was not run to its end with the secrets under "uses"';
      return { state: 'failed', why };
    }
    const command = await program.command();
    return runWithSecrets(agentPrograms, { ...command, ...limits, cwd, owner: task, env: environment() });
  }

  /** The history tells of each tool that ran, and never of what it said. */
  #note({ task, request }: WaitingBring, exitCode: number): void {
    const { now, owner } = this.#host;
    // Nothing is noted while no store is open. An exit code of 0 is left out of the entry.
    owner.current?.secrets.journal.note({
      ...{ request: randomUUID(), intent: intentKey({ task, id: request.id }), program: request.from.tool },
      ...{ secrets: [], reason: request.reason, requestedAt: now(), state: 'completed', approval: 'local' },
      ...{ brought: request.from.tool, ...(exitCode !== 0 && { exitCode }) },
    });
  }

  async #check(argv: readonly string[], cwd: string): Promise<CheckedProgram | undefined> {
    const { environment, copies } = this.#host;
    try {
      // A new name for each check keeps the second look in `#run` apart from the copy the request
      // already holds. Any error counts as not found: `bring` then answers "unavailable", and
      // `#run` says "changed".
      return await checkProgram(argv, cwd, {
        searchPath: environment().PATH ?? '',
        copies,
        name: randomUUID(),
      });
    } catch {
      return;
    }
  }

  #end(waiting: WaitingBring, ended: Omit<SecretBringEnded, 'bring'>): void {
    const { task, request } = waiting;
    // Makes each request end at most once. A decline during a run removes it here, and the end
    // that the run reports later is ignored.
    if (this.#waiting.get(keyOf(task, request.id)) !== waiting) return;
    this.#forget(waiting);
    const told = { bring: request.id, ...ended };
    this.#ended.set(keyOf(task, request.id), told);
    this.#host.tell(task, told, randomUUID());
  }

  #forget(waiting: WaitingBring): void {
    this.#waiting.delete(keyOf(waiting.task, waiting.request.id));
    // Drops the values read from a file as soon as the request is over, whatever its end.
    waiting.held = undefined;
    this.#host.hostCards.withdrawHostCard(cardIdOf(waiting), 'ended');
    waiting.program?.dispose().catch(() => {});
  }

  #card(waiting: WaitingBring): HostCard {
    const { task, request, place, program, rows, held, pass } = waiting;
    const { tool, source } = request.from;
    const where =
      'run' in source
        ? `${saidMark(said('secretsLabelRuns'), 'dt')}<dd><code>${escapeCardText(
            commandLine([program?.facts.executable.path ?? '', ...source.run.slice(1)], place),
          )}</code></dd>${saidMark(said('secretsLabelFolder'), 'dt')}<dd><code>${escapeCardText(allVisible(place))}</code></dd>`
        : `${saidMark(said('secretsBringFile'), 'dt')}<dd><code>${escapeCardText(allVisible(place))}</code></dd>`;
    // A tool's card can take at once, since its names come with the request. A file's card first
    // offers to read.
    const isRead = 'run' in source || held !== undefined;
    const saved = this.#host.owner.current?.secrets.list() ?? [];
    const replaced = rows.filter(({ name }) => savedAs(saved, name)).map(({ name }) => name);
    const isEmpty = held !== undefined && rows.length === 0;
    const press: HostCardAction = {
      id: pass,
      label: said(isRead ? 'secretsBringTake' : 'secretsBringRead'),
      default: true,
      // The window sends the ticks by a request of their own.
      press: () => {
        throw new CardChoiceUnavailableError(cardOnlyFromControls());
      },
    };
    return {
      id: cardIdOf(waiting),
      taskId: task,
      answeredBy: 'crewmate',
      title:
        isRead && !isEmpty
          ? said('secretsBringTitleCount', { tool, count: rows.length })
          : said('secretsBringTitle', { tool }),
      meta: this.#host.tasks.get(task)?.title ?? '',
      body: `<p>${escapeCardText(request.reason)}</p><dl>${where}</dl>${isEmpty ? saidMark(said('secretsBringUnreadable'), 'p') : ''}${
        replaced.length > 0
          ? saidMark(said('secretsBringReplaces', { secrets: replaced.join(', ') }), 'p')
          : ''
      }`,
      // Without rows, the window sends the press alone: the file is yet to be read.
      ...(!isEmpty && { secretForm: { kind: 'picks', rows: isRead ? rows : [] } }),
      actions: [
        ...(isEmpty ? [] : [press]),
        {
          id: 'dont-bring',
          label: said('secretsBringDecline'),
          declines: true,
          // This id is the same on each raise, unlike the pass. An old card's decline still does
          // no harm to a newer request, because `#end` compares the object it was made for.
          press: () => ({ afterwards: () => this.#end(waiting, { state: 'not-brought' }) }),
        },
      ],
    };
  }
}

/**
 * Saves the names one by one and returns how many were saved. A name that wasn't found, can't be
 * taken or is turned down by the store is passed over, and the others still go on.
 */
async function keep(
  { secrets }: OpenedSecrets,
  names: readonly string[],
  values: ReadValues | undefined,
  tool: string,
): Promise<number> {
  let kept = 0;
  for (const name of names) {
    const found = values?.get(name);
    if (!found || 'cannot' in found) continue;
    const value = Buffer.from(found.value);
    // Given as a function, so the list is read when `put` calls it. A name already saved keeps its
    // reference, and another gets one that isn't taken.
    const ref = () => savedAs(secrets.list(), name)?.ref ?? newReference(name, secrets.takenReferences());
    const facts = { label: name, discoverable: true, broughtFrom: tool };
    const saved = await secrets.put(ref, facts, value).finally(() => value.fill(0));
    if (typeof saved !== 'string') kept += 1;
  }
  return kept;
}

/** The saved secret whose place a brought one takes. */
function savedAs(entries: readonly SecretEntry[], name: string): SecretEntry | undefined {
  // An entry tied to an environment is never replaced, even under the same label.
  return entries.find(({ label, environment }) => label === name && !environment);
}

/** A regular file, up to a limit; nothing for any other, and nothing that hangs or never ends. */
async function readOwnFile(path: string): Promise<Buffer | undefined> {
  try {
    // Without O_NONBLOCK, opening a named pipe that nobody writes to would wait forever.
    const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
    try {
      // Asks the open handle and not the path, so the file that is checked is the one that is
      // read.
      const facts = await file.stat();
      if (!facts.isFile() || facts.size > SOURCE_BYTES) return;
      // One byte more than the limit shows a file that grew after its size was checked: if
      // 4,194,305 bytes arrive, it is refused instead of being cut short.
      const bytes = Buffer.alloc(SOURCE_BYTES + 1);
      let size = 0;
      // A read may return less than asked for, so this goes on until one returns 0 or the buffer
      // is full. `read` starts at 1 only to enter the loop.
      for (let read = 1; read > 0 && size < bytes.length; size += read) {
        read = (await file.read(bytes, size, bytes.length - size)).bytesRead;
      }
      // A view on the same memory and no copy, so the caller's `fill(0)` clears the bytes that
      // were read.
      return size > SOURCE_BYTES ? undefined : bytes.subarray(0, size);
    } finally {
      await file.close();
    }
  } catch {
    return;
  }
}

function keyOf(task: string, bring: string): string {
  return `${task}-${bring}`;
}

function cardIdOf({ task, request }: Pick<WaitingBring, 'task' | 'request'>): string {
  return SECRET_BRING_CARD + keyOf(task, request.id);
}
