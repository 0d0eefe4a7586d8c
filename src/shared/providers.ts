import type { PlainMessageName } from './i18n/said.ts';
import type { SignInType } from './records/account.ts';

/** Whom a provider's models can serve. */
export type ProviderRole = 'steerwright' | 'crewmate';

/** A model provider that an account signs in to. */
export interface Provider {
  readonly id: string;
  /** How the person knows it. */
  readonly name: string;
  /** Served through the person's installed Claude Code client, or by the in-process runtime. */
  readonly backend: 'claude' | 'pi';
  readonly signIn: readonly SignInType[];
  /** The message that its connect control adds for the person. */
  readonly signInNote?: PlainMessageName;
  readonly roles: readonly ProviderRole[];
  /** Its name in allowance readings, where that is another. */
  readonly quotaId?: string;
  /** Its accounts' allowance is read. */
  readonly sensed?: true;
  /** It sells use beyond the allowance. */
  readonly credits?: true;
  /** Its accounts hold saved resets of their allowance. */
  readonly savedResets?: true;
}

export const CLAUDE_PROVIDER_ID = 'anthropic-claude';
export const CODEX_PROVIDER_ID = 'openai-codex';
export const XAI_PROVIDER_ID = 'xai';
export const BEDROCK_PROVIDER_ID = 'amazon-bedrock';
export const OPENCODE_GO_PROVIDER_ID = 'opencode-go';
export const OPENROUTER_PROVIDER_ID = 'openrouter';

const EVERY_ROLE: readonly ProviderRole[] = ['steerwright', 'crewmate'];

/** The providers that accounts are offered for, in the order in which the connect controls stand. */
export const PROVIDER_CATALOG: readonly Provider[] = [
  {
    id: CLAUDE_PROVIDER_ID,
    name: 'Claude',
    backend: 'claude',
    signIn: ['oauth'],
    signInNote: 'providerNoteClaude',
    roles: EVERY_ROLE,
    quotaId: 'claude',
    sensed: true,
    credits: true,
  },
  {
    id: CODEX_PROVIDER_ID,
    name: 'Codex',
    backend: 'pi',
    signIn: ['oauth'],
    roles: EVERY_ROLE,
    quotaId: 'codex',
    sensed: true,
    credits: true,
    savedResets: true,
  },
  {
    id: XAI_PROVIDER_ID,
    name: 'Grok',
    backend: 'pi',
    signIn: ['oauth', 'api_key'],
    roles: EVERY_ROLE,
    quotaId: 'grok',
    sensed: true,
  },
  {
    id: 'github-copilot',
    name: 'GitHub Copilot',
    backend: 'pi',
    signIn: ['oauth'],
    roles: EVERY_ROLE,
    quotaId: 'copilot',
    sensed: true,
    credits: true,
  },
  {
    id: 'kimi-coding',
    name: 'Kimi Code',
    backend: 'pi',
    signIn: ['oauth', 'api_key'],
    roles: EVERY_ROLE,
    sensed: true,
  },
  {
    id: OPENCODE_GO_PROVIDER_ID,
    name: 'OpenCode Go',
    backend: 'pi',
    signIn: ['api_key'],
    roles: EVERY_ROLE,
    sensed: true,
  },
  {
    id: OPENROUTER_PROVIDER_ID,
    name: 'OpenRouter',
    backend: 'pi',
    signIn: ['oauth', 'api_key'],
    roles: EVERY_ROLE,
  },
  {
    id: BEDROCK_PROVIDER_ID,
    name: 'Amazon Bedrock',
    backend: 'pi',
    signIn: ['api_key'],
    signInNote: 'providerNoteBedrock',
    roles: EVERY_ROLE,
  },
];

/** Providers that were offered once: their accounts stay on record and serve nothing. */
const RETIRED_PROVIDERS: ReadonlySet<string> = new Set(['cursor']);

/** Each endpoint of the person's own is a provider of its own. */
const CUSTOM_PROVIDER = /^zw-custom-[0-9a-f]{16}$/;

const byId: ReadonlyMap<string, Provider> = new Map(
  PROVIDER_CATALOG.map((provider) => [provider.id, provider]),
);

export function providerOf(providerId: string): Provider | undefined {
  return byId.get(providerId);
}

/** Whether an account of it can be connected now. */
export function isOfferedProvider(providerId: string): boolean {
  return byId.has(providerId);
}

/** Whether it was offered once: what is left of it is never chosen. */
export function isRetiredProvider(providerId: string): boolean {
  return RETIRED_PROVIDERS.has(providerId);
}

export function isCustomApiProvider(providerId: string): boolean {
  return CUSTOM_PROVIDER.test(providerId);
}

/** Whether its models can serve that role at all; an endpoint of the person's own serves both. */
export function providerServesRole(providerId: string, role: ProviderRole): boolean {
  return isCustomApiProvider(providerId) || (byId.get(providerId)?.roles.includes(role) ?? false);
}

/** Whether an account without a reading is still waiting for its first one. */
export function isSensedProvider(providerId: string): boolean {
  return byId.get(providerId)?.sensed === true;
}

export function sellsCredits(providerId: string): boolean {
  return byId.get(providerId)?.credits === true;
}

export function takesSavedReset(providerId: string): boolean {
  return byId.get(providerId)?.savedResets === true;
}
