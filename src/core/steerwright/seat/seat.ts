import {
  accountGone,
  steerwrightClaudeCannot,
  steerwrightModelElsewhere,
} from '../../../shared/i18n/messages.ts';
import { wordedLine } from '../../../shared/i18n/said.ts';
import { providerOf } from '../../../shared/providers.ts';
import { STEERWRIGHT_OWNER } from '../../../shared/records/event.ts';
import type { AccountReader } from '../../accounts/accountReader.ts';
import { compactionRule } from '../../session/compaction.ts';
import type {
  ModelRef,
  ModelSession,
  ResumeHandle,
  ServedInstructions,
  SessionBinding,
  SessionEvent,
  SessionFactory,
} from '../../session/contract.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';
import type { BoundTool } from '../../tools/boundTool.ts';
import { EMIT_CARD_TOOL_NAME } from '../../tools/cardFields.ts';
import type { TypedWake } from '../../wakes/wake.ts';
import { buildSteerwrightSystemPrompt, steerwrightContract } from '../prompt.ts';
import { defaultModel, type ModelChoice } from './defaultModel.ts';
import { appendDigest, type DigestEntry, digestFor, SEAT_DIGEST, seatIdentity } from './digest.ts';
import { type Flagship, NO_SIGNED_IN_MODEL } from './flagship.ts';
import type { LocalOrchestrator } from './localSeat.ts';

/** How long one model request of the steerwright's may run, and one turn with its tool calls. */
export const STEERWRIGHT_REQUEST_TIMEOUT_MS = 5 * 60_000;
export const STEERWRIGHT_TURN_TIMEOUT_MS = 20 * 60_000;
/** How many model requests one turn may make. */
export const STEERWRIGHT_MAX_MODEL_TURNS = 100;

export interface SeatOptions {
  readonly factories: {
    readonly pi: SessionFactory;
    /** Absent in an app without a Claude seat. */
    readonly claude?: SessionFactory;
  };
  readonly flagship: Pick<
    Flagship<unknown>,
    'resolveBinding' | 'isEligible' | 'ineligibilityReason' | 'servesSteerwright' | 'keepsModel'
  >;
  readonly accounts: Pick<AccountReader<unknown>, 'get'>;
  readonly settings: Pick<
    SettingsStore,
    | 'get'
    | 'set'
    | 'getSummaryPoint'
    | 'getSteerwrightModel'
    | 'setSteerwrightModel'
    | 'getSteerwrightAccount'
    | 'setSteerwrightBinding'
    | 'getSteerwrightSessionFile'
    | 'setSteerwrightSessionFile'
    | 'getSteerwrightClaudeSession'
    | 'setSteerwrightClaudeSession'
  >;
  /** What the steerwright's model is picked from when the captain picked none. */
  readonly models: () => ModelChoice;
  readonly sessionsDir: string;
  readonly tools: readonly BoundTool[];
  /** Which build of the app it works in. Another one changes nothing that a conversation was held under. */
  readonly build: string;
  /** How the captain wants work done, as the runbooks say it now. */
  readonly guidance: () => ServedInstructions;
  /** Whether a turn is under way: until it has ended nothing under it changes. */
  readonly isBusy: () => boolean;
  /** Hears the session, whichever conversation is open. */
  readonly hear: (event: SessionEvent) => void;
  /** Tells the next turn that it goes on in another conversation. */
  readonly tellMoved: (wake: TypedWake) => void;
  /** Keeps why the seat stands on another account. */
  readonly recordDecision?: (decision: SeatDecision) => void;
}

export interface SeatDecision {
  readonly accountId: string;
  readonly reasons: readonly string[];
}

/** What a conversation stands on. */
interface Stand {
  readonly model: ModelRef;
  readonly binding: SessionBinding;
  readonly local?: LocalOrchestrator;
  readonly onlyTalks?: boolean;
}

interface Seated extends Stand {
  readonly session: ModelSession;
  /** What it was served last beside its own instructions. */
  guidance: ServedInstructions | undefined;
}

/**
 * The one conversation of the steerwright, and what it stands on: a model, an account and a runtime. Every choice is
 * saved at once, and compared with what the open session stands on when the next turn starts; so a turn always ends
 * on the seat that it began on.
 */
export class SteerwrightSeat {
  readonly #options: SeatOptions;
  /** How many sign-ins keep the seat off an account. */
  readonly #holds = new Map<string, number>();
  #seated: Seated | undefined;
  /** The conversation before the last renewal. */
  #left: ResumeHandle | undefined;
  #local: LocalOrchestrator | undefined;
  /** The account that the captain picked for the next turn on. */
  #pinned: SeatDecision | undefined;
  #disposed = false;

