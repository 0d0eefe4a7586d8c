import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import { applyCrewEvent, reconcileCrew, seedCrew } from '../../../shared/stage/crewSignal.ts';
import { ComputerOrbits } from '../../../shared/stage/orbit/computerOrbits.ts';
import type { StageClock } from '../../../shared/stage/stageClock.ts';

/** The part of the window's store that tells who is out. */
export interface BoardStore {
  getState(): { readonly board: TaskBoard | null };
  subscribe(
    listener: (
      state: { readonly board: TaskBoard | null },
      before: { readonly board: TaskBoard | null },
    ) => void,
  ): () => void;
}

/** The orbits of everybody who is out, kept in step with the board and with what happens, for as long as the page lives. */
export function followCrew(
  clock: Pick<StageClock, 'now'>,
  store: BoardStore,
  api: Pick<SteerwrightApi, 'on'>,
): ComputerOrbits {
  const orbits = new ComputerOrbits(clock.now);
  let newestHeard = 0;
  const take = (board: TaskBoard | null) => {
    // One that was asked for before something happened would undo it.
    if (!board || board.seq < newestHeard) return;
    seedCrew(orbits, board.tasks, clock.now);
    reconcileCrew(orbits, board, clock.now);
  };
  take(store.getState().board);
  orbits.settleBootRoster(clock.now);
  store.subscribe(({ board }, before) => {
    if (board !== before.board) take(board);
  });
  // Every event counts, and in its order: several may come before the next frame.
  api.on((event) => {
    if (event.type === 'task_changed') newestHeard = Math.max(newestHeard, event.seq ?? 0);
    applyCrewEvent(orbits, event, clock.now);
  });
  return orbits;
}
