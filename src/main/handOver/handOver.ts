import { statSync } from 'node:fs';
import { dataPath } from '../../core/common/dataFolder.ts';
import { type FolderMove, isSwapped } from '../../core/folderMove/dueMove.ts';
import {
  keepOwnWork,
  MOVE_STOPPED,
  type MoveDeps,
  type MoveOutcome,
  runMove,
} from '../../core/folderMove/folderMove.ts';
import {
  type Service,
  stopOlderCopyNow,
  type TakeOver,
  type TakeOverDeps,
  takeOverOlderCopy,
} from '../../core/folderMove/olderCopy.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { FolderSummary } from './handOverPage.ts';
import type { MoveWindow } from './moveWindow.ts';

export interface HandOver {
  readonly move: FolderMove;
  readonly takeOver: TakeOverDeps;
  /** Starts an agent of the earlier edition's again that was let go for nothing. */
  readonly loadAgent?: (agent: Service) => Promise<void>;
  readonly deps: MoveDeps;
}

/**
 * Brings the earlier edition's work over while the person watches. Answers whether the start goes on with the data folder;
 * otherwise it ends, and the next one asks again.
 */
export async function handOverInWindow(handOver: HandOver, window: MoveWindow): Promise<boolean> {
  for (;;) {
    const unloaded = await stoppedInWindow(handOver, window);
    if (unloaded === 'quit') return false;
    let goesOn: boolean | 'again' = false;
    try {
      goesOn = await movedInWindow(handOver, window);
    } finally {
      if (goesOn !== true) await startedAgain(handOver, unloaded);
    }
    if (goesOn !== 'again') return goesOn;
  }
}

/** Has the older copy let go of its folder, and answers its agent where one was let go for that. */
async function stoppedInWindow(
  handOver: HandOver,
  window: MoveWindow,
): Promise<Service | 'quit' | undefined> {
  const { move, takeOver } = handOver;
  const stopping = () => window.announce({ kind: 'stopping' });
  const taken = await takeOverOlderCopy(move.from, { ...takeOver, stopping });
  if (taken.kind !== 'still-running') return unloadedBy(taken);
  await window.show({ kind: 'wont-stop' });
  if ((await window.choice) !== 'force') {
    await startedAgain(handOver, taken.unloaded);
    return 'quit';
  }
  stopping();
  await stopOlderCopyNow(move.from, taken.pid, takeOver);
  return taken.unloaded;
}

async function movedInWindow({ move, deps }: HandOver, window: MoveWindow): Promise<boolean | 'again'> {
  let choice: 'bring' | undefined;
  for (;;) {
    const outcome = await watched(move, deps, window, choice);
    if (outcome === 'stopped') return false;
    if (outcome.kind === 'moved') return true;
    if (outcome.kind === 'refused') {
      await window.show({ kind: 'refused', refusal: outcome.refusal });
      return (await window.choice) === 'again' ? 'again' : false;
    }
    await window.show({ kind: 'ask', from: summaryOf(move.from), to: summaryOf(move.to) });
    const answer = await window.choice;
    if (answer === 'keep') await keepOwnWork(move, deps.pid);
    if (answer !== 'bring') return answer === 'keep' || answer === 'later';
    choice = answer;
  }
}

/** One run of the move, which the person can stop until its copy has been checked. */
async function watched(
  move: FolderMove,
  deps: MoveDeps,
  window: MoveWindow,
  choice: 'bring' | undefined,
): Promise<MoveOutcome | 'stopped'> {
  const stop = new AbortController();
  const signal = deps.signal ? AbortSignal.any([deps.signal, stop.signal]) : stop.signal;
  let isShown = false;
  const progress: MoveDeps['progress'] = (update) => {
    window.progress(update);
    if (isShown) return;
    isShown = true;
    void window.choice.then((action) => {
      if (action !== 'quit') return;
      window.quitting();
      stop.abort(new Error(MOVE_STOPPED));
    });
  };
  const outcome = await runMove(move, { ...deps, signal, progress }, choice).catch((error: unknown) => {
    // Without it the start would end without a word, such as where a full disk takes no lock.
    console.error('[move] stopped:', error);
    const refusal = { reason: 'failed', detail: errorWords(error), committed: isSwapped(move.to) } as const;
    return { kind: 'refused', refusal } as const;
  });
  return outcome.kind === 'refused' && signal.aborted ? 'stopped' : outcome;
}

export function unloadedBy(taken: TakeOver): Service | undefined {
  return 'unloaded' in taken ? taken.unloaded : undefined;
}

/** The older copy is left as it was found. */
export async function startedAgain({ loadAgent }: HandOver, agent: Service | undefined): Promise<void> {
  if (agent) await loadAgent?.(agent);
}

function summaryOf(path: string): FolderSummary {
  const files = [dataPath(path, 'steerwright.db'), dataPath(path, 'steerwright.db-wal')];
  const times = files.flatMap((file) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? []);
  return { path, lastOpened: times.length > 0 ? Math.max(...times) : undefined };
}
