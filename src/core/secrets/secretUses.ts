import { randomUUID } from 'node:crypto';
import type { Card } from '../../shared/cards/card.ts';
import type { Said } from '../../shared/i18n/said.ts';
import { said } from '../../shared/i18n/said.ts';
import type { Injection, UseReceipt, UseState } from '../../shared/records/secretUse.ts';
import { validInjection } from '../../shared/records/secretUse.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { CardStays, ClickOutcome, ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import type { FreshAuthentication } from '../host.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { secretUseWake } from '../wakes/secrets.ts';
import type { OnceWake } from '../wakes/wake.ts';
import { type UseCheck, validBrokerInput } from './contract.ts';
import { missingConfirmation } from './missingConfirmation.ts';
import type { UseInput } from './protectedSecrets.ts';
import type { UseIntent } from './secretRequests.ts';
import type { SecretRunEnd } from './secretRunner.ts';
import { NOT_REACHED, type OpenedSecrets, type SecretsOwner } from './secretsOwner.ts';
import { SECRET_USE_CARD, secretUseCard, type UseChoice } from './useCard.ts';

export interface SecretUsesHost {
  readonly owner: SecretsOwner;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly authentication: FreshAuthentication | undefined;
  /** Has the system ask the person to open its store. */
  readonly unlock: () => Promise<boolean>;
  /** Puts words on a task's lane. */
  readonly tell: (taskId: string, wake: OnceWake) => void;
}

/** Raises a card for each use that waits, turns its buttons into confirmations, and tells whoever asked of the end. */
export class SecretUses {
  readonly #host: SecretUsesHost;
  readonly #notices = new Map<string, Said>();

  constructor(host: SecretUsesHost) {
    this.#host = host;
  }

  async inject(asker: Omit<UseIntent, 'id'>, input: unknown): Promise<UseReceipt> {
    const injection = validInjection(input);
    return this.ask({ ...asker, id: injection.id }, { kind: 'run', injection });
  }

  async broker(asker: Omit<UseIntent, 'id'>, input: unknown): Promise<UseReceipt> {
    const brokered = validBrokerInput(input);
    return this.ask({ ...asker, id: brokered.id }, { kind: 'request', brokered });
  }

