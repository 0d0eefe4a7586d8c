import type { ReadArgs, ReadName, ReadResult } from '../reads/readCatalog.ts';
import type { PanelSize, PersonalManifest, PersonalPresence } from './manifest.ts';
import type { PanelActionInput } from './panelActions.ts';
import type { PanelChangeName, PanelChangeValue } from './panelChanges.ts';
import type { StoreValue } from './panelStore.ts';
import type { PanelSettingName, PanelSettingValues } from './settingNames.ts';

export type {
  PanelActionInput,
  PanelChangeName,
  PanelChangeValue,
  PanelSettingName,
  PanelSettingValues,
  PanelSize,
  PersonalManifest,
  PersonalPresence,
  ReadArgs,
  ReadName,
  ReadResult,
  StoreValue,
};

// The text below is given to those who write panels as it stands: scripts/panelContract.ts puts it into ambrovexEnv.ts.

/** What the default export of `panel.tsx`, and of each module in `cards`, is drawn with. */
export interface PanelProps {
  readonly id: string;
  readonly theme: 'dark' | 'light';
  /** What the window shows now. It names nothing to a panel that doesn't read "tasks.board". */
  readonly view: PanelWindow;
  /** The keys that the panel's commands have now. */
  readonly keys: Readonly<Record<string, string>>;
  /** How often each header button and command was pressed, and how it was the last time. */
  readonly asks: Readonly<Record<string, number>>;
  readonly askedBy: Readonly<Record<string, string>>;
  /** Rises whenever the captain's keyboard is brought into the panel. */
  readonly focus: number;
  readonly collapsed: boolean;
  /** The card that is drawn, in a module of `cards`. */
  readonly card?: ShownPanelCard;

  readonly reads: PanelReads;
  readonly store: PanelStore;
  readonly cards: PanelCards;
  readonly point: PanelPoint;
  readonly tasks: PanelTasks;
  readonly rail: PanelRail;
  readonly settings: PanelSettings;
  readonly server: PanelServer;
  readonly integrations: PanelIntegrations;
  /** Puts words into the captain's message. They send it, or don't. */
  draft(words: string): Promise<void>;
}

/** What the window shows now, as a panel marks it in its rows. */
export interface PanelWindow {
  /** The tasks whose records are open. */
  readonly openTaskIds: readonly string[];
  readonly shownTaskId: string | null;
  /** The task that something in the window points at. */
  readonly litTaskId: string | null;
  /** Null for all projects. */
  readonly focusedProjectId: string | null;
}

/** The card that a module of `cards` draws. */
export interface ShownPanelCard {
  readonly data?: StoreValue;
  /** What the card remembers of itself. */
  readonly kept?: StoreValue;
  /** Counts how often the panel has revised it. */
  readonly revision?: number;
}

/** Values of the app by name, those that `manifest.json` lists under `reads`. `useRead` holds one while it is drawn. */
export interface PanelReads {
  /** Answers what ends it. The values are shared: never write to one. */
  subscribe<Name extends ReadName>(
    name: Name,
    args: ReadArgs<Name>,
    listener: ReadListener<ReadResult<Name>>,
  ): () => void;
}

export interface ReadListener<Value> {
  onValue(value: Value): void;
  /** The read goes on: a value follows once it works again. */
  onError?(error: PanelError): void;
}

export interface PanelError {
  readonly code: string;
  readonly message: string;
}

/** What the panel keeps, over restarts and new versions. `useStored` holds one value while it is drawn. */
export interface PanelStore {
  get(key: string): Promise<StoreValue | undefined>;
  set(key: string, value: StoreValue): Promise<void>;
  delete(key: string): Promise<void>;
  /** Hears each change of a key, also by the panel's own server module. Answers what ends it. */
  subscribe(key: string, listener: () => void): () => void;
}

export interface PanelCards {
  /** Puts up a card, in front only right after the captain's press. Answers its id. */
  emit(card: PanelActionInput<'cards.emit'>): Promise<string>;
  close(id: string): Promise<void>;
  /** In a module of `cards`: what the card remembers of itself while it is up. */
  keep(place: StoreValue): Promise<void>;
}

