import { join } from 'node:path';
import { z } from 'zod';
import type {
  PanelIntegrationAnswer,
  PanelIntegrationCall,
  PanelIntegrationLook,
} from '../../../shared/channels/panels.ts';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { isRecord } from '../../../shared/common/isRecord.ts';
import { utf8ByteLength } from '../../../shared/common/utf8.ts';
import { panelMarkAsking, panelMarkDeclined } from '../../../shared/i18n/messages.ts';
import { withoutFences } from '../../../shared/outsideWords.ts';
import { panelEventKey } from '../../../shared/panels/frameConfig.ts';
import { type PanelEventEntry, panelEventEntrySchema } from '../../../shared/panels/panelEvents.ts';
import {
  PERSONAL_STORE_VALUE_MAX_BYTES,
  type StoreSlice,
  type StoreValue,
  storeValueSchema,
} from '../../../shared/panels/panelStore.ts';
import type { PanelFailingRead, PanelRead, PanelStatus } from '../../../shared/panels/snapshot.ts';
import { RecordFile } from '../../common/recordFile.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import type { PersonalExtensions, ReachingPanel } from '../../personal/extensions/personalExtensions.ts';
import type { PersonalStore } from '../../personal/personalStore.ts';
import { IntegrationRefusal } from '../integrationBinding.ts';
import type { IntegrationsService } from '../integrationsService.ts';

export interface PanelIntegrationsHost {
  /** The folder of the integrations' own files. */
  readonly folder: string;
  readonly integrations: Pick<IntegrationsService, 'asks' | 'calls' | 'for'>;
  readonly panels: Pick<PersonalExtensions, 'outsideChanged' | 'reaching'>;
  readonly store: Pick<PersonalStore, 'get' | 'set'>;
  readonly now: () => number;
}

/** By panel and by event, up to where it was told. */
const cursorsSchema = z.record(z.string(), z.record(z.string(), z.string()));
const MINUTE_MS = 60_000;
/** The clock's minutes are not exact, and a look that is a moment early must not wait for the next. */
const EARLY_MS = MINUTE_MS / 2;

/** What panels do with the integrations that their manifests name: calls, and events that come into their stores. */
export class PanelIntegrations {
  readonly #host: PanelIntegrationsHost;
  readonly #cursors: RecordFile<z.infer<typeof cursorsSchema>>;
  readonly #lookedAt = new Map<string, number>();
  #isClosed = false;
  readonly #looking = new Map<string, Promise<void>>();
  /** By panel, and by what it reads. */
  readonly #failing = new Map<string, Map<string, PanelFailingRead>>();

  constructor(host: PanelIntegrationsHost) {
    this.#host = host;
    this.#cursors = new RecordFile(join(host.folder, 'panel-events.json'), cursorsSchema, {});
  }

  async call({
    integration,
    action,
    input = {},
    ...slice
  }: PanelIntegrationCall): Promise<PanelIntegrationAnswer> {
    const panel = this.#panel(slice);
    if (!panel) return { refused: GONE };
    if (!isRecord(input)) return { refused: 'The input of an action is an object.' };
    const read = { kind: 'call', place: integration, action } as const;
    const served = await this.#host.integrations
      .for({ kind: 'panel', key: panel.key })
      .call({ integration, action, input });
    if (served.isFailure) this.#report(panel.key, read, true);
    else if (served.refused === undefined) this.#report(panel.key, read, false);
    if (served.held) {
      const words = served.held === 'asking' ? panelMarkAsking : panelMarkDeclined;
      return { refused: words({ place: integration }) };
    }
    // A panel draws the words, and reads them as the service wrote them.
    const text = withoutFences(served.text);
    return served.refused === undefined ? { text } : { refused: text };
  }

  /** What a panel may do with an integration, as plain data. */
  show({ integration, ...slice }: PanelIntegrationLook): StoreValue {
    const panel = this.#panel(slice);
    if (!panel) throw new Error(GONE);
    return storeValueSchema.parse(
      this.#host.integrations.for({ kind: 'panel', key: panel.key }).show(integration),
    );
  }

  /** Lets a panel ask the captain once more; answers whether it holds such an ask. */
  askAgain(surface: string, integration: string, action: string): boolean {
    const panel = this.#panel({ extensionId: surface });
    return panel !== undefined && this.#host.integrations.calls.askAgain(panel.key, integration, action);
  }

