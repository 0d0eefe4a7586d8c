/*
 * Words the lines about what an account has beyond its allowance: credits and saved resets. Both
 * functions look the provider up in tables and return undefined when there is nothing to tell, so
 * a caller can leave the line out. To give a provider a credits line, it needs an entry in both
 * CREDITS_SITE and FACTS.
 */
import { SAVED_RESETS_PAGE } from '../../../../shared/allowance/savedResetsPage.ts';
import {
  settingsCreditsChange,
  settingsCreditsClaudeOff,
  settingsCreditsClaudeOn,
  settingsCreditsClaudeSpent,
  settingsCreditsClaudeUsed,
  settingsCreditsCodexAvailable,
  settingsCreditsCodexBalance,
  settingsCreditsCodexLimit,
  settingsCreditsCodexNone,
  settingsCreditsCodexUnlimited,
  settingsCreditsCopilotOff,
  settingsCreditsCopilotOn,
  settingsCreditsKeepsGoing,
  settingsSubscriptionsSavedResets,
} from '../../../../shared/i18n/messages.ts';
import type { QuotaProviderView } from '../../../../shared/records/quota.ts';

type Credits = QuotaProviderView['credits'];
type Fact = (fills: { readonly balance: string }) => string;

/** Where the person changes what a provider sells beyond the allowance, by its name in allowance readings. */
export const CREDITS_SITE: Readonly<Record<string, string>> = {
  claude: 'claude.ai',
  codex: 'chatgpt.com',
  copilot: 'github.com',
};

/**
 * Keyed by provider and then by credit state. The message functions themselves are stored and
 * called only when a line is made.
 */
const FACTS: Readonly<Record<string, Readonly<Record<string, Fact>>>> = {
  claude: {
    on: settingsCreditsClaudeOn,
    in_use: settingsCreditsClaudeUsed,
    off: settingsCreditsClaudeOff,
    used_up: settingsCreditsClaudeSpent,
  },
  codex: {
    available: settingsCreditsCodexAvailable,
    balance: settingsCreditsCodexBalance,
    none: settingsCreditsCodexNone,
    limit_reached: settingsCreditsCodexLimit,
    unlimited: settingsCreditsCodexUnlimited,
  },
  copilot: { on: settingsCreditsCopilotOn, off: settingsCreditsCopilotOff },
};

/** What an account can use beyond its allowance, and where that is changed. */
export function creditsLine(provider: string, credits: Credits, keepsGoing = false): string | undefined {
  const site = CREDITS_SITE[provider];
  const fact = credits && FACTS[provider]?.[credits.state];
  // Covers absent credits, an unlisted provider and an unlisted state such as 'unknown' alike.
  if (site === undefined || fact === undefined) return undefined;
  const next = keepsGoing ? settingsCreditsKeepsGoing() : settingsCreditsChange({ site });
  // Each fact is handed a balance, with a dash when the reading has none.
  return `${fact({ balance: credits?.balance ?? '–' })} · ${next}`;
}

export function savedResetsLine(
  provider: string,
  savedResets: QuotaProviderView['savedResets'],
): string | undefined {
  const site = CREDITS_SITE[provider];
  // Missing resets count as zero, and zero gives no line. The provider must also have a saved
  // resets page, so having a site is not enough.
  const count = savedResets?.available ?? 0;
  if (site === undefined || SAVED_RESETS_PAGE[provider] === undefined || count === 0) return undefined;
  return settingsSubscriptionsSavedResets({ count, site });
}
