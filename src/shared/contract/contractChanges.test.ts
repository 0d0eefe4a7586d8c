import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  CONTRACT_CHANGE_FILES,
  CONTRACT_CHANGES,
  contractChange,
  listsChange,
  protocolVersionOf,
  readContractChanges,
} from './contractChanges.ts';
import { VIEW_FLOOR } from './version.ts';

const folder = join(import.meta.dirname, 'changes');

test('the build lists the files of its folder, and its view floor is what its major says', () => {
  const files = readdirSync(folder).filter((file) => file !== 'README.md');
  assert.deepEqual([...CONTRACT_CHANGE_FILES].sort(), files.sort());
  const major = readFileSync(join(folder, `major-${CONTRACT_CHANGES.major}.md`), 'utf8');
  const said = major.match(/^Views: (keep|break)\.$/gm);
  assert.equal(said?.length, 1, 'a major says once whether older views go on');
  const isFloor = said?.[0] === 'Views: break.';
  assert.ok(isFloor ? VIEW_FLOOR === CONTRACT_CHANGES.major : VIEW_FLOOR < CONTRACT_CHANGES.major);
});

test('a folder allows its major and names the changes since', () => {
  const changes = readContractChanges(['major-13.md', 'plan-label-limits.md']);
  assert.equal(protocolVersionOf(changes), '13.0.0');
  assert.equal(contractChange('plan-label-limits', changes), 'plan-label-limits');
  assert.throws(
    () => contractChange('story-around', changes),
    /^Error: No contract change is named story-around$/,
  );
  assert.deepEqual(readContractChanges(['major-14.md']), { major: 14, names: [] });
  for (const [files, words] of [
    [['plan.md'], /no major file/],
    [['major-1.md', 'major-2.md'], /2 major files/],
    [['major-1.md', '10-2.md'], /10-2\.md/],
    [['major-1.md', 'Story_Around.md'], /Story_Around\.md/],
  ] as const) {
    assert.throws(() => readContractChanges(files), words);
  }
});

test('a peer speaks only the changes that it listed', () => {
  assert.ok(listsChange(['story-around'], 'story-around'));
  for (const listed of [[], null, undefined, ['plan']]) assert.ok(!listsChange(listed, 'story-around'));
});
