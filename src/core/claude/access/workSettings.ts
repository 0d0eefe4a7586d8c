import { claudeSendsToBedrock, claudeSettingsUnreadable } from '../../../shared/i18n/messages.ts';
import { type BedrockClaudeSetup, bedrockKeys } from './bedrockKeys.ts';
import { readPersonSettings } from './personSettings.ts';

/** Reads the settings that hold for every client on this computer, whoever starts it; rejects when it can't. */
export type ResolveWorkSettings = () => Promise<unknown>;

/** Resolves when Claude work may go ahead, and else rejects with a sentence for the person. */
export async function assertClaudeWorkSettings(resolve: ResolveWorkSettings): Promise<void> {
  let settings: unknown;
  try {
    settings = await resolve();
  } catch (cause) {
    throw new Error(claudeSettingsUnreadable(), { cause });
  }
  if (bedrockKeys(settings).enabled) throw new Error(claudeSendsToBedrock());
}

/** The settings that an organisation lays on this computer; the person's own must be readable beside them. */
export async function resolveWorkSettings(configDir: string): Promise<unknown> {
  readPersonSettings(configDir);
  const { resolveSettings } = await import('@anthropic-ai/claude-agent-sdk');
  const { effective, machinePolicy } = await resolveSettings({ settingSources: [] });
  if (machinePolicy?.didNotLoad) {
    throw new Error(`Managed settings did not load: ${machinePolicy.didNotLoad.join(', ')}`);
  }
  return effective;
}

/** The Bedrock setup that Claude Code has on this computer, managed values first; nothing when it has none. */
export async function readClaudeBedrockSetup(
  configDir: string,
  resolve: ResolveWorkSettings = () => resolveWorkSettings(configDir),
): Promise<BedrockClaudeSetup | undefined> {
  const setup = { ...bedrockKeys(readPersonSettings(configDir)), ...bedrockKeys(await resolve()) };
  return Object.keys(setup).length === 0 ? undefined : setup;
}
