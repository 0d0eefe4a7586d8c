/*
 * Checks how settings decide whether Claude work may start, which Bedrock setup and access source
 * are reported, and whether costs may be. The tests share one temporary folder with one
 * `settings.json`, which each `save` overwrites, so a test that reads the file has to save its own
 * content first.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { allowsCostReports, readClaudeAccess } from './accessSettings.ts';
import { bedrockKeys } from './bedrockKeys.ts';
import { assertClaudeWorkSettings, readClaudeBedrockSetup, resolveWorkSettings } from './workSettings.ts';

const configDir = mkdtempSync(join(tmpdir(), 'claude-settings-'));
after(() => rmSync(configDir, { recursive: true, force: true }));
/**
 * A string is written as it stands, which lets a test leave broken JSON in the file.
 */
const save = (settings: unknown) =>
  writeFileSync(
    join(configDir, 'settings.json'),
    typeof settings === 'string' ? settings : JSON.stringify(settings),
  );

test('work goes ahead unless the settings send it to Bedrock or cannot be read', async () => {
  const managed = (env: object) => async () => ({ env });
  await assertClaudeWorkSettings(async () => ({}));
  // A switch set to a word other than 1, true, yes or on counts as off; blanks around the value
  // are ignored, as in ' 1 ' below.
  await assertClaudeWorkSettings(managed({ CLAUDE_CODE_USE_BEDROCK: 'no' }));
  const toBedrock = managed({ CLAUDE_CODE_USE_BEDROCK: ' 1 ' });
  await assert.rejects(assertClaudeWorkSettings(toBedrock), /send work to Amazon Bedrock/);
  // Parsing fails inside the resolver, and the person gets the general sentence instead of the
  // parser's error.
  save('{"env": ');
  const unreadable = assertClaudeWorkSettings(() => resolveWorkSettings(configDir));
  await assert.rejects(unreadable, /could not confirm/);
});

test('of a tier only its Bedrock values are read, and a blank one is missing', () => {
  for (const settings of [null, 'text', {}, { env: [] }, { env: 'AWS_REGION=x' }]) {
    assert.deepEqual(bedrockKeys(settings), {});
  }
  const env = {
    AWS_REGION: '  ',
    AWS_PROFILE: ' work ',
    AWS_SECRET_ACCESS_KEY: 'secret',
    CLAUDE_CODE_USE_BEDROCK: 'maybe',
  };
  // The blank region is left out, the profile is trimmed and the secret is not copied. An unknown
  // word gives `enabled: false` rather than no field, because the name is present.
  assert.deepEqual(bedrockKeys({ env }), { enabled: false, profile: 'work' });
});

test("a computer's Bedrock setup takes managed values over the person's", async () => {
  save({ env: { AWS_REGION: 'eu-west-1', AWS_PROFILE: 'own' } });
  // Only fields that the managed tier sets replace the person's: the profile becomes 'work' and
  // the region stays.
  assert.deepEqual(await readClaudeBedrockSetup(configDir, async () => ({ env: { AWS_PROFILE: 'work' } })), {
    region: 'eu-west-1',
    profile: 'work',
  });
  save({});
  assert.equal(await readClaudeBedrockSetup(configDir, async () => undefined), undefined);
});

test('an account says where its access comes from, and the host that requests go through', () => {
  save({ env: { ANTHROPIC_BASE_URL: 'https://key@gateway.example.com/claude' } });
  // The text before the @ in the address can be a credential; origin and host both leave it out.
  assert.deepEqual(readClaudeAccess(configDir), {
    access: 'claude-settings',
    gateway: 'https://gateway.example.com',
    sentThrough: 'gateway.example.com',
  });
  save({ apiKeyHelper: '/bin/token' });
  // A token command alone counts as access from the settings, with no gateway to name.
  assert.deepEqual(readClaudeAccess(configDir), { access: 'claude-settings' });
  save({ model: 'opus' });
  assert.deepEqual(readClaudeAccess(configDir), {});
});

test('costs are reported unless the settings switch telemetry off, or cannot be read', () => {
  // `DISABLE_TELEMETRY: '0'` is not a switch-off, while a file that can't be parsed counts as a
  // no.
  const cases = [
    [{}, true],
    [{ env: { CLAUDE_CODE_ENABLE_TELEMETRY: '1', DISABLE_TELEMETRY: '0' } }, true],
    [{ env: { CLAUDE_CODE_ENABLE_TELEMETRY: 'false' } }, false],
    [{ env: { DISABLE_TELEMETRY: '1' } }, false],
    [{ env: { CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: 'true' } }, false],
    ['{"env": ', false],
  ] as const;
  for (const [settings, allowed] of cases) {
    save(settings);
    assert.equal(allowsCostReports(configDir), allowed, JSON.stringify(settings));
  }
});
