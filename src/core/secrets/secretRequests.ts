import { randomUUID } from 'node:crypto';
import type { ApprovalMethod, EndedUseReceipt, UseReceipt } from '../../shared/records/secretUse.ts';
import { digestOf } from '../common/digest.ts';
import type { RestoredUse } from './useJournal.ts';

/** How long a use waits for its approval before everything is checked again. */
export const USE_WAITS_MS = 5 * 60_000;

/** Who asks for a use, and under which name of their own. The same one asked again is the same use. */
export interface UseIntent {
  /** Absent for the app's own services. */
  readonly task?: string | undefined;
  /** The computer on which it will run; absent for this one. */
  readonly computer?: string | undefined;
  readonly id: string;
}

/** A use that was checked, and holds what it needs until it is disposed of. */
export interface PreparedUse {
  /** Of the exact operation and the exact values: what a confirmation is given for. */
  readonly digest: string;
  readonly rule: 'ask' | 'allow' | 'never';
  /** How a use was approved that "allow" runs at once; a saved decision where it doesn't say. */
  readonly allowedBy?: ApprovalMethod;
  /** Whether everything is still as it was when it was checked. */
  current(): Promise<boolean>;
  /** Runs it; answers how a program ended. */
  execute(): Promise<number | undefined>;
  dispose(): Promise<void>;
}

/** An approval that only the owner of the secrets can make. */
export interface UseProof {
  readonly method: ApprovalMethod;
}

export interface SecretsBackend<Input> {
  /** "unavailable" raises nothing, and tells an unknown secret and a hidden one alike. */
  prepare(request: string, intent: UseIntent, input: Input): Promise<PreparedUse | 'unavailable'>;
  /** Whether the proof was given for exactly this. */
  authenticate(request: string, digest: string, expires: number, proof: UseProof): Promise<boolean>;
  /** Writes down each step before anybody hears of it. */
  record(step: UseStep<Input>): void;
  readonly restored: readonly RestoredUse[];
}

export type UseStep<Input> =
  | {
      readonly kind: 'asked';
      readonly request: string;
      readonly intent: UseIntent;
      readonly input: Input;
      readonly inputDigest: string;
    }
  | { readonly kind: 'began'; readonly request: string; readonly approval: ApprovalMethod }
  | { readonly kind: 'ended'; readonly receipt: EndedUseReceipt };

export interface SecretRequestsOptions<Input> {
  readonly backend: SecretsBackend<Input>;
  readonly now: () => number;
  /** Hears each receipt that others may see. */
  readonly changed: (receipt: UseReceipt, intent: UseIntent) => void;
  /** Awaited before a use runs, so that whoever takes the home over finds it recorded. */
  readonly beforeUse?: (request: string) => Promise<void>;
  readonly began?: (request: string) => void;
}

/** Nothing ran: what allowed the use was taken back before any value was opened, or the program could not be started. */
export class UseInvalidatedError extends Error {
  override readonly name = 'UseInvalidatedError';
}

interface KeptUse {
  readonly intent: UseIntent;
  readonly input: string;
  receipt: UseReceipt;
  /** Whether nothing can change the end any more. */
  isSettled: boolean;
  readonly settled: PromiseWithResolvers<void>;
  expires: number;
  prepared?: PreparedUse | undefined;
  /** The run of a use that needed nobody's approval: whoever asked waits for it, as for the program itself. */
  ran?: Promise<void>;
}

/**
 * Keeps each use of secrets from the ask to its one end. An approval is taken once, an effect runs at most once, and an
 * outcome that nobody can know is never tried again.
 */
export class SecretRequests<Input> {
  readonly #options: SecretRequestsOptions<Input>;
  readonly #uses = new Map<string, KeptUse>();
  readonly #byIntent = new Map<string, { readonly input: string; readonly use: Promise<KeptUse> }>();
  /** The approvals that are being checked, which a recovery waits for. */
  readonly #checking = new Set<Promise<unknown>>();
  #paused: Promise<void> | undefined;
  #isClosed = false;
  #isTold = false;

  constructor(options: SecretRequestsOptions<Input>) {
    this.#options = options;
    for (const { intent, input, receipt } of options.backend.restored) {
      const settled = Promise.withResolvers<void>();
      settled.resolve();
      const use = { intent: parseIntent(intent), input, receipt, isSettled: true, settled, expires: 0 };
      this.#uses.set(receipt.request, use);
      this.#byIntent.set(intent, { input, use: Promise.resolve(use) });
    }
  }

