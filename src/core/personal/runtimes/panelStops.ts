/*
 * Keeps stops of panel servers as rows of panel_stops and tells subscribers the panel's id once a
 * row has changed. A stop is inserted by hold, may have its termination updated by incident id,
 * and is found again by panel and version until release deletes it. Nothing is cached, so each
 * lookup asks the database.
 */
import type { PanelStop } from '../../../shared/panels/snapshot.ts';
import { Listeners } from '../../common/listeners.ts';
import type { AppDatabase } from '../../storage/appDatabase.ts';
import { numberColumn, optionalNumber, optionalText, type Row, textColumn } from '../../storage/columns.ts';
import { prepared } from '../../storage/statements.ts';
import type { PanelServerIdentity } from '../extensions/panelServers.ts';

/**
 * Which server modules of panels were stopped. A stop is held for the very version that stopped, so that a mended one
 * starts by itself.
 */
export class PanelStops {
  readonly #db: AppDatabase;
  readonly #changes = new Listeners<[panel: string]>();

  constructor(db: AppDatabase) {
    this.#db = db;
  }

  get subscribe() {
    return this.#changes.subscribe;
  }

  /**
   * The version must match exactly: a stop held for version A leaves version B free to start. Of
   * several, the newest counts.
   */
  holding({ id, version }: PanelServerIdentity): PanelStop | null {
    const row = prepared(
      this.#db,
      'SELECT * FROM panel_stops WHERE panel = ? AND version = ? ORDER BY at DESC LIMIT 1',
    ).get(id, version);
    return row ? stopOf(row) : null;
  }

  hold(panel: string, stop: PanelStop): void {
    prepared(
      this.#db,
      `INSERT INTO panel_stops (panel, incident_id, reason, at, silent_ms, termination, version)
        VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ).run(panel, stop.incidentId, stop.reason, stop.at, stop.silentMs, stop.termination, stop.version);
    this.#changes.tell(panel);
  }

  /** Notes whether the end of the process was seen. */
  ended(panel: string, incidentId: string, termination: PanelStop['termination']): void {
    const { changes } = prepared(
      this.#db,
      'UPDATE panel_stops SET termination = ? WHERE panel = ? AND incident_id = ?',
    ).run(termination, panel, incidentId);
    // No row matches once release has deleted the stop, and then nobody is told.
    if (changes > 0) this.#changes.tell(panel);
  }

  /** Lets a panel start again; answers whether it was held. */
  release(panel: string): boolean {
    // Drops the stops of every version, so no older row can hold the panel again.
    const { changes } = prepared(this.#db, 'DELETE FROM panel_stops WHERE panel = ?').run(panel);
    if (changes > 0) this.#changes.tell(panel);
    return changes > 0;
  }
}

/**
 * Any reason but 'exited' reads as 'unresponsive', and any termination but the two settled ones as
 * 'pending'.
 */
function stopOf(row: Row): PanelStop {
  const termination = optionalText(row, 'termination');
  return {
    incidentId: textColumn(row, 'incident_id'),
    reason: row.reason === 'exited' ? 'exited' : 'unresponsive',
    at: numberColumn(row, 'at'),
    silentMs: optionalNumber(row, 'silent_ms') ?? null,
    termination: termination === 'confirmed' || termination === 'unconfirmed' ? termination : 'pending',
    version: optionalText(row, 'version') ?? '',
  };
}