  constructor(options: SeatOptions) {
    this.#options = options;
  }

  /** The session for the turn that is about to start. Rejects with a sentence when there can be none. */
  async attach(): Promise<ModelSession> {
    const stand = await this.#wantedStand();
    const seated = this.#seated;
    const isSeated = seated !== undefined && isSame(seated, stand);
    if (isSeated && !this.#guidesAnew(seated)) return seated.session;
    const session = isSeated ? seated.session : await this.#open(stand, this.#saved(stand.binding));
    const served = this.#digest().at(-1)?.seat;
    if (served !== undefined && served !== this.conversation()) this.#tellMoved(stand);
    return session;
  }

  /** Serves the open conversation what the runbooks say now. Answers whether that takes another conversation. */
  #guidesAnew(seated: Seated): boolean {
    const guidance = this.#guidanceFor(seated);
    if (guidance === undefined || guidance.sha === seated.guidance?.sha) return false;
    const before = this.conversation();
    seated.session.serveInstructions?.(guidance);
    seated.guidance = guidance;
    const handle = seated.session.resume();
    if (handle) this.#save(handle);
    return this.conversation() !== before;
  }

  /** Runbooks tell what to do with tools, so a seat that only talks has none. */
  #guidanceFor({ onlyTalks }: Stand): ServedInstructions | undefined {
    return onlyTalks ? undefined : this.#options.guidance();
  }

  /** Leaves a conversation that no longer fits its model for a fresh one on the same stand. */
  async renew(): Promise<ModelSession> {
    this.#left = this.#seated?.session.resume();
    return this.#seated ? this.#open(this.#seated, undefined) : this.attach();
  }

  /** The conversation that was left for a fresh one was not at fault: the next turn goes on in it. */
  async undoRenewal(): Promise<void> {
    if (this.#left) this.#save(this.#left);
    await this.letGo();
  }

  /** What tells the open conversation from any other. */
  conversation(): string | undefined {
    const handle = this.#seated?.session.resume();
    return handle && seatIdentity(handle);
  }

  /** The last turns, for a conversation that knows nothing of them. */
  lastTurns(): ReturnType<typeof digestFor> {
    return digestFor(this.#digest());
  }

  /** When the last turn began that did not fail, also in an earlier run; nothing before the first. */
  lastAnsweredAt(): number | undefined {
    return this.#digest().findLast(({ failed }) => !failed)?.at;
  }

  /** Keeps what a turn was about, and where its conversation goes on. */
  turnServed(turn: Omit<DigestEntry, 'seat'>): void {
    const handle = this.#seated?.session.resume();
    if (handle === undefined) return;
    this.#save(handle);
    const digest = appendDigest(this.#digest(), { ...turn, seat: seatIdentity(handle) });
    this.#options.settings.set(SEAT_DIGEST, digest);
  }

  /** Leaves the conversation and every trace of it: the next turn begins one that knows of nothing. */
  async forget(): Promise<void> {
    const { settings } = this.#options;
    settings.set(SEAT_DIGEST, []);
    settings.setSteerwrightSessionFile(null);
    settings.setSteerwrightClaudeSession(null);
    await this.letGo();
  }

  /** Whether there is anything to think with. */
  hasModel(): boolean {
    return this.#local !== undefined || this.#accountModel() !== undefined;
  }

  /** The account's model that the next turn is served on; none on a local seat. */
  modelAhead(): ModelRef | undefined {
    return this.#local ? undefined : this.#accountModel();
  }

  /** Whether a sign-in is about to rewrite the login that the seat stands on. */
  isHeld(): boolean {
    return this.#holds.size > 0;
  }

  /** Keeps the seat off the account until the answered function is called, while a sign-in rewrites its login. */
  holdSeatFor(accountId: string): () => void {
    if (accountId !== this.#accountAhead()) return () => {};
    this.#seated?.session.detach?.().catch((error: unknown) => {
      console.error('[steerwright] The seat could not let go of its client:', error);
    });
    this.#holds.set(accountId, (this.#holds.get(accountId) ?? 0) + 1);
    let released = false;
    return () => {
      if (released) return;
      released = true;
      const left = (this.#holds.get(accountId) ?? 1) - 1;
      if (left > 0) this.#holds.set(accountId, left);
      else this.#holds.delete(accountId);
    };
  }

  /** The model that the seat would answer on. One that the app has to pick is saved once its account lists it. */
  preflightModel(): ModelRef | undefined {
    const saved = this.#options.settings.getSteerwrightModel();
    if (saved) return saved;
    const picked = defaultModel(this.#options.models());
    if (picked) this.#savePicked(picked);
    return picked;
  }

  /** The captain picked the steerwright's model, or left it to the app: an account that can't serve binds nothing then. */
  async applyModelSetting(model: ModelRef | null): Promise<void> {
    const { settings, flagship } = this.#options;
    const accountId = settings.getSteerwrightAccount();
    const isBound = model !== null || (accountId !== null && flagship.isEligible(accountId));
    settings.setSteerwrightBinding(model, isBound ? accountId : null);
    // The account that goes with the model is saved as it is resolved.
    if (model && flagship.servesSteerwright(model.provider)) await flagship.resolveBinding(model.provider);
  }

  /** The captain picked the account. Throws a sentence for one that can't serve, and leaves the seat where it is. */
  applyAccountSetting(accountId: string): void {
    const { settings, flagship, accounts, models } = this.#options;
    const account = accounts.get(accountId);
    if (account === undefined) throw new Error(accountGone());
    const { providerId, label } = account;
    const why = flagship.ineligibilityReason(accountId);
    if (why) throw new Error(wordedLine(why));
    const saved = this.#savedModel();
    if (saved && saved.provider !== providerId)
      throw new Error(steerwrightModelElsewhere({ account: label }));
    const choice = models();
    const own = choice.models.filter(({ provider }) => provider === providerId);
    settings.setSteerwrightBinding(saved ?? defaultModel({ ...choice, models: own }) ?? null, accountId);
    const bound = this.boundAccount();
    const isMove = bound !== undefined && bound !== accountId;
    const reasons = ['seat pinned', `the setting names ${label}`];
    this.#pinned = isMove ? { accountId, reasons } : undefined;
  }

  /** Chooses a local seat, or with none leaves the next turn to the saved model. */
  async setLocalOrchestrator(local: LocalOrchestrator | undefined): Promise<void> {
    this.#local = local;
    if (local && !this.#options.isBusy()) await this.letGo();
  }

  localOrchestrator(): LocalOrchestrator | undefined {
    return this.#local;
  }

  /** Whether the open conversation can answer on cards, and not with words alone. */
  showsCards(): boolean {
    return !this.#seated?.onlyTalks && this.#options.tools.some(({ name }) => name === EMIT_CARD_TOOL_NAME);
  }

  boundAccount(): string | undefined {
    return this.#seated?.binding.accountId;
  }

  modelRef(): ModelRef | null {
    return this.#seated?.session.modelRef() ?? this.#options.settings.getSteerwrightModel();
  }

  sessionFile(): string | null {
    return this.#seated?.session.recordPath() ?? null;
  }

  /** Ends the open session; the next turn opens another on the same conversation. */
  async letGo(): Promise<void> {
    const session = this.#seated?.session;
    this.#seated = undefined;
    session?.dispose();
    await session?.closed().catch((error: unknown) => {
      console.error('[steerwright] The last session did not end well:', error);
    });
  }

  /** Ends the seat for good: a session that is still being opened ends as well. */
  async dispose(): Promise<void> {
    this.#disposed = true;
    await this.letGo();
  }

  /** The account under the open session; before there is one, that of the session that a turn would open. */
  #accountAhead(): string | undefined {
    if (this.#seated) return this.boundAccount();
    return this.#local ? undefined : (this.#options.settings.getSteerwrightAccount() ?? undefined);
  }

  #digest(): readonly DigestEntry[] {
    return this.#options.settings.get(SEAT_DIGEST);
  }

  async #wantedStand(): Promise<Stand> {
    for (let local = this.#local; local; local = this.#local) {
      if (this.#seated?.local === local) return this.#seated;
      const endpoint = await local.prepare().catch((error: unknown) => {
        if (local === this.#local) throw error;
      });
      // Only the newest choice made while the endpoint was readied is opened.
      if (endpoint && local === this.#local) {
        const { model, runtime, onlyTalks = false } = endpoint;
        return { local, model, binding: { backend: 'pi', runtime }, onlyTalks };
      }
    }
    const model = this.#accountModel();
    if (model === undefined) throw new Error(`${NO_SIGNED_IN_MODEL} can answer your steerwright.`);
    return { model, binding: await this.#options.flagship.resolveBinding(model.provider) };
  }

  /** The captain's pick as long as it stands, else the app's. */
  #accountModel(): ModelRef | undefined {
    return this.#savedModel() ?? defaultModel(this.#options.models());
  }

  #savedModel(): ModelRef | undefined {
    const { settings, flagship } = this.#options;
    const saved = settings.getSteerwrightModel();
    return saved && flagship.keepsModel(saved.provider) ? saved : undefined;
  }

  async #open(stand: Stand, resume: ResumeHandle | undefined): Promise<ModelSession> {
    const { factories, settings, sessionsDir, hear } = this.#options;
    const { model, binding } = stand;
    const tools = stand.onlyTalks ? [] : this.#options.tools;
    const factory = factories[binding.backend];
    if (factory === undefined) throw new Error(steerwrightClaudeCannot());
    await this.letGo();
    const guidance = this.#guidanceFor(stand);
    const session = await factory.open({
      role: 'seat',
      owner: STEERWRIGHT_OWNER,
      binding,
      model,
      thinking: { level: 'medium' },
      instructions: {
        base: `${buildSteerwrightSystemPrompt(tools, binding.backend)}\n\n${this.#options.build}`,
        ...(guidance && { served: guidance }),
      },
      stamp: {
        ...steerwrightContract(tools, binding.backend),
        ...(guidance && { instructionsSha: guidance.sha }),
      },
      cwd: sessionsDir,
      sessionsDir,
      tools,
      bounds: {
        watched: {
          requestTimeoutMs: STEERWRIGHT_REQUEST_TIMEOUT_MS,
          turnTimeoutMs: STEERWRIGHT_TURN_TIMEOUT_MS,
        },
        request: { maxModelTurns: STEERWRIGHT_MAX_MODEL_TURNS },
      },
      compaction: () => compactionRule(settings.getSummaryPoint()),
      ...(resume && { resume }),
    });
    if (this.#disposed) {
      session.dispose();
      throw new Error('The steerwright has stopped.');
    }
    session.subscribe(hear);
    this.#seated = { ...stand, session, guidance };
    const handle = session.resume();
    if (handle) this.#save(handle);
    if (stand.local === undefined) this.#savePicked(model);
    this.#recordPinned();
    return session;
  }

  /**
   * A model that the app picked is kept from now on, unless the captain has picked one since. Until the account's own list
   * is there it may name another, and the next turn picks anew.
   */
  #savePicked(model: ModelRef): void {
    const { settings, models } = this.#options;
    const isListed = models().models.some(
      ({ provider, id, isAssumed }) => provider === model.provider && id === model.id && !isAssumed,
    );
    if (isListed && this.#savedModel() === undefined) settings.setSteerwrightModel(model);
  }

  #recordPinned(): void {
    const pinned = this.#pinned;
    this.#pinned = undefined;
    if (pinned && pinned.accountId === this.boundAccount()) this.#options.recordDecision?.(pinned);
  }

  /** The conversation that a session on this binding goes on with. */
  #saved({ backend }: SessionBinding): ResumeHandle | undefined {
    const { settings } = this.#options;
    if (backend === 'pi') {
      const sessionFile = settings.getSteerwrightSessionFile();
      return sessionFile === null ? undefined : { backend, sessionFile };
    }
    const sessionId = settings.getSteerwrightClaudeSession();
    return sessionId === null ? undefined : { backend, sessionId };
  }

  /** The two runtimes keep conversations of their own: saving one leaves the other's as it is. */
  #save(handle: ResumeHandle): void {
    const { settings } = this.#options;
    if (handle.backend === 'pi') settings.setSteerwrightSessionFile(handle.sessionFile);
    else settings.setSteerwrightClaudeSession(handle.sessionId);
  }

  #tellMoved({ model, local }: Stand): void {
    const provider = local?.host ?? providerOf(model.provider)?.name ?? model.provider;
    this.#options.tellMoved({
      facts: {
        kind: 'seat-moved',
        onCaptainsWord: true,
        provider,
        model: model.id,
        turns: this.lastTurns(),
      },
    });
  }
}

function isSame(seated: Stand, { model, binding, local }: Stand): boolean {
  return (
    seated.local === local &&
    seated.model.provider === model.provider &&
    seated.model.id === model.id &&
    seated.binding.backend === binding.backend &&
    seated.binding.accountId === binding.accountId &&
    (binding.backend === 'claude' ||
      (seated.binding.backend === 'pi' && seated.binding.runtime === binding.runtime))
  );
}