  async ask(intent: UseIntent, input: UseInput): Promise<UseReceipt> {
    if (!this.#isOpen(intent.task)) return { request: '', state: 'unavailable', help: TASK_CLOSED };
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { request: '', state: 'unavailable', help: NOT_REACHED };
    const receipt = await opened.requests.ask(intent, input);
    if (receipt.state !== 'unavailable') return receipt;
    const help =
      'No such secret can be used there. List the secrets, and check the program and the names of the variables.';
    return { ...receipt, help };
  }

  /** Runs a tool with secrets for the app itself, which takes what it prints; answers why where nothing came of it. */
  async runFor(
    intent: UseIntent,
    injection: Injection,
    takes: { readonly outputBytes: number; readonly limitMs: number },
  ): Promise<SecretRunEnd | UseState> {
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return 'unavailable';
    const { request, state } = await opened.requests.ask(intent, { kind: 'run', injection, takes });
    if (state === 'unavailable') return state;
    const end = await opened.requests.whenSettled(request);
    const answer = opened.secrets.take(request);
    if (end.state !== 'completed') return end.state;
    return answer && 'exitCode' in answer ? answer : 'unknown';
  }

  /** How a use would go. Nothing is asked, raised or run. */
  async check(asker: Omit<UseIntent, 'id'>, use: object): Promise<UseCheck> {
    const injection = validInjection({ id: 'check', reason: 'check', ...use });
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { check: 'unavailable', help: NOT_REACHED };
    const prepared = await opened.secrets.rehearse({ ...asker, id: 'check' }, { kind: 'run', injection });
    if (prepared === 'unavailable') return { check: 'unavailable' };
    return { check: prepared === 'allow' ? 'allowed' : prepared === 'never' ? 'never' : 'asks' };
  }

  async cancel(intent: UseIntent): Promise<UseReceipt | undefined> {
    const requests = this.#host.owner.current?.requests;
    const request = await requests?.requestOf(intent);
    if (!requests || request === undefined) return;
    return requests.cancel(request);
  }

  /** What a task that has closed still waits for ends with it. */
  taskClosed(taskId: string): void {
    this.#host.owner.current?.requests.cancelOf(taskId).catch(() => {
      console.error('[secrets] A use could not be withdrawn.');
    });
  }

  receipts(asker: Omit<UseIntent, 'id'>): readonly UseReceipt[] {
    return this.#host.owner.current?.requests.receipts(asker) ?? [];
  }

  /** A use moved on. */
  changed(receipt: UseReceipt, intent: UseIntent): void {
    const { request, state } = receipt;
    if (state === 'waiting') {
      this.#raise(request);
      return;
    }
    this.#notices.delete(request);
    this.#host.hostCards.withdrawHostCard(SECRET_USE_CARD + request, state);
    if (state === 'executing') return;
    this.#tellEnd(receipt, intent);
  }

  #tellEnd(receipt: UseReceipt, intent: UseIntent): void {
    // Whoever took a use back knows, and what the app ran for itself nobody else asked for.
    if (receipt.state === 'cancelled' || isAppsOwn(intent) || intent.task === undefined) return;
    if (this.#isOpen(intent.task)) this.#host.tell(intent.task, secretUseWake(intent.id, receipt));
  }

  #isOpen(taskId: string | undefined): boolean {
    const task = taskId === undefined ? undefined : this.#host.tasks.get(taskId);
    return taskId === undefined || (task !== undefined && !isClosedTask(task));
  }

  /** The ends of an earlier run's uses that nobody may have heard of. Each is told once. */
  tellRestored({ requests }: OpenedSecrets): void {
    for (const { receipt, intent } of requests.ended()) {
      // It may have been asked by the same run, whose secrets had to be opened again.
      this.#host.hostCards.withdrawHostCard(SECRET_USE_CARD + receipt.request, receipt.state);
      this.#tellEnd(receipt, intent);
    }
  }

  /** The declaration of a card that stands, so that its buttons work. One of an earlier run does nothing any more. */
  cardOf(card: Pick<Card, 'id'>): HostCard | undefined {
    return this.#declared(card.id.slice(SECRET_USE_CARD.length));
  }

  /** Brings the card of a waiting use forward. */
  cardFor(request: string): string | undefined {
    const isWaiting = this.#host.owner.current?.requests.status(request)?.state === 'waiting';
    return isWaiting ? SECRET_USE_CARD + request : undefined;
  }

  #raise(request: string): void {
    const card = this.#declared(request);
    if (card) this.#host.hostCards.raiseHostCard(card);
  }

  #declared(request: string): HostCard | undefined {
    const opened = this.#host.owner.current;
    const facts = opened?.secrets.describe(request);
    const intent = opened?.requests.intentOf(request);
    if (!facts || !intent || opened?.requests.status(request)?.state !== 'waiting') return;
    const task = intent.task === undefined ? undefined : this.#host.tasks.get(intent.task);
    return secretUseCard({
      ...{ request, facts, notice: this.#notices.get(request) },
      ...(task && { task: { id: task.id, title: task.title } }),
      press: (choice) => this.#press(opened, request, choice),
    });
  }

  #press(opened: OpenedSecrets, request: string, choice: UseChoice): ClickOwner {
    if (choice === 'deny')
      return () => ({ afterwards: async () => void (await opened.requests.deny(request)) });
    return () => ({ first: () => this.#confirm(opened, request, choice) });
  }

  /** Checks everything again and has the person confirm exactly that. Only then is the choice taken, and the use runs. */
  async #confirm(
    { requests, secrets }: OpenedSecrets,
    request: string,
    choice: Exclude<UseChoice, 'deny'>,
  ): Promise<ClickOutcome | CardStays> {
    const { authentication, owner } = this.#host;
    const missing = await missingConfirmation(authentication);
    if (missing) return this.#stays(request, missing);
    // A store that was locked meanwhile says nothing against the use, and the press is the person's own act.
    let now = await owner.ready();
    if (now === 'locked' && (await this.#host.unlock())) now = await owner.ready();
    if (now === 'locked' || now === 'unavailable')
      return this.#stays(request, said('secretsWordsUnavailable'));
    const pending = await requests.renew(request);
    const facts = secrets.describe(request);
    // It ended meanwhile, and its card with it.
    if (!pending || !facts) return STAYS;
    const proof = await secrets.confirmUse({ request, ...pending }, CONFIRM_USE, choice === 'allow-reads');
    if (!proof) return this.#stays(request, said('secretsNotConfirmed'));
    // Whoever took it back, or refused it elsewhere, during the dialog decided nothing for good.
    if (requests.status(request)?.state !== 'waiting') return STAYS;
    if (choice === 'allow-always' && (await secrets.allowAlways(facts)) !== 'saved') {
      return this.#stays(request, said('secretsWordsUnavailable'));
    }
    return {
      afterwards: async () => {
        await requests.approve(request, proof);
        if (requests.status(request)?.state === 'waiting') this.#stays(request, said('secretsNotConfirmed'));
      },
    };
  }

  /** The same card again, which says first what became of the press. */
  #stays(request: string, notice: Said): CardStays {
    this.#notices.set(request, notice);
    this.#raise(request);
    return STAYS;
  }
}

/** No asker can give a use such a name. */
const APPS_OWN = 'app:';

/** The intent of a use that the app itself needs for what a task asked. */
export function appsOwnIntent(task: string): UseIntent {
  return { task, id: APPS_OWN + randomUUID() };
}

function isAppsOwn({ id }: UseIntent): boolean {
  return id.startsWith(APPS_OWN);
}

const TASK_CLOSED = 'This task has closed, so it can use no secrets.';
const CONFIRM_USE = 'Give the secrets to what the card in Ambrovex shows.';
const STAYS: CardStays = { stays: true };
