/*
 * Builds the update checker from parts made elsewhere: the supervisor's crew work is first joined
 * with the steerwright and its turns, and the checker is given only that joined crew.
 */
import type { SessionClock } from '../clock/sessionClock.ts';
import type { PageOpener } from '../windows/openExternal.ts';
import { type AppUpdatesGround, appUpdates } from './appUpdates.ts';
import type { CrewWorkForUpdate } from './crewWork.ts';
import { type Steerwright, type TurnEnds, withSteerwright } from './withSteerwright.ts';

export interface UpdateGround {
  readonly host: AppUpdatesGround['host'];
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly pages: Pick<PageOpener, 'openPage'>;
  readonly supervisor: { readonly members: { readonly updates: CrewWorkForUpdate } };
  readonly steerwright: Steerwright;
  readonly steerwrightTurns: TurnEnds;
}

/** How this computer's app becomes a newer one while the crew's work goes on. */
export function createUpdate(ground: UpdateGround) {
  const { host, ticker, pages, supervisor, steerwright, steerwrightTurns } = ground;
  const crew = withSteerwright(supervisor.members.updates, steerwright, steerwrightTurns);
  // openPage and now are handed on without their objects, so neither may depend on its this.
  return { updateChecker: appUpdates({ host, crew, openPage: pages.openPage, now: ticker.now }) };
}
