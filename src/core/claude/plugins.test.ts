import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { keptClaudePlugins, PLUGIN_SET_ROOT, readEnabledClaudePlugins } from './plugins.ts';

const folder = mkdtempSync(join(tmpdir(), 'claude-plugins-'));
after(() => rmSync(folder, { recursive: true, force: true }));

function write(path: string, content: unknown): void {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, JSON.stringify(content));
}

function plugin(dir: string, manifest: object): string {
  write(join(dir, '.claude-plugin', 'plugin.json'), manifest);
  return dir;
}

test('a kept set hands over every plugin it holds, by name', () => {
  const root = join(folder, 'kept');
  assert.deepEqual(keptClaudePlugins(root), []);
  const at = (name: string) => join(root, PLUGIN_SET_ROOT, name);
  plugin(at('b'), { name: 'beta', defaultEnabled: false });
  plugin(at('a'), { name: 'alpha' });
  write(join(at('notes'), 'read.me'), {});
  assert.deepEqual(keptClaudePlugins(root), [
    { name: 'alpha', dir: at('a') },
    { name: 'beta', dir: at('b') },
  ]);
});

test('of the installed plugins only those count that the person turned on', () => {
  const configDir = join(folder, '.claude');
  assert.deepEqual(readEnabledClaudePlugins(configDir), []);
  const formatter = plugin(join(folder, 'formatter'), { name: 'formatter' });
  const linter = plugin(join(folder, 'linter'), { name: 'linter' });
  write(join(configDir, 'plugins', 'installed_plugins.json'), {
    version: 2,
    plugins: {
      'formatter@tools': [{ scope: 'user', installPath: formatter }],
      'linter@tools': [{ scope: 'user', installPath: linter }],
      'gone@tools': [{ scope: 'user', installPath: join(folder, 'gone') }],
    },
  });
  write(join(configDir, 'settings.json'), {
    enabledPlugins: { 'formatter@tools': true, 'linter@tools': false, 'gone@tools': true },
  });
  assert.deepEqual(readEnabledClaudePlugins(configDir), [{ name: 'formatter', dir: formatter }]);
});
