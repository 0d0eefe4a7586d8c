import { existsSync } from 'node:fs';
import { claudeFolderMissing } from '../../../shared/i18n/messages.ts';
import { orAborted } from '../../common/orAborted.ts';
import type { AgentPrograms } from '../../processes/agentPrograms.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import type { ClaudeAccessSettings } from '../access/accessSettings.ts';
import type { ClaudeClientCheck } from '../client/check.ts';
import { claudeClientIssueText } from '../client/check.ts';
import { clientEnvironment } from '../client/environment.ts';
import type { ClaudeQuery, ClientLaunch, RunningClient } from '../client/launch.ts';
import { acquireSessionLease, type StoreClient } from '../storeLease.ts';

export interface LauncherParts {
  readonly configDir: string;
  readonly env: () => ChildEnvironment;
  readonly checkClient: (env: ChildEnvironment) => Promise<ClaudeClientCheck>;
  /** Rejects with a sentence when the person's settings send work elsewhere. */
  readonly admitWork: () => Promise<void>;
  readonly query: ClaudeQuery;
  readonly programs: Pick<AgentPrograms, 'begin'>;
}

/** What a session decides of its client's start. */
export type SessionLaunch = Omit<ClientLaunch, 'executable' | 'env' | 'program'> & {
  /** Whose agent the client is. */
  readonly owner: string;
  readonly access: ClaudeAccessSettings;
  /** Lays the session's own variables over the client's environment. */
  readonly over: (env: ChildEnvironment) => ChildEnvironment;
};

/** Starts the clients of one configuration folder, each only once it may. */
export class ClientLauncher {
  readonly #parts: LauncherParts;

  constructor(parts: LauncherParts) {
    this.#parts = parts;
  }

  get configDir(): string {
    return this.#parts.configDir;
  }

  /** The path of the client; rejects with the sentence that says what is wrong with it. */
  async readyClient(): Promise<string> {
    const check = await this.#parts.checkClient(this.#parts.env());
    if (check.state === 'ready') return check.executable;
    throw new Error(claudeClientIssueText(check));
  }

  /**
   * Checks client and settings, waits for the store and starts a client, which holds the store until it has
   * exited. When the signal aborts first, it rejects with the signal's reason and nothing is started or held.
   */
  async attach(
    launch: SessionLaunch,
    holder: StoreClient & { readonly onLease?: () => void },
    signal: AbortSignal,
  ): Promise<RunningClient> {
    const executable = await orAborted(this.readyClient(), signal);
    await orAborted(this.#parts.admitWork(), signal);
    const release = await acquireSessionLease(this.configDir, holder, signal);
    holder.onLease?.();
    return this.start(executable, launch, release, signal);
  }

  /** Settings alone, for a session that holds the store already. */
  admitWork(): Promise<void> {
    return this.#parts.admitWork();
  }

  /** Starts a client under a lease, which is released however this ends. */
  async start(
    executable: string,
    { over, access, owner, ...launch }: SessionLaunch,
    release: () => void,
    signal: AbortSignal,
  ): Promise<RunningClient> {
    try {
      const program = await this.#parts.programs.begin(owner);
      signal.throwIfAborted();
      if (!existsSync(launch.cwd)) throw new Error(claudeFolderMissing({ folder: launch.cwd }));
      const base = clientEnvironment(this.#parts.env(), this.configDir);
      const env = { ...over({ ...base, ...access.env }), ...program.env };
      const client = await this.#parts.query({
        ...launch,
        settings: { ...launch.settings, ...access.settings },
        executable,
        env,
        program,
      });
      void client.exited.then(release);
      return client;
    } catch (error) {
      release();
      throw error;
    }
  }
}
