import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Card } from '../../shared/cards/card.ts';
import {
  cardChangedMeanwhile,
  cardGone,
  panelIdTaken,
  runbookAdded,
  runbookAddedInPlace,
  runbookIdTaken,
  runbookRemoved,
} from '../../shared/i18n/messages.ts';
import type { RunbookManifest } from '../../shared/records/runbook.ts';
import type { CardClick, ClickOutcome } from '../cards/cardClick.ts';
import type { CardService } from '../cards/cardService.ts';
import type { HostCard } from '../cards/hostCard.ts';
import { CardChoiceUnavailableError } from '../cards/press.ts';
import { Listeners } from '../common/listeners.ts';
import { removeAll } from '../common/removeWhole.ts';
import { withoutSignIns } from '../git/gitProcess.ts';
import type { PanelHolder } from '../personal/building/liveBuilds.ts';
import type { InstalledPanel, InstalledPanels } from '../personal/extensions/personalExtensions.ts';
import { readRunbook } from '../runbooks/readRunbook.ts';
import type { AddedRunbook, Runbooks } from '../runbooks/runbooks.ts';
import { consentActions, consentCard, consentCardId } from './consentCard.ts';
import type { PluginFetcher } from './pluginFetcher.ts';
import type { PluginRecord, PluginRecords } from './pluginRecords.ts';
import { isSamePlace, type PluginPlace, PluginSourceError } from './pluginSource.ts';
import { type FetchedRunbook, holdsRunbook, readAddedRunbook } from './readAddedRunbook.ts';
import { type FetchedPanel, readPanel } from './readPanel.ts';
import { runbookConsentCard } from './runbookConsent.ts';

export interface PluginInstallerOptions {
  readonly stagingDir: string;
  readonly pluginsDir: string;
  readonly records: PluginRecords;
  readonly fetcher: Pick<PluginFetcher, 'fetch'>;
  readonly cards: {
    has(cardId: string): boolean;
    readonly hostCards: Pick<CardService['hostCards'], 'raiseHostCard'>;
  };
  /** Whose panel has the id. */
  readonly holderOf: (id: string) => PanelHolder | undefined;
  /** Whether panels that aren't the app's own are shown at all. */
  readonly areShown: () => boolean;
  /** What keeps the panel in a folder from being compiled; whatever it makes goes into `outputDir`. */
  readonly compileFault: (id: string, dir: string, outputDir: string) => Promise<string | undefined>;
  /** Empties what a panel of that id kept. */
  readonly emptyStore: (id: string) => void;
  readonly runbooks: Pick<Runbooks, 'addedChanged' | 'isTaken' | 'set' | 'turnedOffBy'>;
  /** A line in Activity. */
  readonly tell: (text: string) => void;
}

/** What an install came to, in words for the steerwright, with the card that asks the captain. */
export interface InstallAnswer {
  readonly text: string;
  readonly cardId?: string;
}

/**
 * Adds panels and runbooks that others made. Nothing of one is run, shown, told to an agent or in the way of anything until
 * the captain says yes on its card, and nothing stays of what they didn't add.
 */
export class PluginInstaller implements InstalledPanels {
  readonly #options: PluginInstallerOptions;
  readonly #changes = new Listeners<[]>();

  constructor(options: PluginInstallerOptions) {
    this.#options = options;
  }

  /** Hears whenever other panels are added than before, or other versions. */
  get subscribe() {
    return this.#changes.subscribe;
  }

  /** The panels that the captain added. */
  installed(): readonly InstalledPanel[] {
    const { records, pluginsDir } = this.#options;
    return records
      .installed()
      .filter(({ kind }) => kind === 'panel')
      .map(({ id, name, maxBytes }) => ({
        ...{ id, dir: join(pluginsDir, id), by: name },
        ...(maxBytes !== undefined && { maxBytes }),
      }));
  }

  /** The runbooks that the captain added. */
  runbooks(): readonly AddedRunbook[] {
    const { records, pluginsDir } = this.#options;
    return records
      .installed()
      .flatMap(({ id, kind }) => (kind === 'runbook' ? { id, folder: join(pluginsDir, id) } : []));
  }

