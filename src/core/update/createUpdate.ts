import type { SessionClock } from '../clock/sessionClock.ts';
import type { PageOpener } from '../windows/openExternal.ts';
import { type AppUpdatesGround, appUpdates } from './appUpdates.ts';
import type { CrewWorkForUpdate } from './crewWork.ts';

export interface UpdateGround {
  readonly host: AppUpdatesGround['host'];
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly pages: Pick<PageOpener, 'openPage'>;
  readonly supervisor: { readonly members: { readonly updates: CrewWorkForUpdate } };
}

/** How this computer's app becomes a newer one while the crew's work goes on. */
export function createUpdate({ host, ticker, pages, supervisor }: UpdateGround) {
  const crew = supervisor.members.updates;
  return { updateChecker: appUpdates({ host, crew, openPage: pages.openPage, now: ticker.now }) };
}
