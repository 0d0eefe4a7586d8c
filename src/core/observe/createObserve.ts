import { settingFrom } from '../../shared/common/environment.ts';
import { isAlphaVersion } from '../../shared/common/semver.ts';
import type { ObservedDetail } from '../../shared/records/observe.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { ClaudeTranscriptLookup } from '../claude/record/transcripts.ts';
import type { AppPaths } from '../common/paths.ts';
import { redactObserveText } from '../common/redactObserveText.ts';
import type { HostApp } from '../host.ts';
import type { SteerwrightAgent } from '../steerwright/agent.ts';
import type { CardStore } from '../storage/cards/cardStore.ts';
import type { AppDatabase } from '../storage/database.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { SessionUsage } from '../storage/usage/sessionUsage.ts';
import type { KeptSessions } from '../tasks/transcript/keptSessions.ts';
import {
  type Backend,
  ObserveService,
  type ObserveServiceOptions,
  STEERWRIGHT_SESSION_ID,
  type SteerwrightSession,
} from './observeService.ts';
import { SessionReadings } from './sessionReadings.ts';

export interface ObserveGround {
  readonly host: { readonly app: Pick<HostApp, 'packaged' | 'version'> };
  readonly db: AppDatabase;
  readonly paths: Pick<AppPaths, 'steerwrightSessionsDir'>;
  readonly settings: Pick<SettingsStore, 'getSteerwrightClaudeSession' | 'getSteerwrightModel'>;
  readonly accounts: Pick<AccountVault, 'binding' | 'get'>;
  readonly tasks: ObserveServiceOptions['tasks'];
  readonly keptSessions: Pick<KeptSessions, 'filesOf'>;
  readonly claudeTranscripts: Pick<ClaudeTranscriptLookup, 'find'>;
  readonly cardStore: Pick<CardStore, 'threadsOf'>;
  readonly steerwright: Pick<SteerwrightAgent, 'boundAccount' | 'isBusy' | 'modelRef' | 'sessionFile'>;
}

/** Shows the agents' own conversations, in builds that are tried out. */
export function createObserve(ground: ObserveGround) {
  const { host, db, accounts, tasks, keptSessions, cardStore } = ground;
  const backendOf = (accountId: string): Backend => {
    if (accounts.get(accountId) === undefined) return null;
    return accounts.binding(accountId)?.via === 'default-login' ? 'claude' : 'pi';
  };
  const usage = new SessionUsage(db);
  const observe = new ObserveService({
    enabled: isObserveEnabled({ ...host.app, env: process.env }),
    tasks,
    sessions: new SessionReadings(keptSessions),
    backendOf,
    steerwright: () => steerwrightSession(ground, backendOf),
    cardThreads: (sessionId) =>
      cardStore.threadsOf(sessionId === STEERWRIGHT_SESSION_ID ? null : sessionId).map(shownThread),
    usage: { totals: () => usage.totals(), byModel: (sessionId) => usage.byModel(sessionId) },
  });
  return { observe };
}

export function isObserveEnabled({
  packaged,
  version,
  env,
}: Pick<HostApp, 'packaged' | 'version'> & {
  readonly env: Readonly<Record<string, string | undefined>>;
}): boolean {
  return !packaged || isAlphaVersion(version) || settingFrom(env, 'DEV_OBSERVE') === '1';
}

function steerwrightSession(
  { steerwright, settings, claudeTranscripts, paths }: ObserveGround,
  backendOf: (accountId: string) => Backend,
): SteerwrightSession {
  const account = steerwright.boundAccount();
  const backend = account === undefined ? 'pi' : backendOf(account);
  const client = settings.getSteerwrightClaudeSession();
  const model = steerwright.modelRef() ?? settings.getSteerwrightModel();
  return {
    backend,
    model: model ? `${model.provider}/${model.id}` : null,
    status: steerwright.isBusy() ? 'running' : 'idle',
    file:
      backend === 'claude'
        ? (client ?? undefined) && claudeTranscripts.find(client ?? '', paths.steerwrightSessionsDir)
        : (steerwright.sessionFile() ?? undefined),
  };
}

type Thread = ObservedDetail['threads'][number];

function shownThread({ cardId, title, messages }: Thread): Thread {
  return {
    cardId,
    title: redactObserveText(title),
    messages: messages.map((line) => ({ ...line, text: redactObserveText(line.text) })),
  };
}
