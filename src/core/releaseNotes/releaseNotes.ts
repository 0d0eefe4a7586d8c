/*
 * Compares the running version with the one that last opened the data, and puts up a card when the
 * running one is newer and has had none. The tracking record in the settings holds the lasting
 * state: the baseline version, a delivery for each version that got a card, and the ranges whose
 * changes could not be read. `reconcile` reads that record, has the entries selected and rendered,
 * and writes the card and the new record together. The view is worked out from the same record, so
 * it has no state of its own.
 */
import type { Card } from '../../shared/cards/card.ts';
import type { ReleaseNotesView } from '../../shared/records/releaseNotes.ts';
import type { ReleaseTrackingRecord } from '../../shared/records/releaseTracking.ts';
import { versionName } from '../../shared/words/versionName.ts';
import type { CardService } from '../cards/cardService.ts';
import type { HostApp } from '../host.ts';
import type { SettingsStore } from '../storage/settings/settingsStore.ts';
import type { ReleaseCatalog } from './catalog.ts';
import { renderNote, renderUnread } from './renderNote.ts';
import { isNewer, listedEntries, selectEntries } from './selectEntries.ts';

export interface ReleaseNotesHost {
  readonly app: Pick<HostApp, 'version' | 'sourceOnOwnData'>;
  readonly settings: Pick<SettingsStore, 'getReleaseTracking' | 'setReleaseTracking'>;
  readonly cards: Pick<CardService, 'addRecordedSteerwrightNote'>;
  readonly catalog: () => ReleaseCatalog | 'unavailable';
  readonly now: () => number;
  /** Hears the shown notes once there is another. */
  readonly delivered: (view: ReleaseNotesView) => void;
}

/**
 * `upgraded` is a newer version that had its note before, as after a downgrade and back.
 * `unchanged` also covers the first launch on new data and a run from source on the person's own
 * data.
 */
export type LaunchOutcome = 'delivered' | 'upgraded' | 'downgraded' | 'unchanged';
type Delivery = ReleaseTrackingRecord['deliveries'][string];

/** Tells the captain once what each newer version changed. */
export class ReleaseNotes {
  readonly #host: ReleaseNotesHost;

  constructor(host: ReleaseNotesHost) {
    this.#host = host;
  }

  view(): ReleaseNotesView {
    return releaseNotesView(this.#host.settings.getReleaseTracking(), this.#host.app.version);
  }

  /**
   * Run once at each start: keeps which version last opened the data, and puts a note up when a newer one does so for the
   * first time. A run from source on the person's own data is no release, and leaves the record to the installed app.
   */
  reconcile(): LaunchOutcome {
    const { app, settings } = this.#host;
    const { version } = app;
    if (app.sourceOnOwnData) return 'unchanged';
    const tracking = settings.getReleaseTracking();
    const before = tracking.baseline?.version;
    if (before === version) return 'unchanged';
    // Being newer is not enough: after going from 0.1.27 to 0.1.26 and back, 0.1.27 is newer than
    // the baseline again but has its delivery.
    if (before !== undefined && isNewer(version, before) && !tracking.deliveries[version]) {
      this.#deliver(tracking, before);
      return 'delivered';
    }
    // The baseline moves on a downgrade too, so the next upgrade is measured from the version that
    // ran last.
    settings.setReleaseTracking(this.#launched(tracking));
    if (before === undefined) return 'unchanged';
    return isNewer(version, before) ? 'upgraded' : 'downgraded';
  }

  #deliver(tracking: ReleaseTrackingRecord, from: string): void {
    const { app, catalog } = this.#host;
    const range = { from, to: app.version };
    const { unresolved } = tracking;
    const read = catalog();
    if (read === 'unavailable') {
      // Without entries it still marks this version as told. The range waits in `unresolved` until
      // a later note can read the catalog.
      const delivery = { entryIds: [], coverage: 'unavailable' };
      this.#put(
        renderUnread(app.version),
        { ...tracking, unresolved: [...unresolved, range] },
        delivery,
        from,
      );
      return;
    }
    // The ids from all earlier deliveries, so that ranges that overlap after a downgrade repeat
    // nothing.
    const delivered = Object.values(tracking.deliveries).flatMap(({ entryIds }) => entryIds);
    const selection = selectEntries(read, range, { delivered, unresolved });
    // Records what the card lists, recovered entries included; without those a later range that
    // covers them would tell them again.
    const entryIds = listedEntries(selection).map(({ id }) => id);
    // Every missed range has been looked up by now, so the list is emptied, also of ranges that
    // gave no entry.
    this.#put(renderNote(app.version, selection), { ...tracking, unresolved: [] }, { entryIds }, from);
  }

  /** The card and the record of it are one write. */
  #put(
    note: Pick<Card, 'title' | 'body'>,
    tracking: ReleaseTrackingRecord,
    delivery: Pick<Delivery, 'entryIds' | 'coverage'>,
    boundary: string,
  ): void {
    const { app, settings, cards, now } = this.#host;
    // Handed to the card service, which supplies the id of the new card; the delivery needs it to
    // lead back to that card.
    const keep = (cardId: string) => {
      const told = { ...delivery, cardId, deliveredAt: now(), boundary };
      const deliveries = { ...tracking.deliveries, [app.version]: told };
      // The baseline moves in the same write as the delivery, so a later start does not find one
      // without the other.
      settings.setReleaseTracking(this.#launched({ ...tracking, deliveries }));
    };
    cards.addRecordedSteerwrightNote(note, keep, { onTop: true, replies: false });
    // Comes after the write, because the view is read back from the settings and would lack the
    // new note before it.
    this.#host.delivered(this.view());
  }

  /**
   * Makes the running version the baseline. A profile that is set stays, and a record without one
   * becomes `fresh`.
   */
  #launched(tracking: ReleaseTrackingRecord): ReleaseTrackingRecord {
    const { version } = this.#host.app;
    return { ...tracking, profile: tracking.profile ?? 'fresh', baseline: { version, source: null } };
  }
}

/** The notes that made a card, the newest first. */
export function releaseNotesView({ deliveries }: ReleaseTrackingRecord, version: string): ReleaseNotesView {
  // The key is the version that the note was for, which need not be the running one. A delivery
  // without a card is left out, and one without entries is kept with `listed` false.
  const notes = Object.entries(deliveries).flatMap(([of, { cardId, entryIds, deliveredAt: shownAt }]) =>
    cardId === undefined
      ? []
      : { version: of, name: versionName(of), cardId, listed: entryIds.length > 0, shownAt },
  );
  // Sorted by when they were shown and not by version. The request to show a note without naming
  // one relies on the first being the newest.
  return {
    version,
    name: versionName(version),
    notes: notes.toSorted((one, other) => other.shownAt - one.shownAt),
  };
}
