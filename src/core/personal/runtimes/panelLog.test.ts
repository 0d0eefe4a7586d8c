/*
 * Writes through a real PanelLog into a test folder under a fixed clock, then reads back the
 * lines, the file's mode and what was moved aside.
 */
import assert from 'node:assert/strict';
import { readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { testFolder } from '../../../../test/standins/testCore.ts';
import { PANEL_LOG_MAX_BYTES, PanelLog, panelLogAside } from './panelLog.ts';

test('the log of panels says whose each line is, and never grows without end', async (t) => {
  const path = join(testFolder(t), 'panels.log');
  const log = new PanelLog(path, () => Date.UTC(2026, 0, 2));
  log.line('clock', 'first\npersonal bank: forged');
  await log.written();
  const at = '2026-01-02T00:00:00.000Z personal clock:';
  assert.equal(readFileSync(path, 'utf8'), `${at} first\n${at} personal bank: forged\n`);
  assert.equal(statSync(path).mode & 0o777, 0o600);

  // The size is looked at before an append, so this line still joins the first ones, and only the
  // next write moves them all aside.
  log.line('clock', 'x'.repeat(PANEL_LOG_MAX_BYTES));
  await log.written();
  log.line('clock', 'newest');
  await log.written();
  assert.equal(readFileSync(path, 'utf8'), `${at} newest\n`);
  assert.match(readFileSync(panelLogAside(path), 'utf8'), /first/);
});
