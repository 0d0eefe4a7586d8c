import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { Appearance } from '../../../shared/records/appearance.ts';
import type { Layout } from '../../../shared/records/layout.ts';
import type { TaskBoard } from '../../../shared/records/taskBoard.ts';
import { applyCrewEvent, reconcileCrew, seedCrew } from '../../../shared/stage/crewSignal.ts';
import { ComputerOrbits, type ProjectGrouping } from '../../../shared/stage/orbit/computerOrbits.ts';
import type { StageClock } from '../../../shared/stage/stageClock.ts';

/** The part of the window's state that tells who is out, and how they are grouped. */
export interface CrewState {
  readonly board: TaskBoard | null;
  readonly appearance: Pick<Appearance, 'crewGrouping'>;
  readonly layout: Pick<Layout, 'focusedProjectId'>;
}

export interface CrewStore {
  getState(): CrewState;
  subscribe(listener: (state: CrewState, before: CrewState) => void): () => void;
}

/** The orbits of everybody who is out, kept in step with the board and with what happens, for as long as the page lives. */
export function followCrew(
  clock: Pick<StageClock, 'now'>,
  store: CrewStore,
  api: Pick<SteerwrightApi, 'on'>,
): ComputerOrbits {
  const orbits = new ComputerOrbits(clock.now);
  let newestHeard = 0;
  const take = ({ board, appearance, layout }: CrewState) => {
    // Known before anybody is placed: whoever was out already stands in their group at once.
    orbits.setGrouping(appearance.crewGrouping === 'project' ? byProject(board, layout) : undefined);
    // A board that was asked for before something happened would undo it.
    if (!board || board.seq < newestHeard) return;
    seedCrew(orbits, board.tasks, clock.now);
    reconcileCrew(orbits, board, clock.now);
  };
  take(store.getState());
  orbits.settleBootRoster(clock.now);
  store.subscribe((state, before) => {
    const { board, appearance, layout } = before;
    if (state.board !== board || state.appearance !== appearance || state.layout !== layout) take(state);
  });
  // Every event counts, and in its order: several may come before the next frame.
  api.on((event) => {
    if (event.type === 'task_changed') newestHeard = Math.max(newestHeard, event.seq ?? 0);
    applyCrewEvent(orbits, event, clock.now);
  });
  return orbits;
}

function byProject(board: TaskBoard | null, { focusedProjectId }: CrewState['layout']): ProjectGrouping {
  const names = new Map(board?.projects.map(({ id, name }) => [id, name]));
  const projects = new Map(board?.tasks.map(({ id, projectId }) => [id, names.get(projectId)]));
  return { focused: names.get(focusedProjectId ?? ''), projectOf: (id) => projects.get(id) };
}
