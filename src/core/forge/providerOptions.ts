import type { NamingRule } from '../git/naming.ts';
import type { ForgeClientOptions } from './forgeClient.ts';

/** What every provider is made with, besides where its host's API lives. */
export interface ProviderOptions extends Pick<ForgeClientOptions, 'token' | 'onSignInRejected'> {
  readonly fetch?: typeof fetch;
  /** The rule of the naming runbook, read at each use. */
  readonly namingRule?: () => NamingRule | null;
}
