import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { dataPath } from '../../src/core/common/dataFolder.ts';
import type { Ask } from '../../src/core/connection/workLink.ts';
import { orderAnswers } from '../../src/core/helper/orderAnswers.ts';
import { PlacedTasks } from '../../src/core/helper/placedTasks.ts';
import { SessionHost } from '../../src/core/helper/sessionHost.ts';
import { workFolder } from '../../src/core/helper/workFolder.ts';
import type { WorkingCopies } from '../../src/core/helper/workingCopies.ts';
import type { SessionFactory } from '../../src/core/session/contract.ts';
import type { CoreInvokeChannel } from '../../src/shared/ipc.ts';
import { CrewHome } from './crewHome.ts';
import { joinedWorkLink } from './joinedWorkLink.ts';
import { NO_SHELL } from './noShell.ts';
import { testFolder } from './testCore.ts';

/** The id of the one other computer. */
export const LAPTOP = 'device-1';

/** A home, and a computer that runs its work, each on a folder that outlives its run, with a line between them. */
export class PlacedCrew {
  readonly link = joinedWorkLink(LAPTOP);
  readonly homeFolder: string;
  readonly workDir: string;
  /**
   * Unset until `startHome` has run. The cleanup at the end of the test stops it, so every test
   * that makes a crew has to start its home.
   */
  home!: CrewHome;
  /** What that computer answers its home's orders. */
  answers!: Ask;
  /**
   * Does nothing until sessions run, so stopping work that never started is harmless.
   */
  #endWork: () => Promise<void> = async () => {};

  constructor(t: TestContext) {
    this.homeFolder = testFolder(t);
    this.workDir = testFolder(t);
    // The pairing is on disk before any home starts on this folder. Its id is the one that the
    // link was made with, so both speak of the same computer.
    const devices = dataPath(this.homeFolder, 'devices');
    const laptop = { id: LAPTOP, kind: 'work', name: 'Laptop', pairedAt: 0, keyPin: 'none' };
    mkdirSync(devices, { recursive: true });
    writeFileSync(join(devices, 'devices.json'), JSON.stringify({ version: 1, devices: [laptop] }));
    // The line is cut from the beginning, so starting either side doesn't by itself ask for
    // contact.
    this.link.cut();
    t.after(async () => {
      await this.#endWork();
      await this.home.stop();
    });
  }

  /**
   * A second call puts a new home on the same folder and replaces `home`. The cleanup stops only
   * the latest one, so a test that restarts its home stops the former first.
   */
  async startHome(): Promise<CrewHome> {
    this.home = await CrewHome.start(this.homeFolder);
    const { core } = this.home;
    this.link.answerDevice((deviceId, channel, args) =>
      core.dispatch(channel as CoreInvokeChannel, args, { kind: 'device', deviceId }),
    );
    // The link's own home side is spread first, and the members after it replace whatever it says
    // about views: no view connects, is in reach or is live.
    core.services.deviceLink.connect({
      ...this.link.home,
      onViewDevice: () => () => {},
      viewInReach: () => false,
      liveToView: () => false,
      settled: async () => {},
      listening: () => [],
      runningVersions: () => [],
      holdViews: () => () => {},
    });
    return this.home;
  }

  /** Only the conversations, which the test's own sessions hold; folders stand for working copies. */
  async startSessions(factory: SessionFactory): Promise<void> {
    const { device } = this.link;
    const folder = workFolder(this.workDir);
    const onProblem = (line: string) => console.error(`[laptop] ${line}`);
    const tasks = new PlacedTasks(folder, { home: device, onProblem });
    const dir = (task: string) => join(folder.worktreesDir, task);
    const sessions = new SessionHost({
      client: { keptOf: async () => [] },
      ...{ tasks, folder, home: device, onProblem, commands: NO_SHELL },
      factories: { pi: factory, claude: factory },
      copies: {
        dir,
        // `recursive` lets the same task be prepared again, such as after a restart, without
        // failing on its folder or losing what is in it.
        prepare: async (task) => {
          mkdirSync(dir(task), { recursive: true });
          return { taskId: task, cwd: dir(task), branch: '', repoDir: '' };
        },
      },
      bind: async () => ({ backend: 'pi', runtime: undefined }),
      jobs: { killForOwner: () => {}, runningJobs: () => [] },
      shellOf: async () => ({ env: {}, path: [] }),
      install: async () => {},
      endLeftovers: async () => [],
      noteFailure: () => {},
      now: Date.now,
    });
    // Every read of a kept copy finds the same empty one, and nothing is stored, so work here
    // leaves no trace beyond its folders.
    const none = { head: null, size: 0, data: '' };
    const copies = { read: async () => none, keep: async () => null, retire: async () => {} };
    this.answers = orderAnswers(sessions, copies as unknown as WorkingCopies);
    device.answerOrders(this.answers);
    const unfollow = this.#tellEvents(tasks);
    // It puts the idle version back before the first wait, so a test that called `stopWork`
    // doesn't close the same sessions again in the cleanup. Contact is unfollowed first, so no
    // task hears of it while closing, and the sessions close before the tasks that they were
    // given.
    this.#endWork = async () => {
      unfollow();
      this.#endWork = async () => {};
      await sessions.close();
      await tasks.close();
    };
  }

  /**
   * Other states of the line are passed over. The tasks are listed anew at each contact, so those
   * placed after this call hear of it too.
   */
  #tellEvents(tasks: PlacedTasks): () => void {
    return this.link.device.onState(({ contact }) => {
      if (contact === 'in-reach') for (const task of tasks.all()) task.line.contact();
    });
  }

  stopWork(): Promise<void> {
    return this.#endWork();
  }
}
