import { randomUUID } from 'node:crypto';
import { existsSync, rmSync, statSync } from 'node:fs';
import { userInfo } from 'node:os';
import { isAbsolute, join } from 'node:path';
import { excerpt } from '../../shared/common/cutText.ts';
import {
  RULE_NOTE_MAX_CHARS,
  type SecretEntry,
  type SecretsAvailability,
} from '../../shared/records/secretsView.ts';
import type { ApprovalMethod, Injection } from '../../shared/records/secretUse.ts';
import { digestOf } from '../common/digest.ts';
import { QueueOfOne } from '../common/queueOfOne.ts';
import type { ConfirmedAct, FreshAuthentication, SecretCustody } from '../host.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { bareEnv } from '../processes/bareEnv.ts';
import type { ChildEnvironment } from '../processes/hostEnv.ts';
import { Authority, type AuthoritySaved, hasDecisions, ruleFor } from './authority.ts';
import { type BrokeredAnswer, sendBrokered } from './brokeredRequests.ts';
import { type CheckedProgram, checkProgram, type ProgramFacts } from './checkedProgram.ts';
import { commandLine } from './commandLine.ts';
import type { BoundHttpRequest, BrokerInput, SecretBroker } from './contract.ts';
import { type AllowedRead, ReadPermissions } from './readPermissions.ts';
import { ROOT_BYTES, RootKeys } from './sealing.ts';
import { homeFolders, openSecretHome, readCustody, type SecretHome } from './secretHome.ts';
import {
  intentKey,
  type PreparedUse,
  type SecretsBackend,
  type UseIntent,
  UseInvalidatedError,
  type UseProof,
  type UseStep,
} from './secretRequests.ts';
import { runWithSecrets, type SecretRunEnd } from './secretRunner.ts';
import { type EntryFacts, hasValues, type OpenedSecret, SecretVault } from './secretVault.ts';
import { hasHistory, UseJournal } from './useJournal.ts';

/** What a use does: it runs a program with secrets around it, or sends one request that carries them. */
export type UseInput =
  | {
      readonly kind: 'run';
      readonly injection: Injection;
      /** What the program prints is taken for whoever asked, within these limits. */
      readonly takes?: { readonly outputBytes: number; readonly limitMs: number };
    }
  | { readonly kind: 'request'; readonly brokered: BrokerInput };

/** A use that was checked, in what its card shows. */
export interface UseFacts {
  readonly secrets: readonly { readonly entry: SecretEntry; readonly variable?: string }[];
  readonly reason: string;
  /** Names the exact run in a saved decision. Absent where a decision could not tell it from another. */
  readonly operation?: string;
  readonly run?: ProgramFacts & { readonly argv: readonly string[]; readonly cwd: string };
  readonly request?: {
    readonly operation: string;
    readonly destination: string;
    readonly method: string;
    readonly shortReadEligible: boolean;
  };
}

export interface ProtectedSecretsOptions {
  readonly dir: string;
  readonly custody: SecretCustody;
  /** Makes the root key where secrets were never used. */
  readonly initialize: boolean;
  /** Does without the saved decisions, which were lost or changed: the captain said so. */
  readonly withoutDecisions?: boolean;
  /** Under which programs are found, and whose search path they get. */
  readonly environment: () => ChildEnvironment;
  readonly confirm?: FreshAuthentication | undefined;
  readonly agentPrograms: AgentPrograms;
  readonly now: () => number;
  readonly fetch: typeof fetch;
  /** The owners of outside requests, by name. They outlive these secrets, which may be opened again. */
  readonly brokers: ReadonlyMap<string, SecretBroker>;
}

interface ProvenFor {
  readonly request: string;
  readonly digest: string;
  readonly expires: number;
  /** It also opens a short run of such reads, unless access was ended since. */
  readonly readEpoch?: number;
}

/** The one holder of opened secrets: the sealed values, what was decided about them, their history, and their delivery. */
export class ProtectedSecrets implements SecretsBackend<UseInput> {
  readonly #options: ProtectedSecretsOptions;
  readonly #home: SecretHome;
  readonly #keys: RootKeys;
  readonly vault: SecretVault;
  readonly authority: Authority;
  readonly journal: UseJournal;
  readonly reads: ReadPermissions;
  readonly #facts = new Map<string, UseFacts>();
  readonly #answers = new Map<string, BrokeredAnswer | SecretRunEnd>();
  /** One value at a time is saved or forgotten. */
  readonly #writes = new QueueOfOne();
  readonly #proofs = new WeakMap<UseProof, ProvenFor>();
  /** The confirmed reads that open a permission as they run. */
  readonly #opensReads = new Map<string, number>();

