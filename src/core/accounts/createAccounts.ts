import { settingFrom } from '../../shared/common/environment.ts';
import { CLAUDE_PROVIDER_ID, CODEX_PROVIDER_ID } from '../../shared/providers.ts';
import { askedFromAView } from '../actor.ts';
import { defaultClaudeConfigDir } from '../claude/configDir.ts';
import { ClaudeAuthBackend } from '../claude/signIn.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostCapabilities } from '../host.ts';
import { claudeList, SHIPPED_CLAUDE_MODELS } from '../models/claudeList.ts';
import { codexList } from '../models/codexList.ts';
import { ModelNews } from '../models/modelNews.ts';
import { ModelSlots } from '../models/modelSlots.ts';
import { ServedModels } from '../models/servedModels.ts';
import { hostEnv } from '../processes/hostEnv.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { AccountVault } from './accountVault.ts';
import { KeptLists } from './keptLists.ts';
import { PiAccountBackend } from './piAccountBackend.ts';

export interface AccountsGround {
  readonly host: Pick<HostCapabilities, 'app' | 'keychain'>;
  readonly paths: Pick<AppPaths, 'accountsDir' | 'modelsPath'>;
  readonly settings: SettingsStore;
  readonly now: () => number;
  /** Hears each line for the person. */
  readonly tell: (note: string) => void;
}

/** The person's accounts on this computer, with the lists of their models and the levels that these stand at. */
export function createAccounts({ host, paths, settings, now, tell }: AccountsGround) {
  const opensHere = () => host.app.ownWindow && !askedFromAView();
  const configDir = defaultClaudeConfigDir(hostEnv());
  const catalogBaseUrl = settingFrom(process.env, 'MODEL_CATALOG_URL');
  const accounts = new AccountVault({
    accountsDir: paths.accountsDir,
    now,
    pi: new PiAccountBackend({
      modelsPath: paths.modelsPath,
      opensHere,
      now,
      ...(catalogBaseUrl === undefined ? {} : { catalogBaseUrl }),
    }),
    claude: new ClaudeAuthBackend({ configDir, keychain: host.keychain, opensHere, now }),
  });
  const servedModels = new ServedModels({
    readers: {
      [CLAUDE_PROVIDER_ID]: claudeList(configDir),
      [CODEX_PROVIDER_ID]: codexList((accountId) => accounts.resolveForQuota(accountId)),
    },
    accounts: () => accounts.list(),
    lists: new KeptLists('served.json', (accountId) => accounts.folderOf(accountId)),
    shipped: { [CLAUDE_PROVIDER_ID]: SHIPPED_CLAUDE_MODELS },
    log: (line) => console.warn(`[models] ${line}`),
    onSettled: (accountId) => accounts.noteModelList(accountId),
    now,
  });
  accounts.followServedLists(servedModels);
  const listed = () =>
    accounts.list().map(({ id, providerId, createdAt }) => ({
      accountId: id,
      providerId,
      addedAt: createdAt,
      models: accounts.modelsOf(id),
    }));
  const modelSlots = new ModelSlots({ settings, accounts: listed, now });
  const modelNews = new ModelNews({ slots: modelSlots, accounts: listed, tell, now });
  return { accounts, servedModels, modelSlots, modelNews };
}
