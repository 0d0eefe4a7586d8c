/*
 * Checks that actions stay off when `settings.json` is cut to 64 names, rewritten by an earlier
 * build, emptied or damaged. Every read and change opens a new store, so the results come from
 * disk.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { IntegrationSettingsStore } from './integrationSettingsStore.ts';

test('keeps all that is off, whatever an earlier build reads and writes of it', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'integrations-'));
  context.after(() => rmSync(folder, { recursive: true }));
  const path = join(folder, 'settings.json');
  const saved = () => JSON.parse(readFileSync(path, 'utf8'));
  const off = () => new IntegrationSettingsStore(folder).current()('mcp-notes').off;
  // One name more than the 64 that `settings.json` may list.
  const names = Array.from({ length: 65 }, (_, number) => `tool-${number}`);
  writeFileSync(path, JSON.stringify({ 'mcp-notes': { off: names } }));
  assert.equal(off().size, 65);

  const turnOff = (name: string) =>
    new IntegrationSettingsStore(folder).change('mcp-notes', (settings) => ({
      ...settings,
      off: new Set([...settings.off, name]),
    }));
  turnOff('one-more');
  assert.equal(off().size, 66);
  assert.equal(saved()['mcp-notes'].off.length, 64);

  // An earlier build writes what it knows, and turned one on and another off.
  writeFileSync(path, JSON.stringify({ 'mcp-notes': { off: [...names.slice(1, 64), 'theirs'] } }));
  // The rewritten row lacks `tool-0` and `one-more`, but the list beside it still has both, and
  // `theirs` joins them.
  assert.ok(off().has('tool-0') && off().has('one-more') && off().has('theirs'));

  // It forgot the row, which then comes back.
  writeFileSync(path, '{}');
  assert.equal(off().size, 0);
  // The change starts from an unset row and replaces the leftover list, so the 66 old names don't
  // return.
  turnOff('new');
  assert.deepEqual([...off()], ['new']);

  writeFileSync(path, '{"mcp-notes": tr');
  assert.equal(new IntegrationSettingsStore(folder).current()('mcp-notes').paused, true);
  // A change reads the saved records before it writes, so the damaged text stays as it was.
  assert.throws(() => turnOff('lost'), /can't be read/);
  assert.equal(readFileSync(path, 'utf8'), '{"mcp-notes": tr');
});