  private constructor(
    options: ProtectedSecretsOptions,
    home: SecretHome,
    keys: RootKeys,
    authority: Authority,
  ) {
    this.#options = options;
    this.#home = home;
    this.#keys = keys;
    this.authority = authority;
    this.vault = new SecretVault(home.dir, keys, authority.decided.values);
    this.journal = new UseJournal(home.dir, keys);
    this.reads = new ReadPermissions(options.now);
    // What the last run checked, and no longer runs.
    rmSync(this.#copies, { recursive: true, force: true });
  }

  /** Reads what the system's store holds, without any dialog of its own, and answers why it can't where it can't. */
  static async open(
    options: ProtectedSecretsOptions,
  ): Promise<ProtectedSecrets | Exclude<SecretsAvailability, 'available' | 'not-enabled'>> {
    const home = await openSecretHome(options.dir, options.custody);
    if (typeof home === 'string') return home;
    const root = await openRoot(home, options.initialize);
    if (typeof root === 'string') return root;
    const authority = await (options.withoutDecisions
      ? Authority.beginAnew(home.dir, root, home.custody)
      : Authority.open(home.dir, root, home.custody));
    if (typeof authority === 'string') return authority;
    const secrets = new ProtectedSecrets(options, home, root, authority);
    // From now on no earlier value can take their place.
    if (!authority.decided.values && secrets.vault.entries().length > 0) await secrets.#noteValues();
    return secrets;
  }

  /** Names these secrets in a copy that is saved of them. */
  get id(): string {
    return this.#home.generation ?? 'first';
  }

  /** When and from where these secrets came, if they came from a saved copy. */
  recoveredFrom(): { readonly recoveredAt: number; readonly source: string } | undefined {
    const { generation, dir } = this.#home;
    if (generation === undefined) return;
    const from = this.journal.history().findLast(({ recoveredFrom }) => recoveredFrom !== undefined);
    return { recoveredAt: Math.round(statSync(dir).birthtimeMs), source: from?.recoveredFrom ?? generation };
  }

  noteCopy(ref: string): void {
    this.vault.note(ref, { copiedAt: this.#options.now() });
  }

  get restored() {
    return this.journal.restored;
  }

  /** The secrets that crewmates may name. */
  list(): readonly SecretEntry[] {
    return this.vault.entries().filter(({ discoverable }) => discoverable);
  }

  /**
   * Saves a value under the reference that `place` answers once it is its turn; "changed" where that answers none. The value
   * is the caller's, who clears it afterwards.
   */
  put(
    place: () => string | undefined,
    facts: EntryFacts,
    value: Uint8Array,
  ): Promise<SecretEntry | 'changed' | 'unavailable'> {
    return this.#writes.run(async () => {
      const ref = place();
      if (ref === undefined) return 'changed';
      const staged = this.vault.stage(ref, facts, value);
      if (await this.#noteValues({ [ref]: staged.entry.revision })) return this.vault.keep(staged);
      // Where the store's answer was lost, it may name this one.
      if (!this.authority.isUnsure) this.vault.discard(staged);
      return 'unavailable';
    });
  }

  /** Forgets a secret if it is still the one that is meant. */
  forget(ref: string, isMeant: (entry: SecretEntry) => boolean): Promise<boolean> {
    return this.#writes.run(async () => {
      const entry = this.vault.entry(ref);
      if (!entry || !isMeant(entry) || !(await this.#noteValues({ [ref]: undefined }))) return false;
      this.vault.forget(ref);
      return true;
    });
  }

  /** Has the system's store know which values count. */
  async #noteValues(change: Readonly<Record<string, string | undefined>> = {}): Promise<boolean> {
    const values = Object.entries({ ...this.vault.revisions(), ...change });
    const counting = Object.fromEntries(
      values.flatMap(([ref, revision]) => (revision === undefined ? [] : [[ref, revision]])),
    );
    return (await this.authority.save(() => ({ values: counting }))) === 'saved';
  }

  /** Every reference that names something already: a secret, a decision, or a row of the history. */
  takenReferences(): ReadonlySet<string> {
    return new Set([
      ...this.vault.references(),
      ...this.authority.decided.rules.map(({ secret }) => secret),
      ...this.journal.history().flatMap(({ secrets }) => secrets),
    ]);
  }

  /** Whether the system's store still holds the key that opened these secrets. */
  async status(): Promise<SecretsAvailability> {
    // Of another home's record this one reads nothing.
    const read = await readCustody(this.#home.custody, 'root');
    if (read.kind === 'locked' || read.kind === 'unavailable') return read.kind;
    const isOurs = read.kind === 'value' && this.#keys.isRoot(read.bytes);
    if (read.kind === 'value') read.bytes.fill(0);
    if (!isOurs) return 'lost';
    return existsSync(this.#home.dir) || this.#home.generation === undefined ? 'available' : 'tampered';
  }

  async custodyCurrent(): Promise<boolean> {
    return (await this.status()) === 'available';
  }

  /** What a use would do, as long as it is kept. */
  describe(request: string): UseFacts | undefined {
    return this.#facts.get(request);
  }

  /** What came back, handed out once. Until then the history can't be deleted. */
  take(request: string): BrokeredAnswer | SecretRunEnd | undefined {
    const answer = this.#answers.get(request);
    this.#answers.delete(request);
    return answer;
  }

  hasUncollected(): boolean {
    return this.#answers.size > 0;
  }

  async prepare(request: string, intent: UseIntent, input: UseInput): Promise<PreparedUse | 'unavailable'> {
    if (!(await this.custodyCurrent())) return 'unavailable';
    return input.kind === 'run'
      ? this.#prepareRun(request, intent, input)
      : this.#prepareRequest(request, input.brokered);
  }

  /** What would become of a use that was asked now. Nothing is kept or run. */
  async rehearse(intent: UseIntent, input: UseInput): Promise<PreparedUse['rule'] | 'unavailable'> {
    const request = randomUUID();
    const prepared = await this.prepare(request, intent, input);
    this.#facts.delete(request);
    if (prepared === 'unavailable') return prepared;
    await prepared.dispose();
    return prepared.rule;
  }

  /** Saves that this exact run may have these secrets without a question. The captain confirmed it just now. */
  async allowAlways({ operation, secrets, run }: UseFacts): Promise<AuthoritySaved> {
    if (operation === undefined || !run) return 'unavailable';
    const refs = [...new Set(secrets.map(({ entry }) => entry.ref))];
    const note = excerpt(commandLine(run.argv, run.cwd), RULE_NOTE_MAX_CHARS);
    const added = refs.map((secret) => ({
      ...{ id: randomUUID(), effect: 'allow' as const },
      secret,
      operation,
      note,
    }));
    return this.authority.save(({ rules }) => {
      const others = rules.filter((rule) => rule.operation !== operation || !refs.includes(rule.secret));
      return { rules: [...others, ...added] };
    });
  }

  async authenticate(request: string, digest: string, expires: number, proof: UseProof): Promise<boolean> {
    const given = this.#proofs.get(proof);
    const isForThis = given?.request === request && given.digest === digest && given.expires === expires;
    if (!isForThis) return false;
    if (given.readEpoch === undefined) this.#opensReads.delete(request);
    else if (given.readEpoch === this.reads.epoch) this.#opensReads.set(request, given.readEpoch);
    else return false;
    return true;
  }

  record(step: UseStep<UseInput>): void {
    if (step.kind === 'began') {
      this.journal.began(step.request, step.approval);
      return;
    }
    if (step.kind === 'ended') {
      this.#facts.delete(step.receipt.request);
      this.#opensReads.delete(step.receipt.request);
      this.journal.end(step.receipt);
      return;
    }
    const facts = this.#facts.get(step.request);
    const { input } = step;
    this.journal.asked(
      {
        request: step.request,
        intent: intentKey(step.intent),
        program: input.kind === 'run' ? (input.injection.argv[0] ?? '') : input.brokered.broker,
        secrets: facts?.secrets.map(({ entry }) => entry.ref) ?? [],
        reason: facts?.reason ?? '',
        requestedAt: this.#options.now(),
        state: 'waiting',
      },
      step.inputDigest,
    );
  }

  /** Has the system ask the person, and answers what proves their yes to exactly this use. */
  async confirmUse(
    pending: { readonly request: string; readonly digest: string; readonly expires: number },
    reason: string,
    opensReads = false,
  ): Promise<UseProof | undefined> {
    const readEpoch = this.reads.epoch;
    if (!(await this.confirmed('use', reason))) return;
    return this.#proof('local', { ...pending, ...(opensReads && { readEpoch }) });
  }

  /** Deletes the history of all homes, unless something could still change or be collected. */
  clearHistory(): 'cleared' | 'busy' {
    return this.hasUncollected() ? 'busy' : this.journal.clear(this.#options.dir);
  }

  async confirmed(act: ConfirmedAct, reason: string): Promise<boolean> {
    try {
      return (await this.#options.confirm?.confirm(act, reason)) ?? false;
    } catch {
      return false;
    }
  }

  /** The yes of an enrolled device, whose signature was checked. */
  remoteProof(pending: ProvenFor): UseProof {
    return this.#proof('remote', pending);
  }

  close(): void {
    this.vault.close();
    this.#keys.clear();
    rmSync(this.#copies, { recursive: true, force: true });
  }

  #proof(method: ApprovalMethod, given: ProvenFor): UseProof {
    const proof = { method };
    this.#proofs.set(proof, given);
    return proof;
  }

  get #copies(): string {
    return join(this.#options.dir, 'checked');
  }

  async #prepareRun(
    request: string,
    intent: UseIntent,
    { injection, takes }: Extract<UseInput, { kind: 'run' }>,
  ): Promise<PreparedUse | 'unavailable'> {
    const secrets = this.#namedBy(injection.env);
    if (!secrets) return 'unavailable';
    const { argv, cwd, env, reason } = injection;
    if (!isAbsolute(cwd) || !isFolder(cwd)) return 'unavailable';
    const checked = await this.#check(argv, cwd, request);
    if (!checked) return 'unavailable';
    const operation = digestOf({ argv, cwd, env, contents: checked.contents });
    const entries = secrets.map(({ entry }) => entry);
    this.#facts.set(request, {
      ...{ secrets, reason },
      ...(checked.repeats && !takes && { operation }),
      run: { ...checked.facts, argv, cwd },
    });
    const rule = ruleFor(
      this.authority.decided.rules,
      entries.map(({ ref }) => ref),
      operation,
    );
    return {
      digest: digestOf({ operation, values: entries.map(identityOf) }),
      // The same words may do something else by now, as where a file has come that they name.
      rule: rule === 'allow' && !checked.repeats ? 'ask' : rule,
      current: () => this.#stillHolds(entries),
      execute: async () => {
        const command = await checked.command();
        const end = await this.#withValues(entries, (values) =>
          runWithSecrets(this.#options.agentPrograms, {
            ...command,
            ...takes,
            cwd,
            owner: intent.task ?? 'secrets',
            env: { ...this.#recipientEnv(), ...valuesFor(env, values) },
          }),
        );
        if (takes) this.#answers.set(request, end);
        return end.exitCode;
      },
      dispose: () => checked.dispose(),
    };
  }

  async #prepareRequest(request: string, input: BrokerInput): Promise<PreparedUse | 'unavailable'> {
    const bound = await this.#options.brokers.get(input.broker)?.bind(input.input);
    if (!bound) return 'unavailable';
    const refs = [...new Set(Object.values(bound.credentials).map(({ ref }) => ref))];
    const entries = refs.flatMap((ref) => this.vault.entry(ref) ?? []);
    if (entries.length !== refs.length) return 'unavailable';
    const operation = digestOf({ broker: input.broker, bound });
    const destination = destinationOf(bound);
    this.#facts.set(request, {
      secrets: entries.map((entry) => ({ entry })),
      reason: input.reason,
      operation,
      request: {
        operation: bound.operation,
        method: bound.method,
        destination,
        shortReadEligible: bound.read,
      },
    });
    const rule = ruleFor(this.authority.decided.rules, refs, operation);
    const allowed: AllowedRead | undefined =
      rule === 'ask' && bound.read ? this.reads.take(operation) : undefined;
    return {
      digest: digestOf({ operation, values: entries.map(identityOf) }),
      rule: allowed ? 'allow' : rule,
      ...(allowed && { allowedBy: 'short-read' }),
      current: () => this.#stillHolds(entries),
      execute: async () => {
        const readEpoch = this.#opensReads.get(request);
        if (readEpoch !== undefined) {
          if (readEpoch !== this.reads.epoch) throw new UseInvalidatedError();
          this.reads.open({ operation, destination, label: bound.operation, secrets: refs });
        }
        const answer = await this.#withValues(
          entries,
          (values) => sendBrokered(bound, values, this.#options.fetch),
          allowed,
        );
        this.#answers.set(request, answer);
        return undefined;
      },
      dispose: async () => {},
    };
  }

  async #check(argv: readonly string[], cwd: string, request: string): Promise<CheckedProgram | undefined> {
    const searchPath = this.#options.environment().PATH ?? '';
    try {
      return await checkProgram(argv, cwd, { searchPath, copies: this.#copies, name: request });
    } catch {
      return;
    }
  }

  /** An unknown secret, a hidden one and a variable that the program's own environment keeps all look alike. */
  #namedBy(env: Injection['env']): UseFacts['secrets'] | undefined {
    const own = this.#recipientEnv();
    const named = Object.entries(env).flatMap(([variable, ref]) => {
      const entry = this.vault.entry(ref);
      return entry?.discoverable && !(variable in own) && !variable.startsWith('LC_')
        ? { entry, variable }
        : [];
    });
    return named.length === Object.keys(env).length ? named : undefined;
  }

  #recipientEnv(): ChildEnvironment {
    const { username, homedir } = userInfo();
    return {
      ...bareEnv(),
      HOME: homedir,
      USER: username,
      LOGNAME: username,
      PATH: this.#options.environment().PATH ?? '',
    };
  }

  async #stillHolds(entries: readonly SecretEntry[]): Promise<boolean> {
    const isSame = (entry: SecretEntry) => {
      const now = this.vault.entry(entry.ref);
      return now !== undefined && identityOf(now) === identityOf(entry);
    };
    return entries.every(isSame) && (await this.custodyCurrent()) && entries.every(isSame);
  }

  /** Opens the values for as long as the work takes. */
  async #withValues<Result>(
    entries: readonly SecretEntry[],
    work: (values: ReadonlyMap<string, Uint8Array>) => Promise<Result>,
    allowed?: AllowedRead,
  ): Promise<Result> {
    if (allowed && !allowed.isStanding()) throw new UseInvalidatedError();
    const opened: OpenedSecret[] = [];
    try {
      for (const entry of entries) {
        const secret = this.vault.open(entry.ref);
        if (!secret || identityOf(secret.entry) !== identityOf(entry)) throw new UseInvalidatedError();
        opened.push(secret);
      }
      return await work(new Map(opened.map(({ entry, value }) => [entry.ref, value])));
    } finally {
      for (const { value } of opened) value.fill(0);
    }
  }
}

