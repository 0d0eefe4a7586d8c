/*
 * Gives the rest of the core typed access to the settings table. Most accessors pass an entry of
 * `SETTINGS` to `get` or `set`, which read and write that row as JSON; the look goes through
 * `readLook` and `writeLook`, and the keymap through its own reader. The store caches no values,
 * so two stores over one database see each other's writes. A setter replaces its whole row, except
 * for the look, whose fields are merged with what was saved.
 */
import type { Appearance } from '../../../shared/records/appearance.ts';
import type { DecisionsSettings, DecisionUses } from '../../../shared/records/decisions.ts';
import type { Dictation } from '../../../shared/records/dictation.ts';
import type { FirstRunRecord } from '../../../shared/records/firstRun.ts';
import {
  DEFAULT_SAVED_KEYMAP,
  readSavedKeymap,
  type SavedKeymap,
  type SavedKeymapRead,
} from '../../../shared/records/keymap.ts';
import type { Layout } from '../../../shared/records/layout.ts';
import type { ModelSlotsRecord } from '../../../shared/records/modelSlots.ts';
import type { ReleaseTrackingRecord } from '../../../shared/records/releaseTracking.ts';
import type { SharingState } from '../../../shared/records/sharing.ts';
import type { SummaryPoint } from '../../../shared/records/summaryPoint.ts';
import type { ModelRef } from '../../session/contract.ts';
import type { AppDatabase } from '../appDatabase.ts';
import { readLook, writeLook } from './look.ts';
import {
  type LaunchRecord,
  type PersonalVersion,
  type RoutingSettings,
  SETTINGS,
  type SteerwrightMovedFrom,
} from './records.ts';
import { readRow, readSetting, type Setting, writeRow, writeSetting } from './setting.ts';

/**
 * Handled as raw text and not as a `Setting`, because the answer also tells whether the row was
 * unreadable, which a plain fallback would hide.
 */
const KEYBOARD_ROW = 'keyboard';
/** The runbook "batches" had this id before. */
const FORMER_BATCHES_ID = 'queue';

/**
 * The person's choices and the core's small lasting records, one row each. A read never throws and never
 * writes over a row it can't read: it answers the default.
 */
export class SettingsStore {
  readonly #db: AppDatabase;
  /**
   * A copy of the shared entry, as its fallback depends on the key this store was given.
   */
  readonly #dictation: Setting<Dictation>;

  /** The dictation key is the one held until the person picks another. */
  constructor(db: AppDatabase, dictationKey?: string) {
    this.#db = db;
    const { fallback } = SETTINGS.dictation;
    // Builds new objects so that the shared `SETTINGS` entry stays as it is for other stores. With
    // `ControlRight` the fallback is the default dictation with that key; without an argument it
    // keeps the default key.
    this.#dictation = { ...SETTINGS.dictation, fallback: { ...fallback, key: dictationKey ?? fallback.key } };
  }

