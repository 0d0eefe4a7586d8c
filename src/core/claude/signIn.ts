import { join } from 'node:path';
import { claudeLoginInstallFirst, claudeLoginNoKey } from '../../shared/i18n/messages.ts';
import type { SignInType } from '../../shared/records/account.ts';
import type {
  AccountBackend,
  AccountRef,
  CredentialHealth,
  MachineLoginOutcome,
  RenewalOutcome,
  SignInRequest,
} from '../accounts/accountBackend.ts';
import type { AccountBinding } from '../accounts/accountReader.ts';
import { classifyExpiry } from '../accounts/credentialHealth.ts';
import { orAborted } from '../common/orAborted.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import type { HostKeychain } from '../host.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import { type ClaudeAccessRead, readClaudeAccess } from './access/accessSettings.ts';
import { type ClaudeClientCheck, checkClaudeClient, claudeClientIssueText } from './client/check.ts';
import { resolveClaudeExecutable } from './client/find.ts';
import { type RunClaude, runClaude } from './client/run.ts';
import { CLAUDE_CLIENT_MISSING_TEXT } from './client/words.ts';
import { defaultClaudeConfigDir } from './configDir.ts';
import { type ClaudeStoreRead, claudeCredentialStamp, readClaudeStore } from './login/store.ts';
import { markerOf, signInToClaude } from './signInFlow.ts';
import { MADE_LOGIN_FILE, signOutMadeLogin } from './signInMade.ts';
import { type StartClaudeSignIn, startClaudeSignIn } from './signInProcess.ts';
import { CLAUDE_AUTH_STATUS_ARGS } from './signInStatus.ts';
import { runExclusiveStoreTask } from './storeLease.ts';

export interface ClaudeAuthOptions {
  readonly configDir?: string;
  /** Runs the client's short commands. */
  readonly run?: RunClaude;
  readonly startSignIn?: StartClaudeSignIn;
  /** Whether the client can be found, answered at once. */
  readonly available?: () => boolean;
  readonly client?: () => Promise<ClaudeClientCheck>;
  readonly keychain?: HostKeychain | undefined;
  readonly readStore?: (configDir: string) => Promise<ClaudeStoreRead>;
  readonly access?: () => ClaudeAccessRead;
  /** Whether the person who signs in sits at this computer, where the client can open their browser. */
  readonly opensHere?: () => boolean;
  /** On a computer that runs work: the person signs in elsewhere, by a link and a code that comes back. */
  readonly pasteCode?: boolean;
  readonly now?: () => number;
}

/**
 * The accounts that stand on this computer's own Claude login, the one that the person's Claude Code client keeps. The
 * login is adopted and never copied, and what can't be read never counts as signed out.
 */
export class ClaudeAuthBackend implements AccountBackend {
  readonly id = 'claude';
  readonly #options: ClaudeAuthOptions;
  readonly #configDir: string;
  readonly #run: RunClaude;

  constructor(options: ClaudeAuthOptions = {}) {
    this.#options = options;
    this.#configDir = options.configDir ?? defaultClaudeConfigDir(process.env);
    this.#run = options.run ?? runClaude;
  }

  authTypes(): readonly SignInType[] {
    const { available = () => resolveClaudeExecutable() !== undefined } = this.#options;
    return available() ? ['oauth'] : [];
  }

  unavailable(): { readonly note: string; readonly detail: string } | undefined {
    if (this.authTypes().length > 0) return undefined;
    return { note: claudeLoginInstallFirst(), detail: CLAUDE_CLIENT_MISSING_TEXT() };
  }

  binding(): AccountBinding {
    return { via: 'default-login' };
  }

  async login(request: SignInRequest): Promise<void> {
    if (request.type === 'api_key') throw new Error(claudeLoginNoKey());
    const issue = claudeClientIssueText(await this.#checkClient());
    if (issue !== undefined) throw new Error(issue);
    makeOwnerOnlyFolder(this.#configDir);
    const { startSignIn = startClaudeSignIn, opensHere = () => true, pasteCode = false } = this.#options;
    const { stopped } = request.bridge;
    const parts = {
      configDir: this.#configDir,
      run: this.#run,
      readStore: () => this.#readStore({ fresh: true }),
      startSignIn,
      opensHere,
      pasteCode,
    };
    const signIn = runExclusiveStoreTask(this.#configDir, async (store) => {
      stopped.throwIfAborted();
      await signInToClaude(request, store, parts);
    });
    await orAborted(signIn, stopped);
  }

  /** The home signs nobody out of Claude; a computer that runs work ends the login that the app made there. */
  async logout({ dir }: AccountRef): Promise<{ readonly login: MachineLoginOutcome } | undefined> {
    if (!this.#options.pasteCode) return undefined;
    return { login: await this.signOutMadeLogin(join(dir, MADE_LOGIN_FILE)) };
  }

  /** Ends a login that the app made here, by the record of it alone: the account's folder can be gone. */
  signOutMadeLogin(recordPath: string): Promise<MachineLoginOutcome> {
    return signOutMadeLogin(recordPath, {
      configDir: this.#configDir,
      run: this.#run,
      readStore: () => this.#readStore({ fresh: true }),
    });
  }

  async health(): Promise<CredentialHealth> {
    const read = await this.#readStore();
    if (read.state === 'absent') return { state: 'unsigned' };
    if (read.state === 'unreadable') return { state: 'degraded', reason: 'unknown' };
    const { label } = read.identity;
    const login = { authType: 'oauth', ...(label === undefined ? {} : { identity: { label } }) } as const;
    const stamp = claudeCredentialStamp(read);
    // A client that can't even be asked says nothing of the login.
    const client = await this.#checkClient().catch(() => undefined);
    if (client?.state === 'missing' || client?.state === 'outdated') {
      const detail = claudeClientIssueText(client);
      return {
        state: 'degraded',
        reason: `client_${client.state}`,
        ...login,
        ...(detail && { detail }),
        stamp,
      };
    }
    const { access = () => readClaudeAccess(this.#configDir), now = Date.now } = this.#options;
    return {
      state: classifyExpiry(read.auth.expiresAt, now()),
      ...login,
      ...access(),
      stamp: { ...stamp, ...(client?.version === undefined ? {} : { client: client.version }) },
    };
  }

  /** Asked for its status, the client renews an access that has expired. Only a login that changed counts as renewed. */
  renew(): Promise<RenewalOutcome> {
    return runExclusiveStoreTask(this.#configDir, async () => {
      const before = markerOf(await this.#readStore({ fresh: true }));
      await this.#run(CLAUDE_AUTH_STATUS_ARGS, this.#configDir);
      const after = markerOf(await this.#readStore({ fresh: true }));
      return { outcome: after !== undefined && after !== before ? 'renewed' : 'unchanged' };
    });
  }

  #checkClient(): Promise<ClaudeClientCheck> {
    const { client, available } = this.#options;
    if (client) return client();
    if (available === undefined) return checkClaudeClient(hostEnv());
    return Promise.resolve(available() ? { state: 'ready', executable: '' } : { state: 'missing' });
  }

  #readStore({ fresh = false } = {}): Promise<ClaudeStoreRead> {
    const { keychain, readStore } = this.#options;
    return readStore?.(this.#configDir) ?? readClaudeStore(this.#configDir, { keychain, fresh });
  }
}
