import assert from 'node:assert/strict';
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';
import { AGENT_MARK } from '../src/core/processes/markedPrograms.ts';
import { listProcesses } from '../src/core/processes/processTable.ts';
import type { CrewmateApp, Told } from './standins/appWithCrewmate.ts';
import { REAL_CLIENTS, RealClaude } from './standins/claude/realClaude.ts';
import { StandInClaude } from './standins/claude/standIn.ts';
import { type ModelAnswer, type ModelRequest, ModelServer } from './standins/modelServer.ts';
import { testFolder } from './standins/testCore.ts';

/** How many turns are broken off, at random moments. To look for rarer faults, `AMBROVEX_TEST_KILLS` asks for more. */
const KILLS = Number(process.env.AMBROVEX_TEST_KILLS ?? 3);
/** One for each kill, and a few for a client that dies of it a second time. */
const TRIES_MAX = 5;
const APP = join(import.meta.dirname, 'standins', 'appWithCrewmate.ts');

interface Backend {
  readonly name: string;
  readonly kind: CrewmateApp['backend'];
  /** Readies the data folder and answers what the app's environment holds. */
  readonly start: (
    t: TestContext,
    server: ModelServer,
    userDataDir: string,
  ) => Readonly<Record<string, string>>;
}

const clients = [
  { name: 'the stand-in client', start: (url: string) => new StandInClaude(url) },
  ...REAL_CLIENTS.map((executable) => ({
    name: executable,
    start: (url: string) => new RealClaude(executable, url),
  })),
];

const backends: readonly Backend[] = [
  {
    name: 'the in-process runtime',
    kind: 'pi',
    start: (_, { url }, userDataDir) => {
      const standin = {
        baseUrl: `${url}/v1`,
        apiKey: 'k',
        api: 'openai-completions',
        models: [{ id: 'm1' }],
      };
      writeFileSync(join(userDataDir, 'models.json'), JSON.stringify({ providers: { standin } }));
      return {};
    },
  },
  ...clients.map(
    ({ name, start }): Backend => ({
      name,
      kind: 'claude',
      start: (t, { url }) => {
        const client = start(url);
        t.after(() => client.remove());
        return client.env;
      },
    }),
  ),
];

/** The crewmate's owner: it sends a prompt again until it has its closing words, whoever was killed meanwhile. */
class Owner {
  readonly kills: string[] = [];
  /** How long the last turn took that came to its end. */
  turnMs = 0;
  readonly #setup: CrewmateApp;
  readonly #env: Readonly<Record<string, string>>;
  #app: ChildProcess | undefined;
  #token: string | undefined;

  constructor(setup: CrewmateApp, env: Readonly<Record<string, string>>) {
    this.#setup = setup;
    this.#env = env;
  }

