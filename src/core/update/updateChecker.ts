import { errorWords } from '../../shared/common/errorWords.ts';
import {
  refuseNoUpdateIsAvailable,
  updateChannelFixed,
  updateCheckFailed,
  updateFailed,
  updateNoPage,
  updatePutOff,
  updateSourceAlreadyUpdating,
} from '../../shared/i18n/messages.ts';
import type { UpdateInstallResult, UpdateStatus } from '../../shared/records/update.ts';
import type { UpdateChannel } from '../../shared/records/updateChannel.ts';
import { singleFlight } from '../common/singleFlight.ts';
import type { CrewWorkForUpdate } from './crewWork.ts';
import { type PreparedUpdate, UpdateProblem, type UpdateReading, type UpdateWay } from './updateWay.ts';

/** How this computer's own app learns of newer versions, and becomes one. */
export interface UpdateChecker {
  /** Looks first, when nothing is known of the channel yet. */
  getStatus(): Promise<UpdateStatus>;
  checkNow(): Promise<UpdateStatus>;
  openReleasePage(): Promise<void>;
  /** The person's yes to the offered update. Answers when the app is about to be replaced, or stays. */
  install(): Promise<UpdateInstallResult>;
  /** Puts off an update that waits. */
  later(): Promise<UpdateStatus>;
  /** Rejects when the channel stays as it was. */
  setChannel(channel: UpdateChannel): Promise<UpdateStatus>;
}

export interface UpdateCheckerOptions {
  readonly way: UpdateWay;
  /** Read at every look, since installers write it as well. */
  readonly channel: () => UpdateChannel;
  readonly saveChannel: (channel: UpdateChannel) => void;
  readonly crew: CrewWorkForUpdate;
  /** Ends the app, for the update to take its place. */
  readonly end: () => void;
  readonly openPage: (url: string) => Promise<void>;
  readonly now: () => number;
}

/** How old a look may get before the next question for the status makes another one. */
export const UPDATE_LOOK_MS = 60 * 60 * 1_000;

interface Look {
  readonly reading: UpdateReading;
  readonly checkedAt: number;
}

interface Installing extends Pick<UpdateStatus, 'phase' | 'percent'> {
  readonly stop: AbortController;
  /** The tasks that are waited for, while the crew's work is saved. */
  readonly waiting?: readonly string[];
}

/** The checker of every kind of installation: what differs between them is the way. */
export function createUpdateChecker(options: UpdateCheckerOptions): UpdateChecker {
  return new InstalledUpdateChecker(options);
}

class InstalledUpdateChecker implements UpdateChecker {
  readonly #options: UpdateCheckerOptions;
  readonly #looks = new Map<UpdateChannel, Look>();
  readonly #look = singleFlight((channel: UpdateChannel) => this.#lookAt(channel));
  /** When each channel was last looked at, whether anybody answered or not. */
  readonly #triedAt = new Map<UpdateChannel, number>();
  /** The channels that are being looked at. */
  readonly #looking = new Set<UpdateChannel>();
  #installing: Installing | undefined;
  /** Of the last look or installation. */
  #problem: UpdateProblem | undefined;

  constructor(options: UpdateCheckerOptions) {
    this.#options = options;
  }

  async getStatus(): Promise<UpdateStatus> {
    const { channel, now } = this.#options;
    const triedAt = this.#triedAt.get(channel());
    if (!this.#installing) {
      if (triedAt === undefined) await this.#look(channel());
      else if (now() - triedAt > UPDATE_LOOK_MS) void this.#look(channel());
    }
    return this.#status();
  }

