/*
 * Connects the host's watchdog, the recorder on this thread, the saved tally and the steerwright's
 * inbox. Each incident goes through the recorder into the tally; once those of earlier runs are
 * in, the versions that have ended are reported as news. Without a watchdog nothing is set up, and
 * the saved tally stays untouched.
 */
import type { PassSteps } from '../clock/passSteps.ts';
import { dataPath } from '../common/dataFolder.ts';
import type { AppPaths } from '../common/paths.ts';
import type { HostCapabilities } from '../host.ts';
import type { RepoRegistry } from '../projects/repoRegistry.ts';
import { ambrovexProject } from '../selfSource/ownProject.ts';
import { readSelfSourceIdentity } from '../selfSource/sourceIdentity.ts';
import type { InboxStore } from '../storage/inbox/inboxStore.ts';
import { STEERWRIGHT_RECIPIENT } from '../storage/inbox/recipients.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import { freezeWake } from '../wakes/freezes.ts';
import { isFinished } from './freezeLine.ts';
import { FreezeRecorder } from './freezeRecorder.ts';
import { FreezeTally } from './freezeTally.ts';

export interface FreezeGround {
  readonly host: Pick<HostCapabilities, 'app' | 'watchdog' | 'windowState'>;
  readonly closing: AsyncDisposableStack;
  readonly paths: Pick<AppPaths, 'userData'>;
  readonly settings: Pick<SettingsStore, 'get' | 'set'>;
  readonly passSteps: Pick<PassSteps, 'listen'>;
  readonly repoRegistry: Pick<RepoRegistry, 'list'>;
  readonly inbox: Pick<InboxStore, 'enqueueNews'>;
}

/** Records when the home's thread stops answering, in the builds whose program watches it. */
export function startFreeze({
  host,
  closing,
  paths,
  settings,
  passSteps,
  repoRegistry,
  inbox,
}: FreezeGround): void {
  const { app, watchdog, windowState } = host;
  if (watchdog === undefined) return;
  // Made before the recorder starts, as the first message may already add to it.
  const tally = new FreezeTally(settings, app.version, Date.now());
  const recorder = new FreezeRecorder({
    watchdog,
    watch: {
      freezes: dataPath(paths.userData, 'freezes.jsonl'),
      passes: dataPath(paths.userData, 'clock-passes.jsonl'),
      build: readSelfSourceIdentity(app),
    },
    steps: passSteps,
    tally,
    windowState,
    onFreeze: (line) => {
      // An unfinished incident has no wallMs, so only finished ones are logged.
      if (isFinished(line)) console.error(`[freeze] the app didn't answer for ${Math.round(line.wallMs)} ms`);
    },
    onRecovered: () => {
      // Looked up before takeEnded, which removes what it returns: taken without a project to
      // name, the report would be lost.
      const own = ambrovexProject(repoRegistry.list());
      // Nobody else can do anything about it; the tally keeps it until they can.
      if (own === undefined) return;
      for (const ended of tally.takeEnded()) {
        inbox.enqueueNews(STEERWRIGHT_RECIPIENT, freezeWake(ended, own), 'agent');
      }
    },
  });
  // start runs at once; what is deferred is the function it returns, which stops the beats and
  // tells the watchdog that the silence to come is no stall.
  closing.defer(recorder.start());
}
