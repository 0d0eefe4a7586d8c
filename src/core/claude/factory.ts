import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { SessionClock } from '../clock/sessionClock.ts';
import { TICK_PERIOD_MS } from '../clock/ticker.ts';
import { AgentPrograms } from '../processes/agentPrograms.ts';
import { type ChildEnvironment, hostEnv } from '../processes/hostEnv.ts';
import {
  type CrewmateSpec,
  LOCAL_MACHINE_ID,
  type ModelSession,
  type QuestionSpec,
  type SeatSpec,
  type SessionFactory,
  type SessionSpec,
} from '../session/contract.ts';
import { SessionRecordStore } from '../session/records/sessionRecordStore.ts';
import { accessFlagSettings } from './access/accessSettings.ts';
import { readPersonSettings } from './access/personSettings.ts';
import {
  assertClaudeWorkSettings,
  type ResolveWorkSettings,
  resolveWorkSettings,
} from './access/workSettings.ts';
import { type ClaudeClientCheck, checkClaudeClient } from './client/check.ts';
import type { ClaudeQuery, RefuseCall } from './client/launch.ts';
import { CLAUDE_CONTROL_PROFILE } from './controlProfile.ts';
import { ClaudeReportForward, companyCollector } from './costs/companyCollector.ts';
import { ClaudeCostReports, type CostSubscriber, type CostSubscription } from './costs/costReports.ts';
import type { ClaudeRateLimit } from './events/normaliser.ts';
import { stageProjectSkills } from './projectSkills.ts';
import { ClaudeSessionRecord } from './record/sessionRecord.ts';
import { ClaudeTranscriptLookup } from './record/transcripts.ts';
import { ClientLauncher } from './session/launcher.ts';
import { ClaudeOneShotSession } from './session/oneShotSession.ts';
import { ClaudeRollingSession, type Renewal } from './session/rollingSession.ts';
import { acquireSessionLease } from './storeLease.ts';

export interface ClaudeSessionDeps {
  /** The client's configuration folder: the login, the settings and the conversations of every session here. */
  readonly configDir: string;
  /** The environment that each client starts from. */
  readonly env?: () => ChildEnvironment;
  /** Ends what clients leave behind; by default only those of this process's own sessions. */
  readonly programs?: Pick<AgentPrograms, 'begin'>;
  /** A seat or a crewmate cannot be served without it. */
  readonly clock?: SessionClock;
  /** Makes the store that keeps the conversations of one folder. */
  readonly records?: (folder: string) => SessionRecordStore;
  readonly query?: ClaudeQuery;
  readonly checkClient?: (env: ChildEnvironment) => Promise<ClaudeClientCheck>;
  readonly resolveWorkSettings?: ResolveWorkSettings;
  /** Asked before every call of a crewmate's client. */
  readonly refuseCall?: RefuseCall;
  readonly onRateLimit?: (accountId: string, reading: ClaudeRateLimit) => void;
  /** Whether clients may report what each request cost, so that spend shows before a turn ends. */
  readonly costReportingAllowed?: () => boolean;
  readonly costReports?: ClaudeCostReports;
  readonly log?: (line: string) => void;
}

/** Sessions that run through the person's own Claude Code client. The kit that drives it is loaded by the first. */
export function createClaudeSessionFactory(deps: ClaudeSessionDeps): SessionFactory {
  const opener = new SessionOpener(deps);
  return {
    backend: 'claude',
    controlProfile: CLAUDE_CONTROL_PROFILE,
    open: (spec) => opener.open(spec),
  };
}

const sharedCostReports = new ClaudeCostReports();

/** Where a session's lines go. */
export function noteTo({ log }: Pick<ClaudeSessionDeps, 'log'>): (line: string) => void {
  return log ?? ((line) => console.warn(`[claude] ${line}`));
}

/** A conversation is left only while it was never answered, and so hardly ever again and again. */
const LEFT_MAX = 100;

class SessionOpener {
  readonly #deps: ClaudeSessionDeps;
  readonly #launcher: ClientLauncher;
  readonly #live = new Set<ClaudeRollingSession>();
  #unregister: (() => void) | undefined;

