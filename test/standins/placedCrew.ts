import type { TestContext } from 'node:test';
import { PlacedTasks } from '../../src/core/helper/placedTasks.ts';
import { workFolder } from '../../src/core/helper/workFolder.ts';
import type { CoreInvokeChannel } from '../../src/shared/ipc.ts';
import { CrewHome } from './crewHome.ts';
import { joinedWorkLink } from './joinedWorkLink.ts';
import { testFolder, testHost } from './testCore.ts';

/** The id of the one other computer. */
export const LAPTOP = 'device-1';

/** A home, and a computer that runs its work, each on a folder that outlives its run, with a line between them. */
export class PlacedCrew {
  readonly link = joinedWorkLink(LAPTOP);
  readonly homeFolder: string;
  readonly workDir: string;
  home!: CrewHome;
  #endWork: () => Promise<void> = async () => {};

  constructor(t: TestContext) {
    this.homeFolder = testFolder(t);
    this.workDir = testFolder(t);
    this.link.cut();
    t.after(async () => {
      await this.#endWork();
      await this.home.stop();
    });
  }

  async startHome(): Promise<CrewHome> {
    this.home = await CrewHome.start(this.homeFolder);
    const { core } = this.home;
    this.link.answerDevice((deviceId, channel, args) =>
      core.dispatch(channel as CoreInvokeChannel, args, { kind: 'device', deviceId }),
    );
    core.services.deviceLink.connect({
      ...this.link.home,
      onViewDevice: () => () => {},
      viewInReach: () => false,
      liveToView: () => false,
      settled: async () => {},
      listening: () => [],
      runningVersions: () => [],
    });
    return this.home;
  }

  /** The real thing, over a folder of its own. */
  async startWork(): Promise<void> {
    const { createHelper } = await import('../../src/core/helper/createHelper.ts');
    const closing = new AsyncDisposableStack();
    const onProblem = (line: string) => console.error(`[laptop] ${line}`);
    const tasks = new PlacedTasks(workFolder(this.workDir), { home: this.link.device, onProblem });
    const host = testHost(this.workDir);
    const helper = await createHelper({ host, home: this.link.device, tasks, closing, onProblem });
    this.link.device.answerOrders(helper.answer);
    const unfollow = this.link.device.onState(({ contact }) => {
      if (contact === 'in-reach') for (const task of tasks.all()) task.line.contact();
    });
    this.#endWork = async () => {
      unfollow();
      this.#endWork = async () => {};
      await closing.disposeAsync();
      await tasks.close();
    };
  }

  stopWork(): Promise<void> {
    return this.#endWork();
  }
}