/** Points the window at something. Each acts only right after the captain's press in the panel, and answers whether it did. */
export interface PanelPoint {
  openTask(taskId: string): Promise<boolean>;
  openRecord(taskId: string): Promise<boolean>;
  focusProject(projectId: string | null): Promise<boolean>;
  showCard(cardId: string): Promise<boolean>;
  /** In a module of `cards`: what the captain's next message is about. */
  aim(taskId: string | null): Promise<boolean>;
  /** Shows a task's summary beside an element, and lets it go without one. */
  peek(taskId: string, beside: DrawnElement | null): Promise<boolean>;
}

/** An element of the panel's page. */
export interface DrawnElement {
  getBoundingClientRect(): Readonly<Record<'top' | 'right' | 'bottom' | 'left', number>>;
}

/** For a panel whose manifest has `moves`, each on the captain's press. */
export interface PanelTasks {
  /** `review`: what the captain was shown that dropping the task takes along. */
  run(
    taskId: string,
    move: PanelActionInput<'tasks.run'>['move'],
    review?: PanelActionInput<'tasks.run'>['review'],
  ): Promise<PanelAnswer>;
  pin(taskId: string, pinned: boolean): Promise<void>;
}

/** Whether it was done, and what stood in the way. */
export interface PanelAnswer {
  readonly ok: boolean;
  readonly text?: string;
}

export interface PanelRail {
  /** The line in the header while the panel is folded. */
  summarize(text: string | null): Promise<void>;
  /** For a panel whose manifest has the presence "own". */
  show(shown: boolean, why?: string): Promise<void>;
}

export interface PanelSettings {
  /** `item` is what the section opens, such as an automation by its id. */
  open(section?: string, item?: string): Promise<void>;
  /** Changes a setting that the manifest lists under `changes`. */
  change<Name extends PanelChangeName>(name: Name, value: PanelChangeValue<Name>): Promise<PanelAnswer>;
}

export interface PanelServer {
  /** Runs an action of the panel's own `server.ts`. */
  call(action: string, input?: StoreValue): Promise<StoreValue>;
}

export interface PanelIntegrations {
  call(integration: string, action: string, input?: StoreValue): Promise<IntegrationAnswer>;
  /** Hears each new event, but not what came before. Answers what ends it. */
  on(
    integration: string,
    event: string,
    listener: (items: readonly PanelIntegrationEventItem[]) => void,
  ): () => void;
  /** What the panel may do with it: its actions, each with what it takes, and its events. */
  show(integration: string): Promise<StoreValue>;
}

/** Words from outside, or why there are none. */
export type IntegrationAnswer = { readonly text: string } | { readonly refused: string };
export type PanelIntegrationEventItem = StoreValue;

/** The default export of `server.ts`. It runs in a process of its own. */
export interface ServerModule {
  /** By its name, what the panel's page calls. It answers what JSON can say, or nothing. */
  readonly actions?: Readonly<
    Record<string, (input: StoreValue | undefined, context: PanelServerContext) => unknown>
  >;
  /** Jobs that run by themselves, at most once a minute each. */
  readonly background?: Readonly<Record<string, PanelJob>>;
}

export interface PanelJob {
  readonly everyMs: number;
  run(context: PanelServerContext): void | Promise<void>;
}

export interface PanelServerContext {
  readonly db: Pick<PanelStore, 'get' | 'set' | 'delete'>;
  /** Writes a line into the log of the captain's panels. */
  log(line: string): void;
}

/** What "@ambrovex/contracts" gives beside these types. */
export interface PanelKit {
  /** Holds a named read while the component is drawn: its newest value, and what is wrong while it can't be read. */
  useRead<Name extends ReadName>(
    reads: PanelReads,
    name: Name,
    args: ReadArgs<Name>,
  ): HeldRead<ReadResult<Name>>;
  /**
   * Holds a value of the panel's store, and changes it. It is undefined until it was read, and where there is none: then
   * `isRead` tells which.
   */
  useStored<Value extends StoreValue>(
    store: PanelStore,
    key: string,
  ): readonly [value: Value | undefined, change: (value: Value) => void, isRead: boolean];
}

export interface HeldRead<Value> {
  readonly value?: Value;
  readonly error?: PanelError;
}
