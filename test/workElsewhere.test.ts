/*
 * Puts a task on another computer and asks for everything that would need its working copy here.
 * Each request must be refused with the same explanation, whether it comes through a crewmate's
 * tool or a service of the core. The captain's own folder holds files and a branch with the very
 * names asked for, so a request that fell back on it would find something and give itself away.
 * The folder's state is taken before and compared at the end, after a discard that does go
 * through.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { assignReview } from '../src/core/crew/reports/review.ts';
import { knowledgeTools } from '../src/core/crew/spec/knowledge.ts';
import { crewmateToolsFor } from '../src/core/crew/spec/toolHooks.ts';
import { errorWords } from '../src/shared/common/errorWords.ts';
import { commit, git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { testCore, testFolder } from './standins/testCore.ts';

const projects = repositoriesFolder();

test("what asks for work on another computer hears so, and never takes the captain's own folder for it", async (t) => {
  const { services } = await testCore(t);
  const { tasks, repoRegistry, settling, supervisor, taskCopies, workspace, knowledge } = services;
  const path = repository(join(projects, 'shop'), { 'shot.png': 'a', 'notes.md': 'Open at nine.' });
  git(path, 'branch', 'zw/away');
  // A commit of the captain's own, made after the branch, so the folder's head and zw/away differ.
  commit(path, { own: 'of the captain' }, 'Theirs');
  const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
  await repoRegistry.configure(repo.id, { delivery: 'local-only' });
  tasks.create({
    id: 'away',
    title: 'Sell lamps',
    prompt: '',
    repoId: repo.id,
  });
  tasks.starts.claimForDispatch('away');
  const on = { accountId: null, assignee: 'crewmate 1', branch: 'zw/away', elsewhere: true };
  // The repository folder is the captain's, and there is no worktree path: just the situation in
  // which one could be taken for the other.
  tasks.starts.dispatch('away', { repoDir: path, worktreeDir: '', ...on });
  tasks.placement.setDevice('away', 'laptop');
  const task = tasks.graph.mustResolve('away');
  // Files, ignored ones included, then branches and other refs, then the movements of HEAD. Even a
  // checkout that was undone again would leave its trace in the last.
  const standing = () => [
    git(path, 'status', '--porcelain', '--ignored'),
    git(path, 'for-each-ref'),
    git(path, 'reflog'),
  ];
  const before = standing();

  const tools = crewmateToolsFor(task, [
    () => ({
      onCard: () => assert.fail('The card names a file that nobody read'),
      picturesDir: testFolder(t),
    }),
    () => knowledgeTools(task, knowledge),
  ]);
  // A signal made of no others never aborts, so a tool can't end early for that reason. An unknown
  // tool gives undefined, which fails the match below.
  const use = async (name: string, args: object) =>
    (await tools.find((tool) => tool.name === name)?.run(args, AbortSignal.any([])))?.text;
  const source = { kind: 'file', path: 'notes.md' };
  const entry = {
    action: 'publish',
    kind: 'finding',
    basis: 'a look',
    request_id: 'r1',
    title: 'Hours',
    text: 'Open at nine.',
    sources: [source],
  };
  const story = { title: 'feat: sell', why: ['So.'], whatChanged: ['So.'], noPicture: 'None.' };
  const shown = { id: 'c', title: 'Look', body: '<img src="shot.png" alt="A shop">', actions: [] };
  const { settles, doneCloses, drops, publishing, changes } = settling;
  // Functions, not promises, so each request starts only when the loop reaches it and none
  // overlap. The names serve as messages when a match fails.
  const asks: Readonly<Record<string, () => Promise<unknown>>> = {
    'a card with a picture': () => use('emit_card', shown),
    'a cited file': () => use('record_knowledge', entry),
    'a file for a release': () => taskCopies.takeFile(task, 'shot.png'),
    'a review': () => assignReview({ taskCopies, workspace }, task),
    'the story of a change': () => publishing.preparePresentation('away', story),
    'the version of a merge card': () => changes.committedHead('away'),
    'a validation': () => supervisor.members.reports.consumeValidationEffect('away', 'effect'),
    'a landing': () => settles.settleTask('away', 'land', { actor: 'captain' }),
    'a close as finished': () => doneCloses.close('away', { why: 'finished', evidence: 'So it says.' }),
    'a drop': () => drops.drop('away', { actor: 'steerwright' }),
  };
  for (const [what, ask] of Object.entries(asks)) {
    // Some may refuse by an answer and others by throwing, so both are turned into text. An
    // undefined answer becomes an empty string, which can't match.
    const answer = await ask().then((given) => JSON.stringify(given) ?? '', errorWords);
    assert.match(answer, /working copy.* lies on another computer, and can't be reached from here/, what);
  }
  // Neither the landing, the close nor the drop may have ended the task on its way to refusing.
  assert.equal(tasks.get('away')?.status, 'active');

  // A confirmed discard is the way out that still works, and the timeline must say where the copy
  // was left.
  assert((await settles.settleTask('away', 'discard', { confirm: true })).ok);
  assert.match(
    tasks
      .timeline('away')
      .map(({ text }) => text)
      .join('\n'),
    /it lies on another computer/,
  );
  // Compared last, so that the discard is covered as well as the refusals.
  assert.deepEqual(standing(), before);
});
