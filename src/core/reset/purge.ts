import { removeAll } from '../common/removeWhole.ts';

/** What keeps something of the captain's tasks, each with the one call that the purge makes. */
export interface PurgedAreas {
  readonly supervisor: { purgeAllTasks(): Promise<number> };
  readonly inbox: { deleteFor(recipient: string): void };
  readonly corrections: { readonly cases: { purge(): void } };
  readonly steerwright: { reset(): Promise<void> };
  readonly activity: { clear(): void };
  readonly knowledge: { purge(): Promise<void> };
  readonly personalExtensions: { purge(): Promise<void> };
  /** The windows hear of all of it once. */
  readonly taskBoard: { holdPushes(): () => void };
  readonly paths: { readonly crewmatesDir: string };
}

/**
 * Removes every task with all that was said and kept around it; answers how many there were. The files of the personal
 * workspace stay, as those of a project do.
 */
export async function purgeTaskData(areas: PurgedAreas, steerwrightLane: string): Promise<number> {
  const letGo = areas.taskBoard.holdPushes();
  try {
    const purged = await areas.supervisor.purgeAllTasks();
    await removeAll(areas.paths.crewmatesDir);
    areas.corrections.cases.purge();
    // What waits there is about tasks that nobody knows any more.
    areas.inbox.deleteFor(steerwrightLane);
    await areas.steerwright.reset();
    areas.activity.clear();
    await areas.knowledge.purge();
    await areas.personalExtensions.purge();
    return purged;
  } finally {
    letGo();
  }
}
