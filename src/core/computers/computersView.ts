import type { LoadRun } from '../../shared/records/load.ts';
import type { ComputerResourcesView } from '../../shared/records/resources.ts';
import type { ComputerLook } from '../running/computerUse.ts';

export interface ComputersViewOptions {
  readonly look: () => Promise<ComputerLook>;
  readonly loadRuns: () => readonly LoadRun[];
  readonly ownName: string;
}

/** What each computer of the crew's has left, and who uses it. */
export class ComputersView {
  readonly #options: ComputersViewOptions;

  constructor(options: ComputersViewOptions) {
    this.#options = options;
  }

  async read(): Promise<ComputerResourcesView> {
    const { look, loadRuns, ownName } = this.#options;
    const { reading, tasks } = await look();
    const load = loadRuns();
    const own = { computerId: null, label: ownName, reading };
    return {
      computers: [
        { ...own, ...(load.length > 0 && { load: [...load] }), ...(tasks && { tasks: [...tasks] }) },
      ],
    };
  }
}