  /** Asks for a use. The same intent answers the same use, whatever became of it. */
  async ask(intent: UseIntent, input: Input): Promise<UseReceipt> {
    const [key, asked] = [intentKey(intent), digestOf(input)];
    const known = this.#byIntent.get(key);
    if (known) {
      if (known.input !== asked) {
        throw new Error(`"${intent.id}" names a different operation already. Give this one another id.`);
      }
      const use = await known.use;
      await use.ran;
      return use.receipt;
    }
    const use = this.#begin(intent, input, asked);
    this.#byIntent.set(key, { input: asked, use });
    use.catch(() => this.#byIntent.delete(key));
    const kept = await use;
    await kept.ran;
    const { receipt } = kept;
    // Nothing was asked of anybody: once the secret is there, the same words may ask again.
    if (receipt.state === 'unavailable') this.#byIntent.delete(key);
    return receipt;
  }

  async #begin(intent: UseIntent, input: Input, inputDigest: string): Promise<KeptUse> {
    const request = randomUUID();
    const { now, backend } = this.#options;
    const prepared = await this.#prepare(request, intent, input);
    const use: KeptUse = {
      ...{ intent, input: inputDigest, isSettled: false, settled: Promise.withResolvers() },
      receipt: { request, state: 'waiting' },
      expires: now() + USE_WAITS_MS,
    };
    if (prepared === 'unavailable') {
      return { ...use, receipt: { request, state: 'unavailable' }, isSettled: true };
    }
    use.prepared = prepared;
    this.#uses.set(request, use);
    try {
      backend.record({ kind: 'asked', request, intent, input, inputDigest });
    } catch (error) {
      this.#uses.delete(request);
      await prepared.dispose();
      throw error;
    }
    if (prepared.rule === 'never') await this.#end(use, { request, state: 'denied' });
    else if (prepared.rule === 'allow') use.ran = this.#run(use, prepared.allowedBy ?? 'rule');
    else if (!this.#publish(use)) {
      // Nobody could ever answer it.
      await this.#end(use, { request, state: 'invalidated' });
    }
    return use;
  }

  /** A recovery that began meanwhile ends first: it may have brought other secrets. */
  async #prepare(request: string, intent: UseIntent, input: Input): Promise<PreparedUse | 'unavailable'> {
    while (true) {
      await this.#paused;
      const prepared = await this.#options.backend.prepare(request, intent, input);
      if (!this.#paused) return prepared;
      if (prepared !== 'unavailable') await prepared.dispose();
    }
  }

  /**
   * Checks a waiting use again before the person is asked, and gives it its full time anew: they may have come back hours
   * later. Answers what their confirmation is for.
   */
  async renew(request: string): Promise<{ readonly digest: string; readonly expires: number } | undefined> {
    const use = this.#uses.get(request);
    if (use?.receipt.state !== 'waiting' || !use.prepared) return;
    const { prepared } = use;
    const isCurrent = await this.#checked(prepared.current());
    if (use.receipt.state !== 'waiting') return;
    if (!isCurrent) {
      await this.#end(use, { request, state: 'invalidated' });
      return;
    }
    use.expires = this.#options.now() + USE_WAITS_MS;
    return { digest: prepared.digest, expires: use.expires };
  }

  /** Runs the use if the proof is for exactly what it would do, and answers how it stands then. */
  async approve(request: string, proof: UseProof): Promise<UseReceipt | undefined> {
    const use = this.#uses.get(request);
    if (!use) return;
    const { prepared } = use;
    if (use.receipt.state !== 'waiting' || !prepared) return use.receipt;
    const { backend, now } = this.#options;
    const { expires } = use;
    const isProven = await this.#checked(backend.authenticate(request, prepared.digest, expires, proof));
    if (!isProven || use.receipt.state !== 'waiting') return use.receipt;
    const isCurrent = await this.#checked(prepared.current());
    // Another approval may have taken it during the look.
    if (use.receipt.state !== 'waiting') return use.receipt;
    if (!isCurrent || now() >= expires || this.#paused) {
      await this.#end(use, { request, state: 'invalidated' });
    } else await this.#run(use, proof.method);
    return use.receipt;
  }

  async deny(request: string): Promise<UseReceipt | undefined> {
    return this.#endWaiting(request, 'denied');
  }

  /** Takes back a use that still waits. One that runs goes on to its own end. */
  async cancel(request: string): Promise<UseReceipt | undefined> {
    return this.#endWaiting(request, 'cancelled');
  }

  /** The use of that name, if there is one. */
  async requestOf(intent: UseIntent): Promise<string | undefined> {
    const known = this.#byIntent.get(intentKey(intent));
    return known && (await known.use).receipt.request;
  }

  status(request: string): UseReceipt | undefined {
    return this.#uses.get(request)?.receipt;
  }

  /** The end of a use, once nothing can change it. */
  settled(request: string): UseReceipt | undefined {
    const use = this.#uses.get(request);
    return use?.isSettled ? use.receipt : undefined;
  }

  /** The end of a use, however long the captain takes. */
  async whenSettled(request: string): Promise<UseReceipt> {
    const use = this.#uses.get(request);
    if (!use) throw new Error('There is no such use.');
    await use.settled.promise;
    return use.receipt;
  }

  pending(request: string): { readonly digest: string; readonly expires: number } | undefined {
    const use = this.#uses.get(request);
    if (use?.receipt.state !== 'waiting' || !use.prepared) return;
    return { digest: use.prepared.digest, expires: use.expires };
  }

  /** Withdraws all that a task still waits for. */
  async cancelOf(task: string): Promise<void> {
    const waiting = this.waiting().filter((request) => this.intentOf(request)?.task === task);
    await Promise.all(waiting.map((request) => this.cancel(request)));
  }

