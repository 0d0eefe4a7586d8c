import type { UpdateStatus } from '../../shared/records/update.ts';
import type { UpdateChannel } from '../../shared/records/updateChannel.ts';

/** What a look at a channel found for this copy. Words are made when somebody reads them. */
export interface UpdateReading
  extends Pick<UpdateStatus, 'latestVersion' | 'updateAvailable' | 'install' | 'upgradeCommand' | 'source'> {
  readonly notice?: (() => string) | undefined;
  /** Why nothing, or nothing more, can be done here. */
  readonly problem?: (() => string) | undefined;
  /** The update lies ready, and only a restart is missing. */
  readonly staged?: boolean;
  /** The page that tells of what is offered; of all releases, when nothing is. */
  readonly page?: string | undefined;
}

export interface UpdatePreparation {
  /** Aborted when the update is put off. */
  readonly signal: AbortSignal;
  /** Hears how far the download is, from 0 to 100. */
  readonly downloaded: (percent: number) => void;
}

/** An update that is ready to take this copy's place. The crew still works. */
export interface PreparedUpdate {
  /**
   * Has the update take the app's place once the app has ended, which it does right after this. When this rejects, the
   * app goes on.
   */
  replace(): Promise<void>;
  /** Lets it go: the update was put off, or couldn't take the app's place. */
  drop(): Promise<void>;
}

/**
 * One way in which copies of the app are installed and replaced: a clone, a Linux package, and so on. It knows nothing of
 * the crew, of who asks and of what the window shows.
 */
export interface UpdateWay {
  /** What runs, as a person reads it. */
  readonly currentVersion: string;
  /** The person can choose the channel here. */
  readonly channelChoice: boolean;
  /** Rejects when nobody answered. */
  read(channel: UpdateChannel): Promise<UpdateReading>;
  /**
   * Brings an offered update here, checks it, and asks the person whatever the system wants to know of them. Rejects with
   * `UpdateProblem` for what a person can read. Absent where nothing can be installed.
   */
  prepare?(offered: UpdateReading, preparation: UpdatePreparation): Promise<PreparedUpdate>;
}

/** A failure in a person's words. */
export class UpdateProblem extends Error {
  override readonly name = 'UpdateProblem';
  readonly words: () => string;
  /** Trying again can't help on this copy, so installing is offered no more. */
  readonly lasts: boolean;

  constructor(words: () => string, { lasts = false, cause }: { lasts?: boolean; cause?: unknown } = {}) {
    super(words(), { cause });
    this.words = words;
    this.lasts = lasts;
  }
}
