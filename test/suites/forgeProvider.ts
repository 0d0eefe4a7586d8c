import assert from 'node:assert/strict';
import { describe, type TestContext, test } from 'node:test';
import { ForgeMergeUnconfirmed, ForgeWriteError } from '../../src/core/forge/failures.ts';
import type { Forge } from '../../src/core/forge/forge.ts';
import { git } from '../standins/gitRepos.ts';
import type { HostedRepository } from '../standins/hosts/hostedRepository.ts';
import type { LoopbackHost } from '../standins/hosts/loopbackHost.ts';

export interface ProviderWorld<Project extends HostedRepository<Project>> {
  readonly host: LoopbackHost<Project>;
  readonly project: Project;
  /** Of somebody who may push to the project. */
  readonly forge: Forge;
}

const BRANCH = 'zw/task-1';
const CHANGE = { branch: BRANCH, title: 'Say hello', body: 'It greets, in a story.' };
/**
 * The lookahead keeps "/merge_requests/1" from matching, because an underscore follows "merge",
 * while "/merge_requests/1/merge" and "/pulls/1/merge" do match.
 */
const MERGE_REQUEST = /^(?:PUT|POST) .*\/merge(?!\w)/;

/** What everybody who merges and describes changes relies on, whichever host has the project. */
export function testForgeProvider<Project extends HostedRepository<Project>>(
  name: string,
  start: (t: TestContext) => Promise<ProviderWorld<Project>>,
): void {
  /** A change that is open on the host. */
  const opened = async (t: TestContext) => {
    const world = await start(t);
    const head = world.project.push(BRANCH, { 'page.html': 'hello' });
    const change = await world.forge.openChange(CHANGE);
    // Counts main along first parents. It stands at 1 before a merge, so a squash brings it to 2.
    const commits = () => Number(git(world.project.dir, 'rev-list', '--count', '--first-parent', 'main'));
    return { ...world, head, change, commits, number: change.number ?? 0 };
  };

  describe(`${name} as every code host`, () => {
    test('a change is found by its own branch, and squashed with its plain summary', async (t) => {
      const { host, project, forge, head, change, commits, number } = await opened(t);
      // The number and the address are the host's own choice, so they are set apart before the
      // rest is compared exactly.
      const { number: _, url, ...told } = change;
      assert.deepEqual(told, { ...CHANGE, base: 'main', headSha: head, draft: false });
      assert.match(url ?? '', /^https:/);
      // A fork with a branch of the same name has an open change too. Looking up by branch name
      // alone could return that one.
      const stranger = host.make('eve/web', {}, project);
      stranger.push(BRANCH, { 'page.html': 'not yours' });
      const from = { login: 'eve', from: stranger, branch: BRANCH, base: 'main' };
      project.open({ ...from, title: 'Look', body: '', draft: false });
      assert.deepEqual(await forge.changeFor(BRANCH), change);

      const plain = { ...change, squashMessage: 'The page greets now.' };
      const put = await forge.putIn(plain, head, 'squash');
      const sha = project.tip('main');
      assert.equal('sha' in put && put.sha, sha);
      const words = git(project.dir, 'log', '--format=%B', 'main');
      assert.match(words, /^Say hello\n\nThe page greets now\.$/m);
      assert.doesNotMatch(words, /in a story/);
      assert.equal(commits(), 2);
      const { state, merged, mergedSha } = await forge.pull(number);
      assert.deepEqual({ state, merged, mergedSha }, { state: 'closed', merged: true, mergedSha: sha });
      assert.equal(await forge.changeFor(BRANCH), null);
    });

    test('only the approved version is merged, in a way that was read, after the last check', async (t) => {
      const { host, project, forge, head, change, commits, number } = await opened(t);
      const merges = () => host.requests.filter(({ asked }) => MERGE_REQUEST.test(asked)).length;
      await assert.rejects(forge.putIn(change, head, undefined), { failure: 'refused', beforeSend: true });
      // The fourth argument is a check that runs before the merge leaves: when it throws, its own
      // error comes through and the host sees no merge request.
      const takenBack = () => {
        throw new Error('taken back');
      };
      await assert.rejects(forge.putIn(change, head, 'squash', takenBack), { message: 'taken back' });
      assert.equal(merges(), 0);
      // The push moves the branch past the head that was approved, so the same call must now be
      // refused and the change stay open.
      project.push(BRANCH, { 'page.html': 'hello again' });
      await assert.rejects(forge.putIn(change, head, 'squash'), { failure: 'refused' });
      assert.deepEqual([commits(), (await forge.pull(number)).state], [1, 'open']);
    });

    test('a merge whose answer is lost is made once, and read back', async (t) => {
      const { host, project, forge, head, change, commits, number } = await opened(t);
      // The host does the merge and then gives no answer, so the forge can't tell from the reply
      // whether it happened.
      host.meet(MERGE_REQUEST, (carryOut) => {
        carryOut();
        return undefined;
      });
      await assert.rejects(forge.putIn(change, head, 'squash'), ForgeMergeUnconfirmed);
      // Two commits mean one merge: a second attempt after the lost answer would have to show here
      // or as an error of another kind.
      assert.equal(commits(), 2);
      assert.equal((await forge.pull(number)).mergedSha, project.tip('main'));
    });

    test('a description is replaced only over what was last read', async (t) => {
      const { project, forge, change, number } = await opened(t);
      // This is the host's own record, so setting a field on it plays somebody who edits the
      // change on the host.
      const [pull] = project.pulls;
      assert.ok(pull);
      const refused = async (read: typeof change, title?: string) => {
        const error = await forge.updateChangeBody(read, 'No.', title).catch((failed: unknown) => failed);
        assert.ok(error instanceof ForgeWriteError, String(error));
        assert.deepEqual([error.outcome, error.failure], ['failed', 'refused']);
      };
      await forge.updateChangeBody(change, 'It greets everybody.');
      assert.deepEqual([pull.body, pull.title], ['It greets everybody.', 'Say hello']);
      // The change still carries the first body, which the update above has replaced.
      await refused(change);
      const now = { ...change, body: 'It greets everybody.' };
      pull.title = 'Say hello, by hand';
      await refused(now, 'Say more');
      const retitled = { ...now, title: pull.title };
      await forge.updateChangeBody(retitled, 'It greets all.', 'Greet');
      assert.deepEqual([pull.body, pull.title], ['It greets all.', 'Greet']);
      project.push(BRANCH, { 'page.html': 'hello again' });
      // Body and title match the host again, so only the older head can cause this refusal.
      await refused({ ...retitled, body: 'It greets all.', title: 'Greet' });
      const moved = await forge.changeFor(BRANCH);
      assert.ok(moved);
      await forge.close(moved, 'Another way was found.');
      // The closing words must not land in the description.
      assert.deepEqual([(await forge.pull(number)).state, pull.body], ['closed', 'It greets all.']);
      await refused(moved);
    });
  });
}