  /** The receipts of one asker, newest first. */
  receipts(asker: Omit<UseIntent, 'id'>): readonly UseReceipt[] {
    return [...this.#uses.values()]
      .filter(({ intent }) => intent.task === asker.task && intent.computer === asker.computer)
      .map(({ receipt }) => receipt)
      .reverse();
  }

  intentOf(request: string): UseIntent | undefined {
    return this.#uses.get(request)?.intent;
  }

  /** Every use whose end stands, oldest first. */
  ended(): readonly { readonly receipt: UseReceipt; readonly intent: UseIntent }[] {
    return [...this.#uses.values()].filter(({ isSettled }) => isSettled);
  }

  waiting(): readonly string[] {
    return [...this.#uses.values()].flatMap(({ receipt }) =>
      receipt.state === 'waiting' ? receipt.request : [],
    );
  }

  isRunning(): boolean {
    return this.#uses.values().some(({ receipt }) => receipt.state === 'executing');
  }

  /**
   * Lets approvals that are being checked come to their end, without their effect, and ends all that waits. Answers what
   * lets new uses begin again.
   */
  async pauseForRecovery(): Promise<() => void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#paused = promise;
    while (this.#checking.size > 0) await Promise.allSettled(this.#checking);
    for (const request of this.waiting()) await this.#endWaiting(request, 'invalidated');
    return () => {
      this.#paused = undefined;
      resolve();
    };
  }

  /**
   * What still runs ends unseen: the next opening finds that it had begun, and tells that nobody knows its end. What waits can
   * never be approved any more, and whoever waits for it here has to go on. Others hear of that where it is `told`, since
   * nobody knows whether these secrets are ever opened again.
   */
  close({ told = false } = {}): void {
    this.#isClosed = true;
    this.#isTold ||= told;
    for (const request of this.waiting()) void this.#endWaiting(request, 'invalidated');
  }

  async #endWaiting(
    request: string,
    state: 'denied' | 'cancelled' | 'invalidated',
  ): Promise<UseReceipt | undefined> {
    const use = this.#uses.get(request);
    if (use?.receipt.state === 'waiting') await this.#end(use, { request, state });
    return use?.receipt;
  }

  /** Taken in the same turn of the loop in which it was found waiting, so only one approval runs it. */
  async #run(use: KeptUse, approval: ApprovalMethod): Promise<void> {
    const { backend, beforeUse, began } = this.#options;
    const { request } = use.receipt;
    use.receipt = { request, state: 'executing' };
    let end: EndedUseReceipt = { request, state: 'invalidated' };
    try {
      backend.record({ kind: 'began', request, approval });
      this.#publish(use);
      await beforeUse?.(request);
      // From here on nobody can know.
      end = { request, state: 'unknown' };
      began?.(request);
      const exitCode = await use.prepared?.execute();
      end = { request, state: 'completed', ...(exitCode !== undefined && { exitCode }) };
    } catch (error) {
      // Its words may quote a value, so nobody gets to read them.
      if (error instanceof UseInvalidatedError) end = { request, state: 'invalidated' };
    }
    await this.#end(use, end);
  }

  /** Tells the end only when nothing that the use held can change it any more. */
  async #end(use: KeptUse, end: EndedUseReceipt): Promise<void> {
    const { prepared } = use;
    use.prepared = undefined;
    if (use.receipt.state === 'waiting') use.receipt = end;
    let told = end;
    try {
      await prepared?.dispose();
    } catch {
      if (end.state === 'completed') told = { request: end.request, state: 'unknown' };
    }
    use.receipt = told;
    use.isSettled = true;
    if (this.#isClosed) {
      if (this.#isTold && told.state === 'invalidated') this.#publish(use);
      use.settled.resolve();
      return;
    }
    try {
      this.#options.backend.record({ kind: 'ended', receipt: told });
    } catch {
      // The next start closes it in the journal, as one whose end was not written down.
      console.error('[secrets] The end of a use could not be written down.');
    }
    this.#publish(use);
    use.settled.resolve();
  }

  /** Whoever hears of it may fail, and the use has to come to its end all the same. */
  #publish({ receipt, intent }: KeptUse): boolean {
    try {
      this.#options.changed(receipt, intent);
      return true;
    } catch (error) {
      console.error('[secrets] Nobody could be told of a use:', error);
      return false;
    }
  }

  async #checked(check: Promise<boolean>): Promise<boolean> {
    const checking = check.catch(() => false);
    this.#checking.add(checking);
    try {
      return await checking;
    } finally {
      this.#checking.delete(checking);
    }
  }
}

/** The intent as it is saved. */
export function intentKey({ task = '', computer = '', id }: UseIntent): string {
  return JSON.stringify([computer, task, id]);
}

function parseIntent(key: string): UseIntent {
  const [computer, task, id] = JSON.parse(key) as readonly [string, string, string];
  return { id, ...(task !== '' && { task }), ...(computer !== '' && { computer }) };
}