  /** Any setting without an accessor here, which is each new one: its owner declares the row, kept by the same rules. */
  get<T>(setting: Setting<T>): T {
    return readSetting(this.#db, setting);
  }

  set<T>(setting: Setting<T>, value: T): void {
    // The value isn't checked against the schema. One that the schema refuses is saved all the
    // same, and the next read answers the fallback.
    writeSetting(this.#db, setting, value);
  }

  /**
   * This read can write: the first one converts a wash saved in an earlier meaning and marks it as
   * converted.
   */
  getAppearance(): Appearance {
    return readLook(this.#db);
  }

  /**
   * To change one field, spread the look that was read: a colour theme, fonts or language left out
   * are taken away, while other fields left out stay saved.
   */
  setAppearance(look: Appearance): void {
    writeLook(this.#db, look);
  }

  getKeymap(): SavedKeymapRead {
    const row = readRow(this.#db, KEYBOARD_ROW);
    // An absent row is not an unreadable one: it gives the default keymap with `unreadable` false.
    // Text that exists is left to `readSavedKeymap` to judge.
    return row === undefined ? { saved: DEFAULT_SAVED_KEYMAP, unreadable: false } : readSavedKeymap(row);
  }

  setKeymap(keymap: SavedKeymap): void {
    writeRow(this.#db, KEYBOARD_ROW, JSON.stringify(keymap));
  }

  getLayout(): Layout {
    return this.get(SETTINGS.layout);
  }

  setLayout(layout: Layout): void {
    this.set(SETTINGS.layout, layout);
  }

  getDictation(): Dictation {
    return this.get(this.#dictation);
  }

  /**
   * The key is saved with the switch. Once dictation was merely turned off, the saved key holds,
   * and the constructor's key no longer matters.
   */
  setDictation(dictation: Dictation): void {
    this.set(this.#dictation, dictation);
  }

  getPersonalResourcesEnabled(): boolean {
    return this.get(SETTINGS.personalResources);
  }

  // Waits for computers that run work, which get the person's own resources.
  setPersonalResourcesEnabled(enabled: boolean): void {
    this.set(SETTINGS.personalResources, enabled);
  }

  // Waits for computers that run work, which get the person's own resources.
  getPersonalVersion(): PersonalVersion | null {
    return this.get(SETTINGS.personalVersion);
  }

  // Waits for computers that run work, which get the person's own resources.
  setPersonalVersion(version: PersonalVersion | null): void {
    this.set(SETTINGS.personalVersion, version);
  }

  getDecisions(): DecisionsSettings {
    return this.get(SETTINGS.decisions);
  }

  setDecisions(decisions: DecisionsSettings): void {
    this.set(SETTINGS.decisions, decisions);
  }

  getDecisionUses(): DecisionUses {
    return this.get(SETTINGS.decisionUses);
  }

  setDecisionUses(uses: DecisionUses): void {
    this.set(SETTINGS.decisionUses, uses);
  }

  getSteerwrightModel(): ModelRef | null {
    return this.get(SETTINGS.steerwrightModel);
  }

  /**
   * Leaves the account as it was; use `setSteerwrightBinding` where both change.
   */
  setSteerwrightModel(model: ModelRef | null): void {
    this.set(SETTINGS.steerwrightModel, model);
  }

  getSteerwrightAccount(): string | null {
    return this.get(SETTINGS.steerwrightAccount);
  }

  setSteerwrightAccount(accountId: string | null): void {
    this.set(SETTINGS.steerwrightAccount, accountId);
  }

  /** The model and its account change together or not at all. */
  setSteerwrightBinding(model: ModelRef | null, accountId: string | null): void {
    // Without the transaction, a failure between the two writes would leave the new model paired
    // with the old account.
    this.#db.transaction(() => {
      this.setSteerwrightModel(model);
      this.setSteerwrightAccount(accountId);
    });
  }

  getSteerwrightMovedFrom(): SteerwrightMovedFrom | null {
    return this.get(SETTINGS.steerwrightMovedFrom);
  }

  /**
   * Null doesn't remove the row but is saved as the text `null`, which reads back the same as an
   * absent row. The other nullable settings work alike.
   */
  setSteerwrightMovedFrom(movedFrom: SteerwrightMovedFrom | null): void {
    this.set(SETTINGS.steerwrightMovedFrom, movedFrom);
  }

  getSteerwrightSessionFile(): string | null {
    return this.get(SETTINGS.steerwrightSessionFile);
  }

  setSteerwrightSessionFile(file: string | null): void {
    this.set(SETTINGS.steerwrightSessionFile, file);
  }

  getSteerwrightClaudeSession(): string | null {
    return this.get(SETTINGS.steerwrightClaudeSession);
  }

  setSteerwrightClaudeSession(session: string | null): void {
    this.set(SETTINGS.steerwrightClaudeSession, session);
  }

  getSummaryPoint(): SummaryPoint {
    return this.get(SETTINGS.summaryPoint);
  }

  setSummaryPoint(point: SummaryPoint): void {
    this.set(SETTINGS.summaryPoint, point);
  }

  getRoutingSettings(): RoutingSettings {
    return this.get(SETTINGS.routing);
  }

  setRoutingSettings(routing: RoutingSettings): void {
    this.set(SETTINGS.routing, routing);
  }

  getModelSlots(): ModelSlotsRecord {
    return this.get(SETTINGS.modelSlots);
  }

  setModelSlots(slots: ModelSlotsRecord): void {
    this.set(SETTINGS.modelSlots, slots);
  }

  getAllowancePrices(): ReadonlyMap<string, number> {
    // Builds a new map for each call, so a change to it never reaches the saved prices.
    return new Map(Object.entries(this.get(SETTINGS.allowancePrices)));
  }

  setAllowancePrices(prices: ReadonlyMap<string, number>): void {
    // Prices missing from the map are dropped. Each must be above 0: a single 0 is saved, but then
    // fails the schema for the whole row, and the next read gives no prices at all.
    this.set(SETTINGS.allowancePrices, Object.fromEntries(prices));
  }

  getRunbookStates(): Readonly<Record<string, boolean>> {
    // Takes the earlier id out of the answer, so callers never see `queue` and don't write it
    // back.
    const { [FORMER_BATCHES_ID]: former, ...states } = this.get(SETTINGS.runbooks);
    // The order of the spread decides: a saved `batches` overrides the former value.
    // `{"queue":false,"batches":true}` gives `batches` true, and `{"queue":false}` gives it false.
    return former === undefined ? states : { batches: former, ...states };
  }

  setRunbookStates(states: Readonly<Record<string, boolean>>): void {
    // Replaces all the switches, so a caller passes the full record; a runbook left out loses its
    // saved state.
    this.set(SETTINGS.runbooks, states);
  }

  getSharing(): SharingState {
    return this.get(SETTINGS.sharing);
  }

  setSharing(sharing: SharingState): void {
    this.set(SETTINGS.sharing, sharing);
  }

  getShowInDock(): boolean {
    return this.get(SETTINGS.showInDock);
  }

  setShowInDock(show: boolean): void {
    this.set(SETTINGS.showInDock, show);
  }

  getReleaseTracking(): ReleaseTrackingRecord {
    return this.get(SETTINGS.releaseTracking);
  }

  setReleaseTracking(record: ReleaseTrackingRecord): void {
    this.set(SETTINGS.releaseTracking, record);
  }

  getFirstRun(): FirstRunRecord {
    return this.get(SETTINGS.firstRun);
  }

  setFirstRun(record: FirstRunRecord): void {
    this.set(SETTINGS.firstRun, record);
  }

  /**
   * Before anything was saved this answers a settled launch with a count of 0, so a first start
   * doesn't look like one after a failure.
   */
  getLaunchRecord(): LaunchRecord {
    return this.get(SETTINGS.launch);
  }

  setLaunchRecord(record: LaunchRecord): void {
    this.set(SETTINGS.launch, record);
  }
}
