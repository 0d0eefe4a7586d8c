import type { AddedServer, IntegrationPatch } from '../../shared/channels/integrations.ts';
import { oneLine } from '../../shared/common/oneLine.ts';
import {
  integrationAddCancelled,
  integrationKindNone,
  integrationNameTaken,
  integrationNoticeRefusal,
  integrationRemoved,
  integrationSettingsUnreadable,
  integrationSignInNone,
} from '../../shared/i18n/messages.ts';
import {
  INTEGRATION_KIND_NAMES,
  type IntegrationKind,
  type IntegrationsView,
} from '../../shared/integrations/integrationsView.ts';
import { NOTICE_ACCEPTED } from '../../shared/integrations/notice.ts';
import type { KeptWords } from '../storage/outsideWordsStore.ts';
import { isUnsafeDataReader } from '../tasks/readerWords.ts';
import { type IntegrationAskHost, IntegrationAskStore } from './integrationAskStore.ts';
import {
  type IntegrationBinding,
  type IntegrationCaller,
  type IntegrationEventSpec,
  type IntegrationLook,
  IntegrationRefusal,
} from './integrationBinding.ts';
import {
  type IntegrationCall,
  IntegrationCalls,
  type IntegrationCallsHost,
  READER_LABEL,
  undeclaredIntegrationMessage,
} from './integrationCalls.ts';
import { type ConnectedRow, IntegrationRows } from './integrationRows.ts';
import { type IntegrationSettings, IntegrationSettingsStore } from './integrationSettingsStore.ts';
import { IntegrationSignIns, type IntegrationSignInsHost, type RunsSignIn } from './integrationSignIns.ts';
import { rowListed, rowShown, rowView } from './integrationsShown.ts';
import type { SavedOutsideData } from './outsideWords/savedOutsideData.ts';

export interface IntegrationsHost extends Pick<IntegrationCallsHost, 'now' | 'panelReach' | 'tasks'> {
  /** The folder of the integrations' own files. */
  readonly folder: string;
  readonly bindings: readonly IntegrationBinding[];
  readonly asks: IntegrationAskHost & { now(): number };
  /** What is saved of words that may be kept for some days only. */
  readonly savedWords: Pick<
    SavedOutsideData,
    'deleteNow' | 'deleting' | 'noteRead' | 'onDeleting' | 'readByPanel'
  >;
  readonly openSignInPage: IntegrationSignInsHost['openSignInPage'];
  /** Hears the whole view whenever anything of it changes. */
  readonly push: (view: IntegrationsView) => void;
}

/** The outside services that the captain connected: what there is, how they set it, and the one road to it. */
export class IntegrationsService {
  readonly #host: IntegrationsHost;
  readonly #settings: IntegrationSettingsStore;
  readonly #rows: IntegrationRows;
  readonly #ends: readonly (() => void)[];
  readonly #adding = new Set<() => void>();
  readonly asks: IntegrationAskStore;
  readonly calls: IntegrationCalls;
  readonly signIns: IntegrationSignIns;

