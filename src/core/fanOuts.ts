import { STEERWRIGHT_OWNER } from '../shared/records/event.ts';
import type { JobExit } from './jobs/jobManager.ts';

/*
 * What one event sets off in several services, where the order matters. Each service hands in its own operation, so none
 * of them knows another.
 */

/** Who hears of jobs that end; each owner that there is takes its own. */
export interface JobOwners<Wake> {
  readonly jobExitWake: (exit: JobExit, reader: 'steerwright' | 'crewmate') => Wake;
  readonly notifyOp?: (wake: Wake, origin: 'agent') => void;
  readonly deliverJobResult?: (taskId: string, wake: Wake) => void;
}

/** A background job's end goes to whoever started the job. */
export function routeJobExit<Wake>(exit: JobExit, owners: JobOwners<Wake>): void {
  if (exit.ownerId === STEERWRIGHT_OWNER) owners.notifyOp?.(owners.jobExitWake(exit, 'steerwright'), 'agent');
  else owners.deliverJobResult?.(exit.ownerId, owners.jobExitWake(exit, 'crewmate'));
}

export interface AccountFollowers {
  readonly firstRun: { readonly reconcile: () => void };
  readonly steerwright: { readonly onCutOffChanged: () => void };
  readonly modelsChanged: () => void;
}

/** The welcome is up before the windows hear that there is something to think with, and waits for a seat that serves. */
export function accountsChanged({ firstRun, steerwright, modelsChanged }: AccountFollowers): void {
  steerwright.onCutOffChanged();
  firstRun.reconcile();
  modelsChanged();
}

/** Who follows a reading of the allowances. */
export interface QuotaFollowers<Snapshot> {
  readonly syncNeedsReauthCards: (snapshot: Snapshot) => void;
  readonly readCreditCards: (snapshot: Snapshot) => void;
  readonly readSavedResets: (snapshot: Snapshot) => void;
  readonly onQuotaRefreshed: () => void;
  readonly sweepGates: (now: number) => void;
}

/** The cards come first, then the steerwright, whose next turn tells of them, then the work that can go on. */
export function quotaRefreshed<Snapshot>(
  snapshot: Snapshot | undefined,
  now: number,
  followers: QuotaFollowers<Snapshot>,
): void {
  if (snapshot !== undefined) {
    followers.syncNeedsReauthCards(snapshot);
    followers.readCreditCards(snapshot);
    followers.readSavedResets(snapshot);
  }
  followers.onQuotaRefreshed();
  followers.sweepGates(now);
}
