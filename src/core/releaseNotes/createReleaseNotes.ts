/*
 * Puts the release notes together from the settings, the cards, the clock and the event bus. It
 * does not look at the launch itself: that takes a call of `reconcile` on what it returns.
 */
import type { CardService } from '../cards/cardService.ts';
import type { SessionClock } from '../clock/sessionClock.ts';
import type { CoreEventBus } from '../events.ts';
import type { HostApp } from '../host.ts';
import { readReleaseCatalog } from './catalog.ts';
import { ReleaseNotes, type ReleaseNotesHost } from './releaseNotes.ts';

export interface ReleaseNotesGround {
  readonly host: { readonly app: ReleaseNotesHost['app'] & Pick<HostApp, 'packaged'> };
  readonly settings: ReleaseNotesHost['settings'];
  readonly cards: Pick<CardService, 'addRecordedSteerwrightNote'>;
  readonly ticker: Pick<SessionClock, 'now'>;
  readonly events: Pick<CoreEventBus, 'emit'>;
}

/** What newer versions changed, told once each. */
export function createReleaseNotes({ host, settings, cards, ticker, events }: ReleaseNotesGround) {
  const releaseNotes = new ReleaseNotes({
    ...{ app: host.app, settings, cards, now: ticker.now },
    // Passed as a function, so the catalog is read when a note is due and not at every start.
    catalog: () => readReleaseCatalog(host.app, process.env),
    // Sends the whole view with each new note, so a listener can replace what it had.
    delivered: (view) => events.emit('amx:release-notes', view),
  });
  return { releaseNotes };
}