  async ask(prompt: string, answer: string): Promise<void> {
    for (let tries = 0; (await this.#send(prompt)) !== answer; tries += 1) {
      assert(tries < TRIES_MAX, `${prompt} is never answered; ${this.kills.join(', ')} killed`);
    }
  }

  /** Kills the client, or the app where no client runs. */
  kill(victim: 'client' | 'app'): void {
    const isKilled = victim === 'client' && this.#killClient();
    if (!isKilled) this.#app?.kill('SIGKILL');
    this.kills.push(isKilled ? 'client' : 'app');
  }

  #killClient(): boolean {
    try {
      const [pid] = readdirSync(join(this.#setup.userDataDir, 'agent-programs'));
      return pid !== undefined && process.kill(Number(pid), 'SIGKILL');
    } catch {
      return false;
    }
  }

  async end(): Promise<void> {
    const app = this.#app;
    if (app === undefined || app.exitCode !== null || app.signalCode !== null) return;
    const ended = once(app, 'exit');
    app.disconnect();
    await ended;
  }

  async #send(prompt: string): Promise<string | undefined> {
    const app = this.#app ?? (await this.#start());
    const begun = performance.now();
    // One that was killed meanwhile says so by its exit.
    app?.send(prompt, () => {});
    const { said } = (app && (await this.#told(app))) ?? {};
    if (said !== undefined) this.turnMs = performance.now() - begun;
    return said;
  }

  async #start(): Promise<ChildProcess | undefined> {
    const app = fork(APP, [JSON.stringify({ ...this.#setup, resumeToken: this.#token })], {
      env: { ...process.env, ...this.#env },
    });
    this.#app = app;
    return (await this.#told(app)) && app;
  }

  /** Nothing when the app was killed first. */
  async #told(app: ChildProcess): Promise<Told | undefined> {
    const told = Promise.withResolvers<Told | undefined>();
    const lose = () => told.resolve(undefined);
    app.once('message', (message: Told) => told.resolve(message)).once('exit', lose);
    const answer = await told.promise;
    app.off('exit', lose);
    if (answer === undefined) this.#app = undefined;
    this.#token = answer?.token ?? this.#token;
    return answer;
  }
}

/** Each job is one command that notes its beginning and its end, unless the conversation shows that it ran. */
class JobGiver {
  readonly #tool: string;
  #commands = 0;
  #asked = 0;
  /** Requests that came while another was still served. */
  overlaps = 0;

  constructor(kind: CrewmateApp['backend']) {
    this.#tool = kind === 'pi' ? 'bash' : 'Bash';
  }

  readonly answer = async (request: ModelRequest): Promise<ModelAnswer> => {
    if (this.#asked > 0) this.overlaps += 1;
    this.#asked += 1;
    await Promise.race([wait(30), once(request.gone, 'abort')]);
    this.#asked -= 1;
    return this.#next(request.turns);
  };

  #next(turns: ModelRequest['turns']): ModelAnswer {
    const place = turns.findLastIndex(({ role, text }) => role === 'user' && askedIn(text));
    const job = askedIn(turns[place]?.text ?? '');
    if (job === undefined || job === LAST) return 'Aye.';
    if (turns.some(({ text }) => text.includes(`ran ${job}`))) return `Did ${job}`;
    this.#commands += 1;
    const note = (what: string) => `echo ${what} ${this.#commands} >> log`;
    // A finished command may leave something running, though not for longer than the app runs.
    const command = `sleep 600 & ${note('begin')}; sleep 0.3; ${note('end')}; echo "ran ${job}"`;
    return { calls: [{ name: this.#tool, args: { command } }] };
  }
}

const LAST = 'What did you do?';
const askedIn = (text: string) => text.match(/Job \d+\.|What did you do\?/g)?.at(-1);

/** The marks of all that runs for the crewmate. */
const runningFor = (owner: string) =>
  listProcesses(AGENT_MARK).flatMap(({ value }) => (value?.includes(owner) ? value : []));

/** Whether all that runs for the crewmate is one app's, a moment after the last one was killed. */
async function isOneRun(owner: string): Promise<boolean> {
  for (let looks = 0; looks < 100; looks += 1) {
    const runs = new Set(runningFor(owner).map((mark) => mark.split(':')[1]));
    if (runs.size <= 1) return true;
    await wait(100);
  }
  return false;
}

/** The commands that noted anything after a later one had begun. */
function ranOn(log: string): readonly string[] {
  const commands = log.match(/\d+/g)?.map(Number) ?? [];
  return commands.filter((command, place) => command < Math.max(0, ...commands.slice(0, place))).map(String);
}

for (const { name, kind, start } of backends) {
  const limit = { timeout: (KILLS + 2) * 60_000 };
  test(
    `turns that are killed at any moment run on nowhere and lose no word, on ${name}`,
    limit,
    async (t) => {
      const userDataDir = testFolder(t);
      const cwd = join(userDataDir, 'work');
      mkdirSync(cwd);
      const server = await ModelServer.start();
      const jobs = new JobGiver(kind);
      server.otherwise = jobs.answer;
      const id = randomUUID();
      const owner = new Owner({ userDataDir, cwd, owner: id, backend: kind }, start(t, server, userDataDir));
      t.after(async () => {
        await owner.end();
        await server.close();
      });
      await owner.ask('Job 0.', 'Did Job 0.');
      for (let turn = 1; turn <= KILLS; turn += 1) {
        const victim = kind === 'pi' || Math.random() < 0.5 ? 'app' : 'client';
        const killed = wait(Math.random() * owner.turnMs).then(() => owner.kill(victim));
        await owner.ask(`Job ${turn}.`, `Did Job ${turn}.`);
        await killed;
        assert(await isOneRun(id), `what an earlier app started goes on; ${owner.kills.join(', ')} killed`);
      }
      await owner.ask(LAST, 'Aye.');
      const told = `${owner.kills.join(', ')} killed`;
      const said =
        server.requests
          .at(-1)
          ?.turns.map(({ text }) => text)
          .join('\n') ?? '';
      for (let turn = 0; turn <= KILLS; turn += 1) {
        for (const words of [`Job ${turn}.`, `Did Job ${turn}.`]) {
          assert(said.includes(words), `${words} is gone; ${told}`);
        }
      }
      await owner.end();
      assert.equal(jobs.overlaps, 0, `two asked at once; ${told}`);
      assert.deepEqual(ranOn(readFileSync(join(cwd, 'log'), 'utf8')), [], told);
      assert.deepEqual(runningFor(id), []);
    },
  );
}