  /** What the captain is told of a panel's reads and asks. */
  statusOf(key: string): Pick<PanelStatus, 'failing' | 'integrationAsks'> {
    const failing = [...(this.#failing.get(key)?.values() ?? [])].filter(({ read }) =>
      this.#reads(key, read),
    );
    const asks = this.#host.integrations.asks.held(key).map(({ ask, state }) => ({
      ...{ integration: ask.integration, place: ask.place, action: ask.action },
      state: state === 'declined' ? ('declined' as const) : ('asking' as const),
    }));
    return {
      ...(failing.length > 0 && { failing }),
      ...(asks.length > 0 && { integrationAsks: asks }),
    };
  }

  /** Whether a panel can still read that: its manifest may name it no longer, and the integration may be gone. */
  #reads(key: string, read: PanelRead): boolean {
    if (read.kind === 'background') return true;
    const reach = this.#host.panels.reaching().find((panel) => panel.key === key)?.reach ?? {};
    const named = Object.hasOwn(reach, read.place) ? reach[read.place] : undefined;
    const isNamed =
      read.kind === 'call' ? named?.actions.includes(read.action) : named?.events.includes(read.event);
    const connected = this.#host.integrations.for({ kind: 'panel', key }).list();
    return isNamed === true && connected.some(({ name }) => name === read.place);
  }

  /** Looks for the events that are due. */
  pass(now: number): void {
    for (const panel of this.#host.panels.reaching()) {
      for (const [integration, { events }] of Object.entries(panel.reach)) {
        for (const event of events) this.#lookIfDue(panel, integration, event, now);
      }
    }
  }

  /** What a look still finds is left for the next start. */
  close(): void {
    this.#isClosed = true;
  }

  /** Settles once every look that is under way has ended. */
  async settled(): Promise<void> {
    await Promise.all(this.#looking.values());
  }

  #panel(slice: StoreSlice): ReachingPanel | undefined {
    return this.#host.panels
      .reaching()
      .find(({ id, draft }) => id === slice.extensionId && draft === (slice.draft === true));
  }

  #lookIfDue(panel: ReachingPanel, integration: string, event: string, now: number): void {
    const key = JSON.stringify([panel.key, integration, event]);
    const shown = this.#host.integrations.for({ kind: 'panel', key: panel.key }).eventOf(integration, event);
    const last = this.#lookedAt.get(key);
    const every = (shown?.every ?? 1) * MINUTE_MS;
    if (this.#looking.has(key) || (last !== undefined && last <= now && now - last < every - EARLY_MS))
      return;
    this.#lookedAt.set(key, now);
    const look = this.#look(panel, integration, event).finally(() => this.#looking.delete(key));
    this.#looking.set(key, look);
  }

  async #look({ key, store }: ReachingPanel, integration: string, event: string): Promise<void> {
    const read = { kind: 'event', place: integration, event } as const;
    const name = JSON.stringify([integration, event]);
    try {
      const cursor = this.#cursors.read()[key]?.[name];
      const found = await this.#host.integrations
        .for({ kind: 'panel', key })
        .look(integration, event, cursor);
      if (this.#isClosed) return;
      if (found.items.length > 0) this.#tell(store, panelEventKey(integration, event), found.items);
      if (found.cursor !== cursor) {
        const cursors = this.#cursors.readSaved();
        this.#cursors.write({ ...cursors, [key]: { ...cursors[key], [name]: found.cursor } });
      }
      this.#report(key, read, false);
    } catch (error) {
      // What the captain paused or removed is no failure of the panel's.
      if (error instanceof IntegrationRefusal || this.#isClosed) return;
      console.warn(`[integrations] ${key} could not hear ${event}: ${redactSecretWords(errorWords(error))}`);
      this.#report(key, read, true);
    }
  }

  /** The newest that fit. The panel knows an entry that it hasn't seen by its time. */
  #tell(store: string, key: string, items: readonly StoreValue[]): void {
    const { data: before } = panelEventEntrySchema.safeParse(this.#host.store.get(store, key));
    const at = Math.max(this.#host.now(), before ? before.at + 1 : 0);
    let left = PERSONAL_STORE_VALUE_MAX_BYTES - JSON.stringify({ at, items: [] }).length;
    const first = items.findLastIndex((item) => {
      left -= utf8ByteLength(JSON.stringify(item)) + 1;
      return left < 0;
    });
    this.#host.store.set(store, key, { at, items: items.slice(first + 1) } satisfies PanelEventEntry);
  }

  #report(panel: string, read: PanelRead, isFailure: boolean): void {
    const reads = this.#failing.get(panel) ?? new Map<string, PanelFailingRead>();
    const name = JSON.stringify(read);
    const before = reads.get(name);
    if (!isFailure && !before) return;
    if (isFailure) {
      const { since = this.#host.now(), tries = 0 } = before ?? {};
      reads.set(name, { read, since, tries: tries + 1 });
    } else reads.delete(name);
    this.#failing.set(panel, reads);
    this.#host.panels.outsideChanged();
  }
}

const GONE = 'This panel is no longer there.';
