import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { renderWake } from '../../src/core/wakes/renderWake.ts';
import { CrewHome, ON_NO_MODEL } from './crewHome.ts';
import { CrewSessionFactory, settled } from './crewSession.ts';
import { repositoriesFolder, repository } from './gitRepos.ts';
import { testFolder } from './testCore.ts';

const folder = repositoriesFolder();
let projects = 0;
const MINUTE_MS = 60_000;

/** A home whose clock the test moves, with crewmates that it answers for. */
export class IdleHome {
  home!: CrewHome;
  sessions = new CrewSessionFactory();
  /** The minutes since the test began. */
  minute = 0;
  /** Runs after each minute's passes. */
  everyMinute: () => Promise<void> = async () => {};
  readonly folder: string;
  readonly #clock: TestContext['mock']['timers'];

  constructor(t: TestContext) {
    this.folder = testFolder(t);
    this.#clock = t.mock.timers;
    this.#clock.enable({ apis: ['Date'], now: Date.parse('2026-03-02T09:00:00Z') });
    t.after(() => this.home.stop());
  }

  async start(): Promise<void> {
    this.home = await CrewHome.start(this.folder);
    this.sessions = new CrewSessionFactory();
    Object.assign(this.services.sessions, { pi: this.sessions });
  }

  get services() {
    return this.home.core.services;
  }

  /** Starts a task and answers its crewmate's session, once its first turn runs. An account is one of Grok's. */
  async crewmate(id: string, accountId?: string) {
    projects += 1;
    const repo = repository(join(folder, String(projects)));
    const model = { provider: 'xai', id: 'grok-9' };
    if (accountId === undefined) await this.home.commission(id, 'Mend it.', repo, ON_NO_MODEL);
    else {
      const named = { override_model_id: model.id };
      await this.home.commission(id, 'Mend it.', repo, { accountId, model }, named);
    }
    await this.home.until(() => this.home.activity(id) === 'running');
    return this.sessions.last;
  }

  sessionOf(id: string) {
    return this.sessions.opened.findLast(({ spec }) => spec.owner === id);
  }

  /** Lets minutes pass, up to one counted from the test's beginning. */
  async until(minute: number): Promise<void> {
    while (this.minute < minute) {
      this.sleep(1);
      this.services.ticker.tick();
      await settled();
      await this.everyMinute();
    }
  }

  /** Time passes in which nothing runs. */
  sleep(minutes: number): void {
    this.minute += minutes;
    this.#clock.setTime(Date.now() + minutes * MINUTE_MS);
  }

  /** What the steerwright heard of a task, beside reports, by the minute at which it did. */
  heard(id: string): readonly string[] {
    return this.services.inbox
      .allFor('steerwright')
      .filter(({ ref, facts }) => ref === id && facts?.kind !== 'report')
      .map(renderWake);
  }

  card(id: string) {
    return this.services.cards.get(`card-stall-${id}`);
  }

  rung(id: string) {
    return this.services.tasks.get(id)?.recoveryRung;
  }
}
