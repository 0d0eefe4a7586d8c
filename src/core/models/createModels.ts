/*
 * Joins the accounts' models and the file models into one list, and builds the levels and the news
 * on it. Both get the list as a function, so each call builds it anew from the accounts as they
 * stand, and both use the same clock.
 */
import type { ZwEvent } from '../../shared/records/event.ts';
import type { AccountVault } from '../accounts/accountVault.ts';
import type { FileModels } from '../accounts/fileModels.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import { ModelNews } from './modelNews.ts';
import { ModelSlots, type ModelSlotsOptions } from './modelSlots.ts';

export interface ModelsGround {
  readonly accounts: Pick<AccountVault, 'list' | 'modelsOf'>;
  readonly fileModels: Pick<FileModels, 'list'>;
  readonly settings: ModelSlotsOptions['settings'];
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
  readonly broadcastEvent: (event: ZwEvent) => void;
}

/** The levels that the person's models stand at, and the news of them. */
export function createModels(ground: ModelsGround) {
  const { accounts, fileModels, settings, ticker, events, broadcastEvent } = ground;
  // Called without its ticker from here on, so it must not depend on `this`.
  const { now } = ticker;
  // A disabled account stays in the list, marked `isOff`, instead of being left out.
  const listed = () => [
    ...accounts.list().map(({ id, providerId, label, createdAt, enabled }) => ({
      accountId: id,
      providerId,
      label,
      addedAt: createdAt,
      isOff: !enabled,
      models: accounts.modelsOf(id),
    })),
    // These need no account.
    { accountId: '', providerId: '', models: fileModels.list() },
  ];
  // The news must share this instance: it calls `reconcile` to learn of new models and `slotsOf`
  // for vanished ones.
  const modelSlots = new ModelSlots({ settings, accounts: listed, now });
  const tell = (text: string) => broadcastEvent({ type: 'steerwright_note', text });
  return {
    modelSlots,
    modelNews: new ModelNews({ slots: modelSlots, accounts: listed, tell, now }),
    /** Tells the windows to read again what there is to think with. */
    modelsChanged: () => events.emit('amx:models:changed', { ok: true }),
  };
}