async function openRoot(
  home: SecretHome,
  initialize: boolean,
): Promise<RootKeys | 'locked' | 'unavailable' | 'lost' | 'uninitialized'> {
  const read = await readCustody(home.custody, 'root');
  if (read.kind === 'locked' || read.kind === 'unavailable') return read.kind;
  if (read.kind === 'value') {
    try {
      return new RootKeys(read.bytes);
    } catch {
      return 'lost';
    } finally {
      read.bytes.fill(0);
    }
  }
  if (hasRecords(home.dir)) return 'lost';
  return initialize ? makeRoot(home) : 'uninitialized';
}

/** An answer that was lost is looked up: the root that the store holds is the one that counts. */
async function makeRoot(home: SecretHome): Promise<RootKeys | 'locked' | 'unavailable'> {
  const root = crypto.getRandomValues(new Uint8Array(ROOT_BYTES));
  try {
    const written = await home.custody.write('root', root);
    if (written !== 'stored') return written;
    return new RootKeys(root);
  } catch {
    const read = await readCustody(home.custody, 'root');
    if (read.kind !== 'value') return read.kind === 'locked' ? 'locked' : 'unavailable';
    const keys = new RootKeys(read.bytes);
    read.bytes.fill(0);
    return keys;
  } finally {
    root.fill(0);
  }
}

/** Also of a recovered home: the key that is gone may have been that one's. */
function hasRecords(dir: string): boolean {
  return homeFolders(dir).some((home) => hasValues(home) || hasDecisions(home) || hasHistory(home));
}

function isFolder(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function identityOf({ ref, version, revision }: SecretEntry): string {
  return `${ref} ${version} ${revision}`;
}

function valuesFor(
  env: Injection['env'],
  values: ReadonlyMap<string, Uint8Array>,
): Readonly<Record<string, string>> {
  return Object.fromEntries(
    Object.entries(env).map(([variable, ref]) => [
      variable,
      Buffer.from(values.get(ref) ?? []).toString('utf8'),
    ]),
  );
}

function destinationOf({ url }: BoundHttpRequest): string {
  return URL.parse(url)?.host ?? url;
}
