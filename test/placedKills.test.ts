import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import type { SessionSpec } from '../src/core/session/contract.ts';
import { RESTART_REPLAY_NOTE } from '../src/core/wakes/renderWake.ts';
import { serveModels } from './standins/crewHome.ts';
import { CrewSession, CrewSessionFactory, settled } from './standins/crewSession.ts';
import { repositoriesFolder, repository } from './standins/gitRepos.ts';
import { LAPTOP, PlacedCrew } from './standins/placedCrew.ts';
import { randomFrom } from './standins/randomTasks.ts';

const folder = repositoriesFolder();
/** How often something is cut, at random moments. To look for rarer faults, `AMBROVEX_TEST_KILLS` asks for more. */
const CUTS = Number(process.env.AMBROVEX_TEST_KILLS ?? 40);

type Cut = 'home' | 'work' | 'line';
/** However few cuts there are, each program is restarted among them. */
const ROUND: readonly Cut[] = ['home', ...Array<Cut>(3).fill('work'), ...Array<Cut>(16).fill('line')];

/** What the crewmate did and was told, whichever of its conversations that was in. */
const model = { prompts: [] as string[], spent: 0, calls: 0, answered: new Set<string>() };

/** What it calls in turn, with words by which the home's record is looked through afterwards. */
const CALLS: readonly ((name: string) => readonly [tool: string, args: object])[] = [
  (text) => ['note_progress', { text }],
  (text) => ['report', { text }],
  (title) => ['file_followup', { title, goal: 'Mend it.', why: 'It broke.' }],
  (title) => ['emit_card', { title, body: '<p>Look.</p>' }],
];

/** A crewmate that spends something, makes one call home, and ends its turn. */
class BusySession extends CrewSession {
  override prompt(text: string): Promise<void> {
    model.prompts.push(text);
    const ended = super.prompt(text);
    void this.#work();
    return ended;
  }

  override async steer(text: string): Promise<void> {
    model.prompts.push(text);
  }

  async #work(): Promise<void> {
    const taskId = this.spec.owner;
    const usage = { input: 1, output: 1, cost: 0.01 };
    model.calls += 1;
    const name = `Call ${model.calls}.`;
    const [called = '', args] = CALLS[model.calls % CALLS.length]?.(name) ?? [];
    this.emit({ type: 'request_started' }, { type: 'assistant_delta', taskId, text: 'Hm.' });
    await settled();
    const tool = this.spec.tools.find((one) => one.name === called);
    await tool?.run({ ...args }, new AbortController().signal).then(
      () => model.answered.add(name),
      () => {},
    );
    if (!this.isStreaming()) return;
    model.spent += 1;
    this.emit({ type: 'turn_end', taskId, usage }, { type: 'turn_closed', text: 'So far.' });
    await this.settle();
  }
}

function mixedRound(random: () => number): readonly Cut[] {
  const places = ROUND.map((cut) => ({ cut, place: random() }));
  return places.toSorted((one, other) => one.place - other.place).map(({ cut }) => cut);
}

class BusyFactory extends CrewSessionFactory {
  override async open(spec: SessionSpec): Promise<CrewSession> {
    const session = new BusySession(spec, String(this.opened.length + 1));
    this.opened.push(session);
    return session;
  }
}

test('whatever is cut or restarted, each word is read, and each call and cost counts once', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const seed = Number(process.env.SEED) || Math.floor(Math.random() * 2 ** 31);
  t.diagnostic(`seed ${seed}`);
  const random = randomFrom(seed);
  const crew = new PlacedCrew(t);
  serveModels(crew.homeFolder, { url: 'http://127.0.0.1:9' });
  await crew.startHome();
  await crew.startSessions(new BusyFactory());
  crew.link.join();
  const services = () => crew.home.core.services;
  const project = repository(join(folder, 'shop'));
  const { repo } = await services().repoRegistry.setup({ kind: 'adopt', path: project });
  services().repos.update(repo.id, { origin: project, runsOn: LAPTOP });
  const { taskId: id, started } = await services().supervisor.members.intake.commission({
    ...{ title: 'Sell lamps', repoId: repo.id, shape: { kind: 'implement' } },
    intent: { goal: 'Sell them', userWords: '' },
  });
  await started;
  assert.equal(services().tasks.get(id)?.deviceId, LAPTOP);

  const said: string[] = [];
  const kinds: Cut[] = [];
  const disturb = async (kind?: Cut) => {
    if (kind === 'home') {
      crew.link.cut();
      await crew.home.stop();
      await crew.startHome();
    } else if (kind === 'work') {
      crew.link.cut();
      await crew.stopWork();
      await crew.startSessions(new BusyFactory());
    } else crew.link.cut();
    for (let wait = random() * 3; wait > 0; wait -= 1) await settled();
    crew.link.join();
  };
  for (let count = 0; count < CUTS; count += 1) {
    if (kinds.length === 0) kinds.push(...mixedRound(random));
    if (random() < 0.4) {
      const words = `Word ${said.length}.`;
      const { ok } = await services().supervisor.members.steer.steerFromCrewmateTab(id, words);
      if (ok) said.push(words);
    }
    for (let wait = random() * 6; wait > 0; wait -= 1) await settled();
    await disturb(kinds.pop());
    t.mock.timers.tick(100_000);
    void services().supervisor.members.watch.sweepInbox();
  }

  const isQuiet = () =>
    crew.home.activity(id) === 'idle' &&
    [...services().inbox.allFor(id), ...services().inbox.inFlight(id)].length === 0;
  for (let count = 0; !isQuiet(); count += 1) {
    assert(count < 3_000, `It never came to rest: ${crew.home.activity(id)}`);
    if (count % 100 === 99) {
      t.mock.timers.tick(100_000);
      void services().supervisor.members.watch.sweepInbox();
    }
    await settled();
  }
  const { cards, tasks, usage } = services();
  for (const words of said) {
    const times = model.prompts.filter((prompt) => prompt.includes(words));
    assert(times.length > 0, `${words} was never read.`);
    const again = times.slice(1).filter((prompt) => !prompt.includes(RESTART_REPLAY_NOTE));
    assert.deepEqual(again, [], `${words} was read again as if it were new.`);
  }
  const done = [
    ...tasks.timeline(id).flatMap(({ kind, text }) => (/^(?:progress|report)$/.test(kind) ? text : [])),
    ...tasks.list().map(({ title }) => title),
    ...cards.about(id).map(({ title }) => title),
  ].filter((text) => /^Call \d+\.$/.test(text));
  assert.deepEqual([...new Set(done)], done, 'What a call did is there twice.');
  assert.deepEqual(
    [...model.answered].filter((name) => !done.includes(name)),
    [],
  );
  assert.equal(usage.byTask(id).length, model.spent);
  t.diagnostic(`${said.length} words, ${model.prompts.length} prompts, ${done.length} calls`);
});
