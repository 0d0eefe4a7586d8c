import type { Card } from '../../shared/cards/card.ts';
import type { Said } from '../../shared/i18n/said.ts';
import { said } from '../../shared/i18n/said.ts';
import type { Injection, UseReceipt } from '../../shared/records/secretUse.ts';
import { validInjection } from '../../shared/records/secretUse.ts';
import { isClosedTask } from '../../shared/records/task.ts';
import type { CardStays, ClickOutcome, ClickOwner } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import type { FreshAuthentication } from '../host.ts';
import type { TaskService } from '../tasks/taskService.ts';
import { secretUseWake } from '../wakes/secrets.ts';
import type { OnceWake } from '../wakes/wake.ts';
import type { BrokerInput, UseCheck } from './contract.ts';
import type { UseInput } from './protectedSecrets.ts';
import type { UseIntent } from './secretRequests.ts';
import type { SecretRunEnd } from './secretRunner.ts';
import type { OpenedSecrets, SecretsOwner } from './secretsOwner.ts';
import { SECRET_USE_CARD, secretUseCard, type UseChoice } from './useCard.ts';

export interface SecretUsesHost {
  readonly owner: SecretsOwner;
  readonly tasks: Pick<TaskService, 'get'>;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  readonly authentication: FreshAuthentication | undefined;
  /** Puts words on a task's lane. */
  readonly tell: (taskId: string, wake: OnceWake) => void;
}

const HELP = 'Secrets can not be reached now. Ask the user to look at Settings, Secrets; then ask again.';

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

  async broker(asker: Omit<UseIntent, 'id'>, brokered: BrokerInput): Promise<UseReceipt> {
    return this.ask({ ...asker, id: brokered.id }, { kind: 'request', brokered });
  }

  async ask(intent: UseIntent, input: UseInput): Promise<UseReceipt> {
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { request: '', state: 'unavailable', help: HELP };
    const receipt = await opened.requests.ask(intent, input);
    if (receipt.state !== 'unavailable') return receipt;
    const help =
      'No such secret can be used there. List the secrets, and check the program and the names of the variables.';
    return { ...receipt, help };
  }

  /** Runs a tool with secrets for the app itself, which takes what it prints. Nothing where it was not allowed to run. */
  async runFor(
    intent: UseIntent,
    injection: Injection,
    takes: { readonly outputBytes: number; readonly limitMs: number },
  ): Promise<SecretRunEnd | undefined> {
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return;
    const { request, state } = await opened.requests.ask(intent, { kind: 'run', injection, takes });
    if (state === 'unavailable') return;
    this.#quiet.add(request);
    const end = await opened.requests.whenSettled(request);
    const answer = opened.secrets.take(request);
    return end.state === 'completed' && answer && 'exitCode' in answer ? answer : undefined;
  }

  /** How a use would go. Nothing is asked, raised or run. */
  async check(asker: Omit<UseIntent, 'id'>, use: object): Promise<UseCheck> {
    const injection = validInjection({ id: 'check', reason: 'check', ...use });
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { check: 'unavailable', help: HELP };
    const prepared = await opened.secrets.rehearse({ ...asker, id: 'check' }, { kind: 'run', injection });
    if (prepared === 'unavailable') return { check: 'unavailable' };
    return { check: prepared === 'allow' ? 'allowed' : prepared === 'never' ? 'never' : 'asks' };
  }

  async cancel(intent: UseIntent): Promise<UseReceipt | undefined> {
    const requests = this.#host.owner.current?.requests;
    const request = await requests?.requestOf(intent);
    if (!requests || request === undefined) return;
    this.#quiet.add(request);
    return requests.cancel(request);
  }

  /** The asker took these back itself, and needn't hear of it. */
  readonly #quiet = new Set<string>();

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
    const isTold = intent.task !== undefined && !this.#quiet.delete(request);
    if (isTold && intent.task !== undefined) this.#host.tell(intent.task, secretUseWake(intent.id, receipt));
  }

  /** The ends of an earlier run's uses that nobody may have heard of. Each is told once. */
  tellRestored({ requests }: OpenedSecrets): void {
    for (const { receipt, intent } of requests.ended()) {
      const task = intent.task === undefined ? undefined : this.#host.tasks.get(intent.task);
      if (task && !isClosedTask(task)) this.#host.tell(task.id, secretUseWake(intent.id, receipt));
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
    const { authentication } = this.#host;
    const command = await authentication?.missing();
    if (!authentication || command !== undefined) {
      return this.#stays(
        request,
        command ? said('secretsNoConfirmation', { command }) : said('secretsNotConfirmed'),
      );
    }
    const pending = await requests.renew(request);
    const facts = secrets.describe(request);
    // It ended meanwhile, and its card with it.
    if (!pending || !facts) return STAYS;
    const { revision } = secrets.authority.decided;
    const proof = await secrets.confirmUse({ request, ...pending }, CONFIRM_USE, choice === 'allow-reads');
    if (!proof) return this.#stays(request, said('secretsNotConfirmed'));
    if (choice === 'allow-always' && (await secrets.allowAlways(facts, revision)) !== 'saved') {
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

const CONFIRM_USE = 'Give the secrets to what the card in Ambrovex shows.';
const STAYS: CardStays = { stays: true };
