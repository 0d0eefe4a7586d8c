/*
 * Plays one whole task through, from the captain's words to a finished card, with scripted answers
 * in place of a language model. The loop makes the same journey a test for either runtime, which
 * differ in how they ready an account, name the app's tools and start a background command.
 * Control passes through `server.otherwise`, which answers a model request with the steerwright's
 * or the crewmate's script, while shell commands, git and a browser do the work. The test body
 * waits on conditions, presses the captain's choice and lets the crewmate's command end by writing
 * a file.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { makePages } from '../scripts/pages.ts';
import { answersAt } from '../src/core/browser/starts/localPort.ts';
import { CLAUDE_PROVIDER_ID } from '../src/shared/providers.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { freePort } from './standins/freePort.ts';
import { git, repositoriesFolder, repository } from './standins/gitRepos.ts';
import { grokHere } from './standins/grokHere.ts';
import type { ModelAnswer, ModelRequest, ModelServer } from './standins/modelServer.ts';
import { outsideMcp } from './standins/outsideMcp.ts';
import { saveAccounts } from './standins/savedAccounts.ts';
import { TalkingHome } from './standins/talkingHome.ts';
import { unnamedPlaces } from './standins/unnamedPlaces.ts';
import { Vendors } from './standins/vendors.ts';

const projects = repositoriesFolder();
const DEVELOPMENT_SERVER = fileURLToPath(new URL('../node_modules/.bin/esbuild', import.meta.url));
/**
 * The thanks come 300 ms after the press, so the `wait` step has something to wait for. The terms
 * link opens a second page, which `closepage 2` then closes.
 */
const SHOP = `<title>Shop</title>
<form onsubmit="event.preventDefault(); setTimeout(() => thanks.append('Thanks, ', this.who.value), 300)">
<label>Name <input name="who"></label><button>Buy</button></form>
<p id="thanks"></p><a href="/terms.html" target="_blank">Terms</a>`;

/** How a crewmate uses what the captain connected. */
const NOTE = `ambrovex-integrations-axi call Notes write '{"text":"mended"}' --reason 'So that you know.' >> tried.txt`;

/** How a crewmate tries a page in its browser, with what it was told in a file. */
function tryPage(port: number): string {
  const serve = `${DEVELOPMENT_SERVER} --servedir=. --serve=127.0.0.1:${port}`;
  const steps = [
    `open http://localhost:${port}/ --start '${serve}' --within 60`,
    ...['fill @g1:e1 Ann', 'click @g1:e2', 'wait Thanks, Ann', 'screenshot bought', 'click @g1:e3'],
    ...['closepage 2', 'stop'],
  ];
  // Joined with `;`, so a step that fails doesn't keep the later ones from running, and the file
  // shows how far things got.
  return steps.map((step) => `ambrovex-browser-axi ${step} >> tried.txt`).join('; ');
}
const MODELS = ['claude-opus-5-5', 'claude-sonnet-5-5', 'claude-haiku-5-5'];

/**
 * What differs between the two ways to run a crewmate; the journey itself knows no more of a
 * runtime than this.
 */
interface Runtime {
  readonly name: string;
  /** How its models know the app's tools. */
  readonly tool: (name: string) => string;
  /** A shell command that the crewmate doesn't wait for. */
  readonly inBackground: (command: string) => ModelAnswer;
  /** Readies the account that everybody works on. */
  readonly start: (t: TestContext, folder: string, server: ModelServer) => Promise<TalkingHome>;
}

const runtimes: readonly Runtime[] = [
  {
    name: 'in process',
    tool: (name) => name,
    inBackground: (command) => ({ calls: [{ name: 'bash', args: { command, background: true } }] }),
    start: async (t, folder) => {
      const vendors = await Vendors.start(t);
      vendors.accounts.set('key-harbour', { left: [90] });
      saveAccounts(folder, [{ id: 'Harbour', providerId: 'xai', key: 'key-harbour' }]);
      const home = await TalkingHome.start(folder);
      // Waits until the account's models are known, as the work needs one to begin.
      await home.until(() => home.core.services.accounts.modelsOf('Harbour').length > 0);
      return home;
    },
  },
  {
    name: "in the person's Claude Code",
    tool: (name) => `mcp__ambrovex__${name}`,
    inBackground: (command) => ({ calls: [{ name: 'Bash', args: { command, run_in_background: true } }] }),
    start: async (t, folder, server) => {
      const models = MODELS.map((value) => ({ value, displayName: value }));
      const client = new StandInClaude(server.url, { models });
      Object.assign(process.env, client.env);
      t.after(() => client.remove());
      const home = await TalkingHome.start(folder);
      await home.core.dispatch('amx:accounts:add', [CLAUDE_PROVIDER_ID, 'oauth', { signInId: 'window-1' }]);
      return home;
    },
  },
];

