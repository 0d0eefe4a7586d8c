/*
 * Ends an app at different points between the start of one piece of work and its crewmate's
 * report, then starts it again on the same folder and checks that the work was done once. Each
 * entry of `deaths` becomes a test. Some apps die around a git step through `runUntil`; the others
 * are killed by the function that answers their models, which finds the process number in the
 * goal. That function serves both lives of the app, so its count of crewmate requests runs on
 * across the restart.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { appOnProject } from './standins/appOnProject.ts';
import { dyingGit, type Moment } from './standins/dyingGit.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { grokHere } from './standins/grokHere.ts';
import type { ModelAnswer, ModelRequest } from './standins/modelServer.ts';
import { passGrace } from './standins/passGrace.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { Vendors } from './standins/vendors.ts';

const projects = repositoriesFolder();
const runUntil = dyingGit(projects);
/** The process is ended by whoever answers its models. */
const BY_ANOTHER: Moment = ['DIE_BEFORE', 'no step'];
const REPORT = 'The greeting is mended.';

/**
 * An entry gives one of the two. Without `moment`, `BY_ANOTHER` is used; without `request`, the
 * count of requests never equals it and the model server kills nobody.
 */
interface Death {
  readonly name: string;
  readonly moment?: Moment;
  /** The crewmate's request during which the app dies. */
  readonly request?: number;
}

const deaths: readonly Death[] = [
  { name: 'before its copy is made', moment: ['DIE_BEFORE', ' worktree add '] },
  { name: 'with a copy that nobody has recorded', moment: ['DIE_AFTER', ' worktree add '] },
  { name: 'while its crewmate reads the brief', request: 1 },
  { name: 'after its crewmate has reported', request: 2 },
];

for (const { name, moment = BY_ANOTHER, request: deadly } of deaths) {
  test(`work whose app is killed ${name} is done once`, async (t) => {
    const { folder, server } = await grokHere(t);
    saveAccounts(folder, [{ id: 'Harbour', providerId: 'xai', key: 'key-harbour' }]);
    const project = repository(join(projects, name.replaceAll(' ', '-')), {
      'greeting.txt': 'Hello, wrold.\n',
    });
    const asked: ModelRequest[] = [];
    server.otherwise = (request): ModelAnswer => {
      // Whoever is offered this tool is not the crewmate, so its requests are answered without
      // being counted.
      if (request.tools.includes('spawn_crewmate')) return 'Aye.';
      asked.push(request);
      const said = request.turns.map(({ text }) => text).join('\n');
      // Equality matters: the goal still names the dead process after the restart. With `request:
      // 1` the first request kills, and the next one is number 2 and passes.
      if (asked.length === deadly) process.kill(Number(/Goal: (\d+)/.exec(said)?.[1]), 'SIGKILL');
      // The report call has been answered in this conversation, so the crewmate has nothing left
      // to do. Otherwise it would report again on every request.
      if (said.includes('Reported.')) return '';
      return { calls: [{ name: 'report', args: { text: REPORT, finished: true } }] };
    };
    await runUntil(startingApp(folder, project), moment);
    passGrace(folder);

    const vendors = await Vendors.start(t);
    vendors.accounts.set('key-harbour', { left: [90] });
    const home = await TalkingHome.start(folder);
    t.after(() => home.core.dispose());
    const { tasks } = home.core.services;
    const [task = assert.fail(), ...others] = tasks.list().filter(({ kind }) => kind === 'work');
    await home.until(() => tasks.get(task.id)?.activity === 'idle');
    assert.deepEqual(others, []);
    // One line for the project itself and one for the copy. A copy forgotten by the first app
    // would make a third.
    assert.equal(git(project, 'worktree', 'list').split('\n').length, 2);
    const reports = tasks.timeline(task.id).filter(({ kind }) => kind === 'report');
    assert.deepEqual(
      reports.map(({ text }) => text),
      [REPORT],
    );
    const isTold = ({ tools, turns }: ModelRequest) =>
      tools.includes('spawn_crewmate') && turns.some(({ text }) => text.includes(REPORT));
    await home.until(() => server.requests.some(isTold));
    const served = asked.at(-1)?.turns.findLast(({ role }) => role === 'user')?.text ?? '';
    // Only a death during a request leaves a broken turn to speak of. After a death at a git step
    // the crewmate simply gets its brief.
    assert.equal(served.startsWith('The app restarted while a turn was reading'), deadly !== undefined);
    // Two pieces mean that the goal stands there exactly once: the brief was neither lost nor
    // repeated.
    assert.equal(served.split('Goal: ').length, 2);
  });
}

/** The app with one piece of work to start, whose goal names the process. */
function startingApp(folder: string, project: string): string {
  // This text runs inside the app, so `process.pid` is the app's own number and not that of the
  // test.
  return appOnProject(
    folder,
    project,
    `const intent = { goal: String(process.pid), userWords: '' };
    const { intake } = services.supervisor.members;
    await intake.commission({ title: 'Mend the greeting', intent, repoId: repo.id });`,
  );
}
