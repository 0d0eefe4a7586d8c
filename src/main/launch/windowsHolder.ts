/** One look at a held folder on Windows, whose lock names nobody. */
export interface HolderReading {
  readonly lockHeld: boolean;
  /** Whether a command run holds the folder's pipe. */
  readonly pipeHeld: boolean;
  /** Whether the run marker already notes that command. */
  readonly noted: boolean;
}

export interface HolderQuestions {
  readonly read: () => Promise<HolderReading>;
  /** A short wait between two looks. */
  readonly wait: () => Promise<void>;
  /** Asks the window that holds the folder; false when it let the folder go instead of answering. */
  readonly askWindow: () => Promise<boolean>;
  /** Told once that the holder can't be told apart. */
  readonly tellUnidentified: () => void;
}

/**
 * Who holds a folder whose lock names nobody: a command run, which also holds a pipe; a window that took the lock as a
 * command let it go, which is asked once; or nobody any more. Any other holder is waited for.
 */
export async function tellWindowsHolder(questions: HolderQuestions): Promise<'run' | 'window' | 'free'> {
  const { read, wait, askWindow, tellUnidentified } = questions;
  let pipeSeen = false;
  let told = false;
  const tellOnce = () => {
    if (!told) tellUnidentified();
    told = true;
  };
  for (;;) {
    const { lockHeld, pipeHeld, noted } = await read();
    pipeSeen ||= pipeHeld;
    if (!lockHeld) {
      if (!pipeSeen) tellOnce();
      return 'free';
    }
    if (pipeHeld && noted) return 'run';
    if (pipeSeen && !pipeHeld) return (await askWindow()) ? 'window' : 'free';
    if (!pipeSeen) tellOnce();
    await wait();
  }
}
