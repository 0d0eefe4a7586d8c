/*
 * Checks joining a home by link, the lock on the work folder, and the wording of the lines. The
 * first test goes through one story on a single folder, from refused links to a second join, so
 * its steps build on each other and can't be reordered. The second writes lock files by hand to
 * act out runs that are gone. The third needs no folder, as it only compares text.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { linkedHome } from '../../../test/standins/linkedDevice.ts';
import { testFolder } from '../../../test/standins/testCore.ts';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { JoinedHome } from '../connection/joinedHome.ts';
import { helperWords } from './helperWords.ts';
import { joinHome } from './joinHome.ts';
import { holdWorkFolder, lockHolder } from './runLock.ts';
import { workFolder } from './workFolder.ts';

test('a link joins once the person has said yes, and whatever speaks against it changes nothing', async (t) => {
  const linked = await linkedHome(t);
  const dir = join(testFolder(t), 'work');
  const asked: string[] = [];
  const said: string[] = [];
  // The underscore keeps it apart from `join` of node:path. Every call shares one folder and the
  // lists `asked` and `said`, so later checks see what earlier calls left there.
  const join_ = (text: string, answer = 'yes') =>
    joinHome({
      ...{ text, dir, computer: 'Builder', now: () => 5, cleanUp: async () => [] },
      user: { name: 'builder', uid: 1_234 },
      io: {
        say: (lines) => void said.push(...lines),
        ask: async (lines) => {
          asked.push(...lines);
          return answer;
        },
      },
    });
  const invite = async (kind: 'mac' | 'view' | 'work') => {
    const { link } = linked.devices.invite({ kind });
    await linked.home.settled();
    return link;
  };
  // This one link serves for the unreachable case, the declined join and the one that succeeds.
  // The last of these also shows that saying no doesn't use a link up.
  const link = await invite('work');
  // The unreachable case swaps the port at the end of the link, where %3A is an encoded colon:
  // "%3A4321" would become "%3A9".
  const outcomes: readonly (readonly [text: string, reason: string])[] = [
    ['hello', 'not-a-link'],
    [await invite('view'), 'view-link'],
    // Nobody answers there.
    [link.replace(/%3A\d+$/, '%3A9'), 'unreachable'],
  ];
  for (const [text, reason] of outcomes) {
    const outcome = await join_(text);
    assert.deepEqual([outcome.ok, 'reason' in outcome && outcome.reason], [false, reason]);
  }
  // Links that fail must do so before the person is asked anything and before the folder is made.
  assert.deepEqual([asked, existsSync(dir)], [[], false]);
  assert.deepEqual(await join_(link, 'no'), { ok: false, reason: 'declined' });
  assert.equal(new JoinedHome(dir).read(), null);

  const joined = await join_(link);
  assert(joined.ok && joined.name === 'Studio' && !joined.again);
  // `assert.fail` never returns, so a home that wasn't kept ends the test here instead of at the
  // destructuring. The 5 comes from the `now` handed to `joinHome`.
  const { name, joinedAt } = new JoinedHome(dir).read() ?? assert.fail();
  assert.deepEqual([name, joinedAt], ['Studio', 5]);
  // The line about the join is the last but one, as one more line follows it. "Builder" has its
  // capital although the user is given as "builder", since the home runs on this same computer.
  assert.match(said.at(-2) ?? '', /^Joined\. Builder runs work for Ambrovex on this computer now\.$/);
  const again = await join_(await invite('work'));
  assert(again.ok && again.again);
  // Holding the lock plays a run that is under way, so even a fresh link is turned down. It is let
  // go before the folder is listed, or the lock file would be there beside home.json.
  const lock = holdWorkFolder(workFolder(dir).lock);
  assert.deepEqual(await join_(await invite('work')), { ok: false, reason: 'busy' });
  lock?.();
  assert.deepEqual(readdirSync(dir), ['home.json']);
});

test('a work folder is held by one run, and by none that is gone, whoever has its number now', (t) => {
  const { lock } = workFolder(testFolder(t));
  const letGo = holdWorkFolder(lock);
  assert.equal(lockHolder(lock), process.pid);
  // The same process is refused as well: a lock that is held isn't given out twice, even to its
  // holder.
  assert.equal(holdWorkFolder(lock), undefined);
  letGo?.();
  assert.equal(existsSync(lock), false);
  makeOwnerOnlyFolder(dirname(lock));
  // Stands for a run that is gone: no process is expected to have so high a number.
  writeFileSync(lock, '999999999\n');
  holdWorkFolder(lock)?.();
  // The power went, and this very process got the number.
  writeFileSync(lock, `${process.pid}\n`);
  // Sets the file's times to one second after the start of 1970, long before this process began.
  // The number in the file matches, yet the lock is too old to be its own, so it counts as held by
  // nobody.
  utimesSync(lock, 1, 1);
  assert.equal(lockHolder(lock), undefined);
  const second = holdWorkFolder(lock);
  assert(second);
  second();
  // Letting go removes the lock file, also when it was taken over from a run that is gone.
  assert.deepEqual(readdirSync(dirname(lock)), []);
});

test('the lines name the home as its person knows it', () => {
  const away = { thisMac: false, host: '192.168.1.20' };
  const here = { thisMac: true, host: '127.0.0.1' };
  const { joined, outOfReach, quit, expired } = helperWords;
  // Only the first line of each answer is compared, so the 'failed' case passes whatever its
  // further lines say.
  const lines: readonly (readonly [said: readonly string[], first: string])[] = [
    [joined(away, 'MacBook Pro', 'builder', 'none'), 'Joined. This computer runs work for MacBook Pro now.'],
    [
      joined(away, null, 'builder', 'none'),
      'Joined. This computer runs work for the computer at 192.168.1.20 now.',
    ],
    [joined(here, null, 'builder', 'failed'), 'Joined. Builder runs work for Ambrovex on this computer now.'],
    [outOfReach(away, 'MacBook Pro'), 'MacBook Pro is out of reach. This computer keeps trying.'],
    [quit(here, 'MacBook Pro'), 'Ambrovex on this computer quit. This computer keeps trying.'],
    [expired(here), 'That command expired. It lasts ten minutes; make a new one on this computer.'],
  ];
  for (const [said, first] of lines) assert.equal(said[0], first);
  // The hint about control adds a second line for a home elsewhere, but none for a home on this
  // computer, where `joined` returns before it looks at that flag.
  assert.equal(joined(away, 'X', 'b', 'none', true).length, 2);
  assert.equal(joined(here, 'X', 'b', 'none', true).length, 1);
});
