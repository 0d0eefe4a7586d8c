/*
 * Builds the vault of accounts and the services that work on it, and ties them to one another. The
 * vault is given a backend each for custom servers, the Pi runtime and Claude, and the model
 * lists, custom connections and saved resets are then built around it. Some of these need each
 * other, so the links back into the vault are made after both sides exist. The vault, the custom
 * connections and the saved resets put their closing on the caller's stack, in an order that
 * matters.
 */
import { settingFrom } from '../../shared/common/environment.ts';
import { CLAUDE_PROVIDER_ID, CODEX_PROVIDER_ID } from '../../shared/providers.ts';
import { askedFromAView } from '../actor.ts';
import { readClaudeBedrockSetup } from '../claude/access/workSettings.ts';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import { ClaudeAuthBackend } from '../claude/signIn.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { AppPaths } from '../common/paths.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostCapabilities } from '../host.ts';
import { claudeList, SHIPPED_CLAUDE_MODELS } from '../models/claudeList.ts';
import { codexList } from '../models/codexList.ts';
import { ServedModels } from '../models/servedModels.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import type { PageOpener } from '../windows/openExternal.ts';
import type { HeldAgainst } from './accountStandings.ts';
import { AccountVault } from './accountVault.ts';
import { CustomApiBackend } from './customApi/customApiBackend.ts';
import { CustomConnections } from './customApi/customConnections.ts';
import { FileModels } from './fileModels.ts';
import { KeptLists } from './keptLists.ts';
import { PiAccountBackend } from './piAccountBackend.ts';
import { SavedResets } from './savedResets/savedResets.ts';
import { SignIns } from './signIns.ts';

export interface AccountsGround {
  readonly host: Pick<HostCapabilities, 'app' | 'keychain'>;
  readonly paths: Pick<AppPaths, 'accountsDir' | 'modelsPath'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly pages: PageOpener;
  /**
   * Belongs to the caller: createAccounts adds closings to it and does not dispose it.
   */
  readonly closing: AsyncDisposableStack;
}

/**
 * Reached through a function that the vault's callbacks call, so these parts need not exist yet
 * while createAccounts runs.
 */
export interface AccountsAwaits {
  /** Lets go of an account's login while it is signed in anew. */
  readonly steerwright: { holdSeatFor(accountId: string): () => void };
  /** Holds a spent allowance against the latest readings. */
  readonly readingsHold: HeldAgainst;
}

/** The accounts on this computer, with what their providers serve them. */
export function createAccounts(
  { host, paths, ticker: { now }, events, pages, closing }: AccountsGround,
  later: () => AccountsAwaits,
) {
  // A function, not a value: who is asking is looked up again at each call.
  const opensHere = () => host.app.ownWindow && !askedFromAView();
  const configDir = defaultClaudeConfigDir(hostEnv());
  const catalogBaseUrl = settingFrom(process.env, 'MODEL_CATALOG_URL');
  /** Only a development run puts something in the place of what the person has. */
  const standIn = (name: string) => (host.app.packaged ? undefined : settingFrom(process.env, name));
  // The vault and CustomConnections must share this one instance, since it holds the connections
  // in memory and the clients that run on them.
  const custom = new CustomApiBackend();
  const accounts = new AccountVault({
    custom,
    accountsDir: paths.accountsDir,
    now,
    pi: new PiAccountBackend({
      modelsPath: paths.modelsPath,
      opensHere,
      now,
      bedrock: {
        // Reads the setup whenever it is asked for, while the folder it reads from is fixed once
        // above.
        setup: () => readClaudeBedrockSetup(configDir),
        env: hostEnv,
        standInUrl: standIn('BEDROCK_URL'),
        awsCli: standIn('AWS_CLI'),
      },
      ...(catalogBaseUrl === undefined ? {} : { catalogBaseUrl }),
    }),
    claude: new ClaudeAuthBackend({ configDir, keychain: host.keychain, opensHere, now }),
  });
  accounts.keepOffDuringSignIn((accountId) => later().steerwright.holdSeatFor(accountId));
  accounts.holdAgainstReadings((...cutOff) => later().readingsHold(...cutOff));
  // The stack closes in reverse order: saved resets first, then the custom connections, and the
  // vault that both were given last.
  closing.defer(() => accounts.close());
  const customConnections = new CustomConnections({ backend: custom, accounts });
  closing.defer(() => customConnections.close());
  const servedModels = new ServedModels({
    readers: {
      [CLAUDE_PROVIDER_ID]: claudeList(configDir),
      [CODEX_PROVIDER_ID]: codexList((accountId) => accounts.resolveForQuota(accountId)),
    },
    // Asked at call time, so accounts added after the start are seen as well.
    accounts: () => accounts.list(),
    lists: new KeptLists('served.json', (accountId) => accounts.folderOf(accountId)),
    shipped: { [CLAUDE_PROVIDER_ID]: SHIPPED_CLAUDE_MODELS },
    log: (line) => console.warn(`[models] ${line}`),
    onSettled: (accountId) => accounts.noteModelList(accountId),
    now,
  });
  // The lists are built with callbacks into the vault, so the vault can be given them only
  // afterwards.
  accounts.followServedLists(servedModels);
  const savedResets = new SavedResets({
    accounts,
    version: host.app.version,
    tell: (text) => events.emit('amx:event', { type: 'steerwright_note', text }),
  });
  closing.defer(() => savedResets.close());
  // The emit function goes along without its bus, so it has to work without `this`.
  const signIns = new SignIns(events.emit, pages);
  const fileModels = new FileModels(paths.modelsPath);
  return { accounts, fileModels, customConnections, signIns, servedModels, savedResets };
}
