/*
 * Hands the core's parts to the two ways of clearing data, the purge of the task data and the
 * reset service. The purge runs when the returned function is called, while the service is made at
 * once.
 */
import type { HostCapabilities } from '../host.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import { type PurgedAreas, purgeTaskData } from './purge.ts';
import { type ResetHost, ResetService } from './resetService.ts';

/**
 * One ground serves both, and some parts go by another name in the service, such as
 * `repoRegistry`, which it takes as `projects`.
 */
export interface ResetGround extends PurgedAreas {
  readonly host: HostCapabilities;
  readonly tasks: ResetHost['tasks'];
  /**
   * Has to fit both: the purge takes it under this name and the service as its `crew`.
   */
  readonly supervisor: PurgedAreas['supervisor'] & ResetHost['crew'];
  readonly closedCopies: ResetHost['closedCopies'];
  readonly workspace: ResetHost['workspace'];
  readonly keptRunning: ResetHost['keptJobs'];
  readonly repoRegistry: ResetHost['projects'];
  readonly integrations: ResetHost['integrations'];
  readonly devices: ResetHost['devices'];
}

/** What takes the captain's work, or the whole app, back to the beginning. */
export function createReset(ground: ResetGround) {
  const { host } = ground;
  return {
    // The recipient is fixed here, so a caller need not name it.
    purgeTaskData: () => purgeTaskData(ground, STEERWRIGHT_RECIPIENT),
    reset: new ResetService({
      dataFolder: host.app.userDataDir,
      reset: host.reset,
      startAgain: host.startAgain,
      authentication: host.freshAuthentication,
      tasks: ground.tasks,
      crew: ground.supervisor,
      closedCopies: ground.closedCopies,
      workspace: ground.workspace,
      keptJobs: ground.keptRunning,
      projects: ground.repoRegistry,
      integrations: ground.integrations,
      devices: ground.devices,
    }),
  };
}
