import { homedir } from 'node:os';
import { defaultClaudeConfigDir } from '../../claude/configDir.ts';
import { readEnabledClaudePlugins } from '../../claude/plugins.ts';
import { hostEnv } from '../../processes/hostEnv.ts';
import type { CrewmateSpec, SessionBackend } from '../../session/contract.ts';
import {
  PERSONAL_RESOURCE_RULES,
  personalInstructionsText,
  personalPluginsText,
  personalResources,
} from '../../session/personalResources.ts';
import type { SettingsStore } from '../../storage/settings/settingsStore.ts';

export interface PersonalGiven extends Required<Pick<CrewmateSpec, 'skills' | 'plugins'>> {
  /** What a crewmate's instructions end with; empty when it is given nothing to read. */
  readonly text: string;
}

/** What crewmates get of the person's own agent resources: nothing until the person turns that on. */
export function personalGiven(
  settings: Pick<SettingsStore, 'getPersonalResourcesEnabled'>,
  backend: SessionBackend,
  home = homedir(),
): PersonalGiven {
  const isOn = () => settings.getPersonalResourcesEnabled();
  const plugins = () => (isOn() ? readEnabledClaudePlugins(defaultClaudeConfigDir(hostEnv())) : []);
  const texts = isOn()
    ? [
        personalInstructionsText(personalResources(home)),
        backend === 'claude' ? '' : personalPluginsText(plugins()),
      ].filter((text) => text !== '')
    : [];
  return {
    skills: () => (isOn() ? personalResources(home).skills.map(({ dir }) => dir) : []),
    plugins: () => plugins().map(({ dir }) => dir),
    text: texts.length === 0 ? '' : [PERSONAL_RESOURCE_RULES, ...texts].join('\n\n'),
  };
}