  /** Fetches a panel or a runbook and asks the captain for it; answers in a sentence for them why that can't be. */
  async install(asked: PluginPlace, signal?: AbortSignal): Promise<InstallAnswer> {
    const { stagingDir, fetcher } = this.#options;
    const { source } = asked;
    const spec = asked.spec.trim();
    // An address can hold a token. Its host is given that, and no card or record.
    const place = { source, spec: withoutSignIns(spec) };
    const workDir = join(stagingDir, `${FETCH}${randomUUID()}`);
    try {
      const fetched = await fetcher.fetch({ source, spec, workDir, signal });
      const files = join(workDir, 'files');
      if (holdsRunbook(fetched)) return this.#stageRunbook(readAddedRunbook(files, fetched), place, files);
      const panel = readPanel(fetched, place);
      const fault = await this.#options.compileFault(panel.id, files, join(workDir, 'compiled'));
      if (fault !== undefined) throw new PluginSourceError(`It can't be drawn: ${fault}`);
      return this.#stage(panel, place, files);
    } catch (error) {
      if (error instanceof PluginSourceError) return { text: `Nothing was added. ${error.message}` };
      throw error;
    } finally {
      await removeAll(workDir);
    }
  }

  /** A saved consent card with what its buttons do. */
  cardAgain({ id, title, body }: Card): HostCard {
    return { id, title, meta: '', body, actions: consentActions((click) => this.#add(click)) };
  }

  /** Removes the panel that was added under an id; answers whether there was one. */
  remove(id: string): Promise<boolean> {
    return this.#remove(id, 'panel');
  }

  /** Removes an added runbook, and says what came of it. */
  async removeRunbook(id: string): Promise<string> {
    const { records, pluginsDir, tell, runbooks } = this.#options;
    const record = records.get(id);
    if (record?.kind !== 'runbook') return 'That added runbook is not available.';
    const { manifest } = readRunbook(join(pluginsDir, id), id, 'installed');
    if (!(await this.#remove(id, 'runbook'))) return 'That runbook is not added.';
    runbooks.addedChanged();
    tell(runbookRemoved({ name: manifest?.name ?? id, author: record.name || 'its author' }));
    return 'The runbook was removed; the feed line is the answer.';
  }

  async #remove(id: string, kind: PluginRecord['kind']): Promise<boolean> {
    const { records, pluginsDir } = this.#options;
    const added = records.installed().find((record) => record.id === id && record.kind === kind);
    if (added === undefined) return false;
    records.forget(added);
    await removeAll(join(pluginsDir, id));
    this.#changes.tell();
    return true;
  }

  /** At the app's start: ends what the last run had begun, and leaves nothing of what the captain didn't add. */
  reconcile(): void {
    const { records, stagingDir, pluginsDir } = this.#options;
    this.#dropUnasked();
    const staged = new Set(records.staged().map(({ id }) => id));
    const installed = new Set(records.installed().map(({ id }) => id));
    for (const name of namesIn(stagingDir)) {
      if (staged.has(name)) continue;
      if (installed.has(name)) this.#bringIn(name);
      else deleteFolder(join(stagingDir, name));
    }
    for (const name of namesIn(pluginsDir)) {
      if (!installed.has(name)) deleteFolder(join(pluginsDir, name));
    }
  }

  #stage(panel: FetchedPanel, place: PluginPlace, files: string): InstallAnswer {
    const { areShown } = this.#options;
    const { id, name, manifest } = panel;
    const maxBytes = manifest.storage?.kv.maxBytes;
    const record = { id, kind: 'panel', name, ...place, maxBytes } as const;
    this.#asks(record, files, (isUpdate) => consentCard(panel, place, isUpdate, (click) => this.#add(click)));
    const off = areShown()
      ? ''
      : ' Their panels are turned off: it shows once they turn them on in Settings, General.';
    return {
      cardId: consentCardId(id),
      text: `A card asks the user whether to add "${panel.title}". It is added once they press "Add it" there; raise no card of your own for it.${off}`,
    };
  }

  #stageRunbook(runbook: FetchedRunbook, place: PluginPlace, files: string): InstallAnswer {
    const { runbooks } = this.#options;
    const { id, name, author } = runbook.manifest;
    const turnsOff = runbooks.turnedOffBy(runbook.manifest);
    const record = { id, kind: 'runbook', name: author, ...place } as const;
    this.#asks(record, files, (isUpdate) =>
      runbookConsentCard(runbook, { place, isUpdate, turnsOff }, (click) => this.#add(click)),
    );
    return {
      cardId: consentCardId(id),
      text: `A card asks the user whether to add the runbook "${name}". It is added once they press "Add it" there; raise no card of your own for it.`,
    };
  }

  /** Nothing is awaited here: a press on the card finds all of one version, or all of the other. */
  #asks(record: Omit<PluginRecord, 'staged'>, files: string, card: (isUpdate: boolean) => HostCard): void {
    const { stagingDir, records, cards } = this.#options;
    const { id, kind } = record;
    this.#dropUnasked();
    const held = [...records.installed(), ...records.staged()].filter((one) => one.id === id);
    if (this.#isTaken(record) || held.some((one) => one.kind !== kind || !isSamePlace(one, record))) {
      throw new PluginSourceError(`Its id "${id}" is already taken by another ${kind}.`);
    }
    records.stage(record);
    moveFolder(files, join(stagingDir, id));
    cards.hostCards.raiseHostCard(card(held.some(({ staged }) => !staged)));
  }