  constructor(deps: ClaudeSessionDeps) {
    this.#deps = deps;
    const { configDir } = deps;
    const settings = deps.resolveWorkSettings ?? (() => resolveWorkSettings(configDir));
    this.#launcher = new ClientLauncher({
      configDir,
      env: deps.env ?? hostEnv,
      checkClient: deps.checkClient ?? checkClaudeClient,
      admitWork: () => assertClaudeWorkSettings(settings),
      query: deps.query ?? startThroughKit,
      programs: deps.programs ?? new AgentPrograms(),
    });
  }

  async open(spec: SessionSpec): Promise<ModelSession> {
    const { binding, machine = LOCAL_MACHINE_ID, role } = spec;
    if (binding.backend !== 'claude') {
      throw new Error(`The Claude runtime cannot serve a ${binding.backend} binding`);
    }
    if (machine !== LOCAL_MACHINE_ID) throw new Error(`A Claude session cannot run on machine ${machine}.`);
    const executable = await this.#launcher.readyClient();
    const onRateLimit = (reading: ClaudeRateLimit) => {
      try {
        this.#deps.onRateLimit?.(binding.accountId, reading);
      } catch (error) {
        noteTo(this.#deps)(`a reading of the allowance was not taken: ${String(error)}`);
      }
    };
    return role === 'question'
      ? this.#openQuestion(spec, executable, onRateLimit)
      : this.#openRolling(spec, onRateLimit);
  }

  async #openQuestion(
    spec: QuestionSpec,
    executable: string,
    onRateLimit: (reading: ClaudeRateLimit) => void,
  ): Promise<ModelSession> {
    const { configDir } = this.#deps;
    const release = await acquireSessionLease(configDir, { owner: spec.owner });
    const access = accessFlagSettings(configDir);
    return new ClaudeOneShotSession({
      spec,
      launcher: this.#launcher,
      executable,
      release,
      access,
      onRateLimit,
    });
  }

  async #openRolling(
    spec: SeatSpec | CrewmateSpec,
    onRateLimit: (reading: ClaudeRateLimit) => void,
  ): Promise<ModelSession> {
    const { clock, refuseCall, configDir } = this.#deps;
    if (clock === undefined) throw new Error("A rolling Claude session needs the host's clock.");
    const log = spec.log ?? noteTo(this.#deps);
    const store = this.#deps.records?.(spec.sessionsDir) ?? new SessionRecordStore(spec.sessionsDir);
    const transcripts = new ClaudeTranscriptLookup(configDir);
    const recordOf = (sessionId: string) =>
      new ClaudeSessionRecord({ sessionId, cwd: spec.cwd, store, transcripts, clock, log });
    const newRecord = () => recordOf(randomUUID());
    const { record, renewal } = await this.#recordedConversation(spec, recordOf, log);
    const session: ClaudeRollingSession = new ClaudeRollingSession({
      spec,
      launcher: this.#launcher,
      clock,
      record: record ?? newRecord(),
      newRecord,
      renewal,
      access: accessFlagSettings(configDir),
      plugins: () => this.#pluginsFor(spec),
      refuseCall: spec.role === 'crewmate' ? refuseCall : undefined,
      reportCosts: (sessionId, onCost) => this.#reportCosts({ sessionId, onCost, log }),
      onRateLimit,
      log,
      onClosed: () => this.#untrack(session),
    });
    this.#track(session, clock);
    return session;
  }

  /** The conversation that the spec resumes, when the client still has it and its contract holds. */
  async #recordedConversation(
    spec: SeatSpec | CrewmateSpec,
    recordOf: (sessionId: string) => ClaudeSessionRecord,
    log: (line: string) => void,
  ): Promise<{ readonly record?: ClaudeSessionRecord; readonly renewal?: Renewal }> {
    const sessionId = resumedId(spec);
    if (sessionId === undefined) return {};
    let record = recordOf(sessionId);
    for (let left = 0; left < LEFT_MAX && record.isHeldByClient; left += 1) {
      await record.load();
      if (record.leftFor === undefined) break;
      record = recordOf(record.leftFor);
    }
    if (!record.isHeldByClient) {
      log(`the client has no transcript for session ${sessionId}; starting fresh`);
      return {};
    }
    const changed = spec.role === 'seat' && spec.stamp ? record.changesUnder(spec.stamp) : [];
    return changed.length === 0 ? { record } : { renewal: { from: sessionId, changed } };
  }

  /** A session goes on without reports where they can't be had; its turns then tell their whole spend. */
  async #reportCosts(subscriber: CostSubscriber): Promise<CostSubscription | undefined> {
    const { costReportingAllowed, costReports = sharedCostReports, configDir, env = hostEnv } = this.#deps;
    if (!costReportingAllowed?.()) return undefined;
    try {
      const collector = companyCollector(readPersonSettings(configDir), env());
      if (collector === 'client-only') return undefined;
      const forward = collector && new ClaudeReportForward(collector);
      return await costReports.subscribe({ ...subscriber, forward });
    } catch (error) {
      subscriber.log(`costs are not reported: ${String(error)}`);
      return undefined;
    }
  }

  async #pluginsFor(spec: SeatSpec | CrewmateSpec): Promise<readonly string[]> {
    if (spec.role === 'seat' || spec.apart) return [];
    const project = await stageProjectSkills(
      spec.cwd,
      join(spec.sessionsDir, 'project-skills'),
      spec.skills?.(),
    );
    const personal = spec.plugins?.() ?? [];
    return [...(project === undefined ? [] : [project]), ...personal];
  }

  /** One pass on the clock serves every live session. */
  #track(session: ClaudeRollingSession, clock: SessionClock): void {
    this.#live.add(session);
    this.#unregister ??= clock.register('claude-sessions', TICK_PERIOD_MS, (now) => {
      for (const live of this.#live) live.tick(now);
    });
  }

  #untrack(session: ClaudeRollingSession): void {
    this.#live.delete(session);
    if (this.#live.size > 0) return;
    this.#unregister?.();
    this.#unregister = undefined;
  }
}

function resumedId(spec: SeatSpec | CrewmateSpec): string | undefined {
  if (spec.role === 'crewmate') return spec.resumeToken;
  return spec.resume?.backend === 'claude' ? spec.resume.sessionId : undefined;
}

const startThroughKit: ClaudeQuery = async (launch) => {
  const { sdkQuery } = await import('./client/sdkQuery.ts');
  return sdkQuery(launch);
};
