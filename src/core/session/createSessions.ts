import { allowsCostReports } from '../claude/access/accessSettings.ts';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import type { ClaudeRateLimit } from '../claude/events/normaliser.ts';
import { createClaudeSessionFactory } from '../claude/factory.ts';
import { ClaudeTranscriptLookup } from '../claude/record/transcripts.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import { dataPath } from '../common/dataFolder.ts';
import { Listeners } from '../common/listeners.ts';
import { madeOnce } from '../common/madeOnce.ts';
import type { AppPaths } from '../common/paths.ts';
import { createModelRuntime } from '../pi/modelRuntime.ts';
import { createPiSessionFactory } from '../pi/sessionFactory.ts';
import type { AgentPrograms } from '../processes/agentPrograms.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { BoundsWatcher } from './boundsWatcher.ts';

export interface SessionsGround {
  readonly paths: Pick<AppPaths, 'userData' | 'modelsPath'>;
  readonly ticker: SessionClock;
  readonly agentPrograms: AgentPrograms;
}

/**
 * The one set of session factories, for the steerwright, the crew and single questions alike: each backend has one pass
 * on the clock, which serves all of its sessions.
 */
export function createSessions({ paths, ticker, agentPrograms }: SessionsGround) {
  const bounds = new BoundsWatcher(ticker);
  const claudeRateLimits = new Listeners<[accountId: string, reading: ClaudeRateLimit]>();
  const pi = createPiSessionFactory({ agentDir: dataPath(paths.userData, 'agent-runtime'), now: ticker.now });
  const configDir = defaultClaudeConfigDir(hostEnv());
  const claude = createClaudeSessionFactory({
    configDir,
    clock: ticker,
    programs: agentPrograms,
    onRateLimit: claudeRateLimits.tell,
    costReportingAllowed: () => allowsCostReports(configDir),
  });
  return {
    sessions: { pi: bounds.factory(pi), claude: bounds.factory(claude) },
    /** Told of each reading of an account's allowance that a Claude session gets while it works. */
    claudeRateLimits,
    claudeTranscripts: new ClaudeTranscriptLookup(configDir),
    /** The in-process runtime of no account, for providers that need none. */
    baseRuntime: madeOnce(() =>
      createModelRuntime({
        authPath: dataPath(paths.userData, 'auth', 'auth.json'),
        modelsPath: paths.modelsPath,
      }),
    ),
  };
}