  constructor(host: IntegrationsHost) {
    this.#host = host;
    this.#settings = new IntegrationSettingsStore(host.folder);
    this.#rows = new IntegrationRows(host.bindings, this.#settings);
    this.asks = new IntegrationAskStore(host.folder, host.asks);
    this.calls = new IntegrationCalls({
      ...host,
      rows: this.#rows,
      asks: this.asks,
      noteRead: (caller, words) => host.savedWords.noteRead(caller, words),
      readByPanel: (key) => host.savedWords.readByPanel(key),
      allowAlways: (id, action) => this.setRule(id, action, true),
    });
    this.signIns = new IntegrationSignIns({
      openSignInPage: host.openSignInPage,
      changed: () => this.#changed(),
    });
    const changed = () => void this.#changed();
    this.#ends = [
      host.savedWords.onDeleting(changed),
      ...host.bindings.map((binding) => binding.onChange(changed)),
    ];
  }

  view(): IntegrationsView {
    const problem = this.#settings.isReadable
      ? undefined
      : integrationSettingsUnreadable({ folder: this.#settings.folder });
    const { deleting } = this.#host.savedWords;
    return {
      integrations: this.#rows.all().map((row) => rowView(row, problem)),
      addable: this.#host.bindings.flatMap((binding) => {
        const { kind } = binding;
        const how = binding.addable();
        return how ? [{ kind, name: INTEGRATION_KIND_NAMES[kind], ...how }] : [];
      }),
      ...(deleting && { deleting }),
      ...this.signIns.view,
    };
  }

  hasConnections(): boolean {
    return this.#host.bindings.some((binding) => binding.hasConnections());
  }

  configure(id: string, { name, paused, actions = {} }: IntegrationPatch): IntegrationsView {
    const row = this.#row(id);
    const own = name === undefined ? undefined : oneLine(name ?? '');
    if (own !== undefined) this.#checkName(row, own || row.connection.name);
    return this.#change(id, (settings) => {
      const off = new Set(settings.off);
      for (const [action, isOn] of Object.entries(actions)) isOn ? off.delete(action) : off.add(action);
      const { name: before, ...others } = settings;
      const named = own === undefined ? before : own;
      return { ...others, ...(named && { name: named }), paused: paused ?? settings.paused, off };
    });
  }

  /** The kinds of words that may be kept for some days only, each with the integrations that bring them. */
  keptWords(): readonly (KeptWords & { readonly names: readonly string[] })[] {
    return this.#host.bindings.flatMap(({ kind, fence, keptDays }) => {
      const rows = this.#rows.all().filter(({ binding }) => binding.kind === kind);
      const names = rows.map(({ name }) => name);
      return fence === undefined || keptDays === undefined ? [] : { label: fence, keptDays, names };
    });
  }

  /** Lets an action run without the captain's click from now on, or no longer. */
  setRule(id: string, action: string, isAlways: boolean): IntegrationsView {
    const { settings: now, connection } = this.#row(id);
    const always = new Set(now.always);
    isAlways ? always.add(action) : always.delete(action);
    const { account, actions } = connection;
    const reading = new Set(now.reading).difference(new Set([action]));
    if (isAlways && actions.some(({ name, effect }) => name === action && effect === 'reads')) {
      reading.add(action);
    }
    return this.#change(id, ({ account: _, ...settings }) => ({
      ...{ ...settings, always, reading },
      ...(account !== undefined && { account }),
    }));
  }

  /** Keeps the captain's own application for a kind that is signed in to through one. */
  async keepClient(kind: IntegrationKind, file: string): Promise<IntegrationsView> {
    const binding = this.#host.bindings.find((one) => one.kind === kind);
    if (!binding?.keepClient) throw new Error(integrationSignInNone({ name: INTEGRATION_KIND_NAMES[kind] }));
    await binding.keepClient(file);
    return this.view();
  }

  /** Adds what is connected by describing it. Where it asks for a sign-in, that opens only for a captain who waits for it. */
  async add(server: AddedServer, maySignIn: boolean): Promise<IntegrationsView> {
    const binding = this.#host.bindings.find(({ kind }) => kind === 'mcp');
    if (!binding?.add) throw new Error(integrationKindNone({ name: INTEGRATION_KIND_NAMES.mcp }));
    const isTaken = this.#rows.all().some(({ name }) => name === server.name);
    if (isTaken) throw new Error(integrationNameTaken({ name: server.name }));
    const stop = new AbortController();
    const end = () => stop.abort(new Error(integrationAddCancelled({ name: server.name })));
    const signsIn: RunsSignIn = (signIn) => this.signIns.run(server.name, signIn);
    this.#adding.add(end);
    try {
      await binding.add(server, maySignIn ? signsIn : undefined, stop.signal);
    } finally {
      this.#adding.delete(end);
    }
    return this.view();
  }

  /** Ends what the captain waits for: a sign-in, or a server that is being added. */
  cancel(): void {
    this.signIns.cancel();
    for (const end of this.#adding) end();
  }

  /** Signs in to one more service of a kind, or by a row's id to that one anew. */
  async signIn(what: string, notice?: typeof NOTICE_ACCEPTED): Promise<IntegrationsView> {
    const row = this.#rows.byId(what);
    const binding = row?.binding ?? this.#host.bindings.find(({ kind }) => kind === what);
    if (binding === undefined) throw new Error(integrationRemoved());
    const kindName = INTEGRATION_KIND_NAMES[binding.kind];
    if (binding.hasNotice && notice !== NOTICE_ACCEPTED) {
      throw new Error(integrationNoticeRefusal({ name: kindName }));
    }
    if (binding.turnOn) {
      binding.turnOn();
      return this.view();
    }
    if (!binding.signIn) throw new Error(integrationSignInNone({ name: kindName }));
    await this.signIns.run(row?.name ?? kindName, async (signal, opens) =>
      binding.signIn?.(signal, { opens, ...(row && { again: row.connection.id }) }),
    );
    return this.view();
  }

  /** Asks the services of a kind how they are. */
  async check(kind: IntegrationKind): Promise<IntegrationsView> {
    const rows = this.#rows.all().filter(({ binding }) => binding.kind === kind);
    await Promise.all(rows.map(({ binding, connection }) => binding.check(connection.id)));
    return this.view();
  }

  async remove(id: string): Promise<IntegrationsView> {
    const { binding } = this.#row(id);
    // Should the app end in between, a later row by the same id finds nothing allowed.
    this.#change(id, (settings) => ({ ...settings, always: new Set() }));
    await binding.remove(id);
    this.#settings.forget(id);
    // What may be kept for some days only goes with the service that gave it.
    if (binding.keptDays !== undefined) await this.#host.savedWords.deleteNow();
    return this.#changed();
  }

  /** What one caller may do: a task, the steerwright or a panel. */
  for(caller: IntegrationCaller) {
    return {
      list: () => this.#reached(caller).map((row) => rowListed(row, this.#shownTo(caller, row))),
      show: (name: string) => {
        const row = this.#reached(caller).find((one) => one.name === name);
        if (row) return rowShown(row, this.#shownTo(caller, row));
        throw new IntegrationRefusal(
          `No integration is named ${JSON.stringify(name)}. List them to see their names.`,
        );
      },
      call: (call: IntegrationCall) => this.calls.call(caller, call),
      /** An event that the caller may hear. */
      eventOf: (name: string, event: string) =>
        this.#reached(caller)
          .find((row) => row.name === name)
          ?.connection.events?.find((one) => one.name === event),
      /** What became new of an event, by the integration's name. */
      look: (name: string, event: string, cursor: string | undefined) =>
        this.#lookFor(caller, name, event, cursor),
    };
  }

  /** What tells of events, for rules and holds. */
  telling() {
    return this.#rows.all().flatMap(({ binding, connection, name }) => {
      const { fence: label = READER_LABEL, keptDays } = binding;
      const words = { label, ...(keptDays !== undefined && { keptDays }) };
      const { id, events = [] } = connection;
      return binding.look && events.length > 0 ? [{ id, name, words, events }] : [];
    });
  }

  /** The event, if a rule may listen to it. */
  listenable(id: string, event: string): IntegrationEventSpec | undefined {
    return this.#rows.byId(id)?.connection.events?.find(({ name }) => name === event);
  }

  /** What became new of an event. Throws the app's own refusal where nothing may be asked. */
  async look(
    id: string,
    event: string,
    cursor: string | undefined,
    filter: Readonly<Record<string, string>>,
  ): Promise<IntegrationLook> {
    const row = this.#rows.byId(id);
    if (row === undefined) throw new IntegrationRefusal('The integration was removed.');
    const { binding, name, settings } = row;
    if (settings.paused) throw new IntegrationRefusal(`The captain paused ${name}, so nothing reaches it.`);
    if (!binding.look || !this.listenable(id, event)) {
      throw new IntegrationRefusal(`${name} has no event ${JSON.stringify(event)}.`);
    }
    return binding.look(id, event, cursor, filter);
  }

  /** At launch. What fails is one kind's own. */
  async moveKeys(): Promise<void> {
    for (const binding of this.#host.bindings) {
      await binding.moveKeys?.().catch((error: unknown) => {
        console.error(`[integrations] The keys of ${binding.kind} could not be looked through:`, error);
      });
    }
  }

  async dispose(): Promise<void> {
    for (const end of this.#ends) end();
    this.cancel();
    await Promise.all(this.#host.bindings.map((binding) => binding.close()));
  }

  async #lookFor(
    caller: IntegrationCaller,
    name: string,
    event: string,
    cursor: string | undefined,
  ): Promise<IntegrationLook> {
    const reach = caller.kind === 'panel' ? (this.#host.panelReach(caller.key) ?? {}) : undefined;
    const isNamed = !reach || (Object.hasOwn(reach, name) && reach[name]?.events.includes(event));
    if (!isNamed) throw new IntegrationRefusal(undeclaredIntegrationMessage(name, event));
    const row = this.#rows.named(name);
    if (!row) throw new IntegrationRefusal(`No integration is named ${JSON.stringify(name)}.`);
    const found = await this.look(row.connection.id, event, cursor, {});
    const { fence: label, keptDays } = row.binding;
    if (label !== undefined && keptDays !== undefined && found.items.length > 0) {
      this.#host.savedWords.noteRead(caller, { label, keptDays });
    }
    return found;
  }

  #row(id: string): ConnectedRow {
    const row = this.#rows.byId(id);
    if (row === undefined) throw new Error(integrationRemoved());
    return row;
  }

  #checkName({ connection }: ConnectedRow, name: string): void {
    const isTaken = this.#rows
      .all()
      .some((other) => other.connection.id !== connection.id && other.name === name);
    if (isTaken) throw new Error(integrationNameTaken({ name }));
  }

  #change(id: string, change: (settings: IntegrationSettings) => IntegrationSettings): IntegrationsView {
    this.#settings.change(id, change);
    return this.#changed();
  }

  /**
   * Whatever way a connection went, nothing stays allowed at it and no call waits for it: a later one may come by the same
   * id. While what is connected can't be read, nobody knows what went.
   */
  #letGo(): void {
    const { bindings } = this.#host;
    if (bindings.some((binding) => binding.hasConnections() && binding.connections().length === 0)) return;
    const connected = new Set(this.#rows.all().map(({ connection }) => connection.id));
    try {
      this.#settings.endRules(connected);
      this.asks.endOthers(connected);
    } catch (error) {
      console.error('[integrations] What was kept for a removed integration could not be let go:', error);
    }
  }

  #changed(): IntegrationsView {
    this.#letGo();
    const view = this.view();
    this.#host.push(view);
    return view;
  }

  #reached(caller: IntegrationCaller): readonly ConnectedRow[] {
    const rows = this.#rows.all();
    if (caller.kind !== 'panel') return rows;
    const reach = this.#host.panelReach(caller.key) ?? {};
    return rows.filter(({ name }) => Object.hasOwn(reach, name));
  }

  #shownTo(caller: IntegrationCaller, row: ConnectedRow) {
    const task = caller.kind === 'task' ? this.#host.tasks.get(caller.taskId) : undefined;
    return {
      runsAlways: (spec: ConnectedRow['connection']['actions'][number]) =>
        this.calls.runsAlways(caller, row, spec),
      withAccount: !(task && isUnsafeDataReader(task)),
      reach: caller.kind === 'panel' ? this.#host.panelReach(caller.key)?.[row.name] : undefined,
      now: this.#host.now(),
    };
  }
}