for (const { name, tool, inBackground, start } of runtimes) {
  test(`an ask becomes a change on a branch of its own, and its result a card (${name})`, async (t) => {
    const { folder, server } = await grokHere(t);
    const home = await start(t, folder, server);
    t.after(() => home.core.dispose());
    const { tasks, repoRegistry, supervisor } = home.core.services;
    // The folder is named after the runtime, so the two runs don't share a repository: `in
    // process` becomes `in-process`.
    const path = repository(join(projects, name.replace(/\W+/g, '-')), {
      ...{ 'greeting.txt': 'Hello, wrold.\n', '.gitignore': 'tried.txt\n' },
      ...{ 'index.html': SHOP, 'terms.html': '<title>Terms</title><h1>Our terms</h1>' },
    });
    const [port] = await Promise.all([freePort(), makePages()]);
    const { repo } = await repoRegistry.setup({ kind: 'adopt', path });
    const notes = await outsideMcp(t);
    await home.core.dispatch('amx:integrations:add', [{ name: 'Notes', runs: notes.url }]);
    const call = (toolName: string, args: Readonly<Record<string, unknown>>): ModelAnswer => ({
      calls: [{ name: tool(toolName), args }],
    });
    const crewSaw: string[] = [];
    /** Then nobody may put another account in its place. */
    const isAccountAtWork = () =>
      supervisor.members.sessions.accountHasActiveTurns(tasks.listActive()[0]?.accountId ?? '');
    // The crewmate's script, steered by what it was last shown. The first request starts the long
    // command; the text `checked`, which that command prints at its end, brings the report; the
    // answer to the report lets the turn end.
    const crewmate = async ({ turns }: ModelRequest): Promise<ModelAnswer> => {
      const last = turns.at(-1) ?? { role: 'user', text: '' };
      crewSaw.push(last.text);
      if (crewSaw.length === 1) {
        assert.equal(isAccountAtWork(), true);
        // The captain speaks while the crewmate's first command is about to run.
        await home.say('Tell it to keep the comma.');
        // The `while` loop keeps the command alive until a file named `done` appears, so the
        // captain can choose about the note with the job still running. `tried.txt` is ignored by
        // git and stays out of the commit.
        const check = `sed -i s/wrold/world/ greeting.txt; git commit -qam 'Mend the greeting'; ${NOTE}; ${tryPage(port)}; while [ ! -e done ]; do sleep 0.1; done; echo checked`;
        return inBackground(check);
      }
      if (/checked/.test(last.text)) {
        return call('report', { text: 'The greeting is mended and checked.', finished: true });
      }
      return /Reported/.test(last.text) ? '' : 'The check runs.';
    };
    // The order of the branches matters. Tool results come first, or the steerwright would answer
    // its own calls with more calls. The finished report comes before the steering branch, because
    // the task is still active then and would be steered again.
    const steerwright = ({ turns }: ModelRequest): ModelAnswer => {
      const last = turns.at(-1) ?? { role: 'user', text: '' };
      const [task] = tasks.listActive();
      if (last.role === 'tool' || last.text.includes('Written.')) return 'Aye.';
      if (last.text.includes('is mended and checked')) {
        const body = '<p>The greeting reads “Hello, world.”</p>';
        return call('emit_card', { title: 'The greeting is mended', body, actions: [] });
      }
      if (task) return call('steer_crewmate', { task_id: task.id, message: 'Keep the comma.' });
      const ask = { goal: 'greeting.txt says world', user_words: 'Mend the greeting.', repo_id: repo.id };
      return call('spawn_crewmate', { title: 'Mend the greeting', ...ask });
    };
    // Both speak to one server; being offered the tool that spawns crewmates is what marks a
    // request as the steerwright's.
    server.otherwise = (request) =>
      request.tools.includes(tool('spawn_crewmate')) ? steerwright(request) : crewmate(request);

    await home.say('Mend the greeting.');
    // A second request shows that the command was started, and idle shows that the turn ended
    // while it runs on.
    await home.until(() => crewSaw.length > 1 && tasks.listActive()[0]?.activity === 'idle');
    const [task = assert.fail()] = tasks.listActive();
    const asking = () => home.cards.find(({ id }) => id === `card-integration-${task.id}`);
    await home.until(() => asking() !== undefined);
    assert.match(asking()?.body ?? '', /So that you know\./);
    assert.deepEqual(notes.calls, [], 'the captain is asked first');
    const once = asking()?.actions.find(({ label }) => label === 'Only this time');
    await home.press(`card-integration-${task.id}`, once?.id ?? '');
    await home.until(() => tasks.get(task.id)?.delivery?.writeAsks?.[0]?.outcome?.kind === 'answered');
    assert.deepEqual(notes.calls, [{ tool: 'write', input: { text: 'mended' } }]);
    // Ends the loop in the crewmate's command, which then prints `checked`.
    writeFileSync(join(task.worktreeDir, 'done'), '');
    await home.until(() => home.cards.some(({ title }) => title === 'The greeting is mended'));
    await home.until(() => tasks.get(task.id)?.activity === 'idle');
    assert.equal(git(path, 'show', `${task.branch}:greeting.txt`), 'Hello, world.');
    assert.equal(git(path, 'log', '-1', '--format=%an', task.branch), 'Captain');
    assert(crewSaw.join('\n').includes('Keep the comma.'));
    const tried = readFileSync(join(task.worktreeDir, 'tried.txt'), 'utf8');
    assert.match(tried, /It waits as ask/);
    assert.match(
      tried,
      /Found "Thanks, Ann" on line 4[\s\S]*heading "Our terms"[\s\S]*did: Stopped this task's browser/,
    );
    // The path comes from the log and is looked up on disk, so a picture that was announced but
    // not saved fails here.
    assert(existsSync(/^picture: (.*bought\.png)$/m.exec(tried)?.[1] ?? ''), tried);
    // The page's program ends with its browser.
    while (await answersAt({ host: 'localhost', port })) await nextTurn();
    assert.deepEqual(unnamedPlaces(folder), []);
    const reports = tasks
      .timeline(task.id)
      .filter(({ kind, text }) => kind === 'report' && /checked/.test(text));
    // The report's own words contain `checked` too, so a second round of reporting would show up
    // in this count.
    assert.equal(reports.length, 1);
    assert.deepEqual([supervisor.members.live.size, isAccountAtWork()], [1, false]);
  });
}