  async checkNow(): Promise<UpdateStatus> {
    if (!this.#installing) await this.#look(this.#options.channel());
    return this.#status();
  }

  async openReleasePage(): Promise<void> {
    const { channel, openPage } = this.#options;
    if (!this.#looks.has(channel())) await this.#look(channel());
    const page = this.#looks.get(channel())?.reading.page;
    if (page === undefined) throw new Error((this.#problem?.words ?? updateNoPage)());
    await openPage(page);
  }

  async install(): Promise<UpdateInstallResult> {
    if (this.#installing) return { ok: false, problem: updateSourceAlreadyUpdating() };
    const stop = new AbortController();
    this.#installing = { stop, phase: 'installing' };
    this.#problem = undefined;
    try {
      await this.#replaceApp(stop);
      return { ok: true };
    } catch (error) {
      this.#installing = undefined;
      if (stop.signal.aborted) return { ok: false, problem: updatePutOff(), later: true };
      const problem =
        error instanceof UpdateProblem
          ? error
          : new UpdateProblem(() => updateFailed({ reason: errorWords(error) }), { cause: error });
      if (problem !== error) console.error('[update] the update failed:', error);
      this.#problem = problem;
      return { ok: false, problem: problem.words() };
    }
  }

  async later(): Promise<UpdateStatus> {
    this.#installing?.stop.abort();
    return this.#status();
  }

  async setChannel(channel: UpdateChannel): Promise<UpdateStatus> {
    const { way, saveChannel } = this.#options;
    if (!way.channelChoice) throw new Error(updateChannelFixed());
    saveChannel(channel);
    // A yes that was said on one channel installs nothing from another.
    this.#installing?.stop.abort();
    this.#problem = undefined;
    if (!this.#looks.has(channel)) await this.#look(channel);
    return this.getStatus();
  }

  /** Resolves with the app about to end. Everything that can fail or be refused comes before the crew stops. */
  async #replaceApp(stop: AbortController): Promise<void> {
    const { way, crew, end, channel } = this.#options;
    const offered = this.#looks.get(channel())?.reading;
    if (!offered?.install || !way.prepare)
      throw new UpdateProblem(offered?.problem ?? refuseNoUpdateIsAvailable);
    const prepared = await way.prepare(offered, {
      signal: stop.signal,
      downloaded: (percent) => {
        this.#installing = { stop, phase: 'downloading', percent };
      },
    });
    try {
      this.#installing = { stop, phase: 'installing', waiting: [] };
      const outcome = await crew.save(stop.signal, (waiting) => {
        this.#installing = { stop, phase: 'installing', waiting };
      });
      if (outcome === 'withdrawn') throw stop.signal.reason;
      this.#installing = { stop, phase: 'installing' };
      await this.#putInPlace(prepared);
    } catch (error) {
      await prepared.drop();
      throw error;
    }
    end();
  }

  async #putInPlace(prepared: PreparedUpdate): Promise<void> {
    try {
      await prepared.replace();
    } catch (error) {
      this.#options.crew.release();
      throw error;
    }
  }

  /** Never rejects: a look that got no answer leaves what the last one found. */
  async #lookAt(channel: UpdateChannel): Promise<void> {
    this.#triedAt.set(channel, this.#options.now());
    this.#looking.add(channel);
    try {
      const reading = await this.#options.way.read(channel);
      this.#looks.set(channel, { reading, checkedAt: this.#options.now() });
      this.#problem = undefined;
    } catch (error) {
      console.error('[update] nobody answered what the newest version is:', error);
      this.#problem = new UpdateProblem(updateCheckFailed, { cause: error });
    } finally {
      this.#looking.delete(channel);
    }
  }

  #status(): UpdateStatus {
    const { way, crew } = this.#options;
    const channel = this.#options.channel();
    const { reading, checkedAt } = this.#looks.get(channel) ?? {};
    const problem = (this.#problem?.words ?? reading?.problem)?.();
    const install = this.#problem?.lasts ? undefined : reading?.install;
    const notice = problem === undefined ? reading?.notice?.() : undefined;
    const work = this.#work(crew);
    return {
      currentVersion: way.currentVersion,
      channel,
      latestVersion: reading?.latestVersion ?? null,
      updateAvailable: reading?.updateAvailable ?? false,
      phase: this.#phase(channel, problem, reading),
      ...(way.channelChoice && { channelChoice: true }),
      ...(this.#installing?.percent !== undefined && { percent: this.#installing.percent }),
      ...(checkedAt !== undefined && { checkedAt }),
      ...(notice !== undefined && { notice }),
      ...(problem !== undefined && { problem }),
      ...(install && { install }),
      ...(reading?.upgradeCommand !== undefined && { upgradeCommand: reading.upgradeCommand }),
      ...(reading?.source && { source: reading.source }),
      ...(work && { work }),
    };
  }

  #phase(
    channel: UpdateChannel,
    problem: string | undefined,
    reading: UpdateReading | undefined,
  ): UpdateStatus['phase'] {
    if (this.#installing) return this.#installing.phase;
    if (this.#looking.has(channel)) return 'checking';
    if (problem !== undefined) return 'error';
    return reading?.staged ? 'ready' : 'idle';
  }

  #work(crew: CrewWorkForUpdate): UpdateStatus['work'] {
    const waiting = this.#installing?.waiting;
    if (waiting) return { state: 'saving', tasks: [...waiting] };
    const tasks = [...crew.resuming()];
    return tasks.length > 0 && !this.#installing ? { state: 'resuming', tasks } : undefined;
  }
}
