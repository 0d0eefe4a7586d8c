/*
 * Builds a ResetWeigher from the app's services and narrows them to what it needs: the active
 * tasks become a count, and its lines go out as steerwright_note events. It only comes to act once
 * something calls look on it.
 */
import type { ZwEvent } from '../../../shared/records/event.ts';
import type { AccountVault } from '../../accounts/accountVault.ts';
import type { SavedResets } from '../../accounts/savedResets/savedResets.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import type { QuotaService } from '../../quota/quotaService.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import type { DecisionModels } from '../decisionModels.ts';
import { ResetWeigher } from './resetWeigher.ts';

export interface ResetWeigherGround {
  readonly accounts: AccountVault;
  readonly savedResets: SavedResets;
  readonly quota: QuotaService;
  readonly decisionModels: DecisionModels;
  readonly tasks: Pick<TaskService, 'listActive'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** What uses the accounts' saved resets by itself. */
export function createResetWeigher(ground: ResetWeigherGround) {
  const { accounts, savedResets, quota, decisionModels, tasks, ticker, broadcastEvent } = ground;
  // The clock's now is handed over without its ticker, so it must not rely on this.
  const resetWeigher = new ResetWeigher({
    ...{ accounts, savedResets, quota, decisions: decisionModels, now: ticker.now },
    // Counted at each call, so a question to a model carries the number at that moment.
    working: () => tasks.listActive().length,
    tell: (text) => broadcastEvent({ type: 'steerwright_note', text }),
  });
  return { resetWeigher };
}
