import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { readPersonSettings } from './access/personSettings.ts';

/** A plugin of the Claude Code client. */
export interface ClaudePlugin {
  readonly name: string;
  readonly dir: string;
  /** Whether its maker turns it on for everybody. */
  readonly defaultEnabled?: boolean;
}

/** Where a personal set keeps its plugins, one folder each. */
export const PLUGIN_SET_ROOT = '.claude/plugins';

const manifestSchema = z.object({
  name: z.string().min(1),
  defaultEnabled: z.boolean().optional().catch(undefined),
});
const installedSchema = z.object({
  plugins: z.record(z.string(), z.union([installation(), z.array(installation())])),
});
const enabledSchema = z.object({ enabledPlugins: z.record(z.string(), z.unknown()) });

function installation() {
  return z.object({ installPath: z.string() });
}

/** The plugins that the person turned on in their client's settings, of those installed for it. */
export function readEnabledClaudePlugins(configDir: string): readonly ClaudePlugin[] {
  try {
    const { enabledPlugins } = enabledSchema.parse(readPersonSettings(configDir));
    const list = readFileSync(join(configDir, 'plugins', 'installed_plugins.json'), 'utf8');
    const { plugins } = installedSchema.parse(JSON.parse(list));
    return Object.entries(plugins).flatMap(([id, installed]) => {
      const folder = [installed].flat().at(-1)?.installPath;
      return enabledPlugins[id] === true && folder ? (claudePluginAt(folder) ?? []) : [];
    });
  } catch {
    return [];
  }
}

/** Every plugin of a kept personal set, by name: the home sends only what is turned on there. */
// Waits for computers that run work, which get the person's own resources.
export function keptClaudePlugins(root: string): readonly ClaudePlugin[] {
  const folder = join(root, ...PLUGIN_SET_ROOT.split('/'));
  try {
    return readdirSync(folder)
      .toSorted()
      .flatMap((name) => {
        const plugin = claudePluginAt(join(folder, name));
        return plugin === undefined ? [] : [{ name: plugin.name, dir: plugin.dir }];
      });
  } catch {
    return [];
  }
}

/** The folder as a plugin, or nothing when it is none. */
export function claudePluginAt(dir: string): ClaudePlugin | undefined {
  try {
    const manifest = readFileSync(join(dir, '.claude-plugin', 'plugin.json'), 'utf8');
    const { name, defaultEnabled } = manifestSchema.parse(JSON.parse(manifest));
    return { name, dir, ...(defaultEnabled === undefined ? {} : { defaultEnabled }) };
  } catch {
    return undefined;
  }
}
