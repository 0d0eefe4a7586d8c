import type { LaunchRecord } from '../../storage/settings/records.ts';

/** A launch that lived that long didn't fail because of a panel. */
export const EARLY_LAUNCH_MS = 15_000;
export const SAFE_MODE_AFTER_CRASHES = 2;
/** Why panels are off in such a launch. */
export const SAFE_MODE = 'safe-mode';

export interface LaunchWatchOptions {
  readonly read: () => LaunchRecord;
  readonly write: (record: LaunchRecord) => void;
  /** Runs the settling once the launch has lived long enough. */
  readonly schedule: (settle: () => void) => void;
}

/** Notices when the app closes again and again just after it started, which a panel may be the cause of. */
export class LaunchWatch {
  readonly #options: LaunchWatchOptions;

  constructor(options: LaunchWatchOptions) {
    this.#options = options;
  }

  /** To be called before anything of a panel is loaded. Answers whether this launch has to do without panels. */
  begin(): boolean {
    const { read, write, schedule } = this.#options;
    const last = read();
    const unsettled = last.settled ? 0 : last.unsettled + 1;
    write({ settled: false, unsettled });
    schedule(() => write({ settled: true, unsettled: 0 }));
    return unsettled >= SAFE_MODE_AFTER_CRASHES;
  }
}