  /** Whether somebody has the id who isn't among the records. That can change while the card waits. */
  #isTaken({ id, kind }: Pick<PluginRecord, 'id' | 'kind'>): boolean {
    const { holderOf, runbooks } = this.#options;
    if (kind === 'runbook') return runbooks.isTaken(id);
    const holder = holderOf(id);
    return holder !== undefined && holder !== 'added';
  }

  #add({ card, pressedOffer }: CardClick): ClickOutcome {
    const { records, emptyStore, stagingDir, runbooks } = this.#options;
    const staged = records.staged().find(({ id }) => consentCardId(id) === card.id);
    if (staged === undefined) throw new CardChoiceUnavailableError(cardGone());
    if (pressedOffer !== undefined && pressedOffer !== card.offerId) {
      throw new CardChoiceUnavailableError(cardChangedMeanwhile());
    }
    const { id } = staged;
    if (this.#isTaken(staged)) {
      throw new CardChoiceUnavailableError(
        staged.kind === 'panel' ? panelIdTaken({ id }) : runbookIdTaken({ id }),
      );
    }
    const isNew = !records.installed().some((record) => record.id === id);
    const runbook =
      staged.kind === 'runbook' ? readRunbook(join(stagingDir, id), id, 'installed').manifest : undefined;
    const replaced = runbook && runbooks.turnedOffBy(runbook);
    return {
      alongside: () => records.install(id),
      afterwards: () => {
        // What a panel kept that had the id before is none of this one's.
        if (isNew) emptyStore(id);
        this.#bringIn(id);
        if (runbook) this.#runbookCame(runbook, isNew, replaced);
        this.#changes.tell();
      },
    };
  }

  #runbookCame({ id, name, author }: RunbookManifest, isNew: boolean, replaced: string | undefined): void {
    const { runbooks, tell } = this.#options;
    if (isNew) runbooks.addedChanged(id);
    else if (replaced !== undefined) runbooks.set(id, true);
    else runbooks.addedChanged();
    tell(
      replaced === undefined
        ? runbookAdded({ name, author })
        : runbookAddedInPlace({ name, author, replaced }),
    );
  }

  /** What the captain said yes to takes its place. */
  #bringIn(id: string): void {
    const { stagingDir, pluginsDir } = this.#options;
    moveFolder(join(stagingDir, id), join(pluginsDir, id));
  }

  /** Whoever declined a card, or lost it, was not asked. The folder goes first: without its record, it would count as agreed to. */
  #dropUnasked(): void {
    const { records, stagingDir, cards } = this.#options;
    for (const record of records.staged()) {
      if (cards.has(consentCardId(record.id))) continue;
      deleteFolder(join(stagingDir, record.id));
      records.forget(record);
    }
  }
}

/** What begins the name of a folder that a fetch works in. No id has such a sign. */
const FETCH = '.fetch-';

function namesIn(folder: string): readonly string[] {
  return existsSync(folder) ? readdirSync(folder) : [];
}

function moveFolder(from: string, to: string): void {
  deleteFolder(to);
  mkdirSync(dirname(to), { recursive: true });
  renameSync(from, to);
}

function deleteFolder(folder: string): void {
  rmSync(folder, { recursive: true, force: true });
}
