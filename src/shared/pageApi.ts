import type { InvokeArguments, InvokeChannel, InvokeResponse, PushChannel, PushPayload } from './ipc.ts';
import type { DroppedPath } from './records/attachment.ts';
import type { ZwEvent } from './records/event.ts';

/**
 * What a window's page can ask of the program, and hear from it: `window.ambrovex` has a method for each line. One
 * whose name begins with "on" hears a push, every other sends a request.
 */
export const PAGE_API = {
  accounts: {
    add: 'amx:accounts:add',
    disconnect: 'amx:accounts:disconnect',
    enable: 'amx:accounts:enable',
    keepGoingOnCredits: 'amx:accounts:keep-going-on-credits',
    list: 'amx:accounts:list',
    prefer: 'amx:accounts:prefer',
    providers: 'amx:accounts:providers',
    rename: 'amx:accounts:rename',
    signIn: 'amx:accounts:sign-in',
  },
  app: {
    chooseFile: 'amx:app:choose-file',
    chooseFolder: 'amx:app:choose-folder',
    fence: 'amx:app:fence',
    firstRun: 'amx:app:first-run',
    healthcheck: 'amx:app:healthcheck',
    noteCrewWord: 'amx:app:note-crew-word',
    openExternal: 'amx:app:open-external',
    openRunbookFolder: 'amx:app:open-runbook-folder',
    quit: 'amx:app:quit',
    restartCommand: 'amx:app:restart-command',
    startHere: 'amx:app:start-here',
  },
  auth: {
    promptReply: 'amx:auth:prompt-reply',
    stop: 'amx:auth:stop',
    onNotice: 'amx:auth:notice',
    onPrompt: 'amx:auth:prompt',
  },
  cards: {
    act: 'amx:cards:act',
    close: 'amx:cards:close',
    data: 'amx:cards:data',
    file: 'amx:cards:file',
    list: 'amx:cards:list',
    log: 'amx:cards:log',
    media: 'amx:cards:media',
    minimize: 'amx:cards:minimize',
    noteDone: 'amx:cards:note-done',
    openSavedFile: 'amx:cards:open-saved-file',
    picture: 'amx:cards:picture',
    reply: 'amx:cards:reply',
    saveFile: 'amx:cards:save-file',
    saveFiles: 'amx:cards:save-files',
    savePicture: 'amx:cards:save-picture',
    savedFiles: 'amx:cards:saved-files',
    seen: 'amx:cards:seen',
    seenUpdate: 'amx:cards:seen-update',
    show: 'amx:cards:show',
    showPast: 'amx:cards:show-past',
    takeNotified: 'amx:cards:take-notified',
    thread: 'amx:cards:thread',
    typeface: 'amx:cards:typeface',
    onList: 'amx:cards',
    onNotified: 'amx:cards:notified',
    onThread: 'amx:cards:thread',
  },
  conversation: {
    lastTurn: 'amx:conversation:last-turn',
    send: 'amx:converse',
    state: 'amx:conversation:state',
    takeBack: 'amx:conversation:take-back',
    thread: 'amx:conversation:thread',
  },
  devices: {
    join: 'amx:devices:join',
    leave: 'amx:devices:leave',
    thisMac: 'amx:devices:this-mac',
    onThisMac: 'amx:devices:this-mac',
  },
  feed: {
    recent: 'amx:feed:recent',
  },
  files: {
    choose: 'amx:files:choose',
    place: 'amx:files:place',
  },
  keyboard: {
    offer: 'amx:keyboard:offer',
    record: 'amx:keyboard:record',
    onCommand: 'amx:keyboard:command',
    onNextKeys: 'amx:keyboard:next-keys',
    onRecorded: 'amx:keyboard:recorded',
  },
  models: {
    slots: {
      get: 'amx:models:slots:get',
      set: 'amx:models:slots:set',
    },
    onChanged: 'amx:models:changed',
  },
  overlay: {
    start: 'amx:overlay:start',
  },
  ownWindow: {
    answer: 'amx:own-window:answer',
    focused: 'amx:own-window:focused',
    here: 'amx:own-window:here',
  },
  plugins: {
    mountFrame: 'amx:frames:mount',
    sql: 'amx:plugins:sql',
    unmountFrame: 'amx:frames:unmount',
  },
  presence: {
    get: 'amx:presence:get',
    set: 'amx:presence:set',
  },
  quota: {
    refresh: 'amx:quota:refresh',
    snapshot: 'amx:quota:snapshot',
    onSnapshot: 'amx:quota',
  },
  runbooks: {
    folder: 'amx:runbooks:folder',
  },
  secrets: {
    export: 'amx:secrets:export',
    history: 'amx:secrets:history',
  },
  settings: {
    getAppearance: 'amx:settings:appearance:get',
    getCrewGrouping: 'amx:settings:crew-grouping:get',
    getDictation: 'amx:settings:dictation:get',
    getKeys: 'amx:settings:keys:get',
    getLayout: 'amx:settings:layout:get',
    getLocalOrchestrator: 'amx:settings:local-orchestrator:get',
    getNotifications: 'amx:settings:notifications:get',
    getOwnThemes: 'amx:settings:own-themes:get',
    getPersonalResources: 'amx:settings:personal-resources:get',
    getShellPreferences: 'amx:shell:preferences',
    getSteerwrightSeat: 'amx:settings:steerwright-seat:get',
    getSummaryPoint: 'amx:settings:summary-point:get',
    setAppearance: 'amx:settings:appearance:set',
    setCrewGrouping: 'amx:settings:crew-grouping:set',
    setDictation: 'amx:settings:dictation:set',
    setKeys: 'amx:settings:keys:set',
    setLayout: 'amx:settings:layout:set',
    setLocalOrchestrator: 'amx:settings:local-orchestrator:set',
    setNotifications: 'amx:settings:notifications:set',
    setPersonalResources: 'amx:settings:personal-resources:set',
    setSteerwrightAccount: 'amx:settings:steerwright-account:set',
    setSteerwrightModel: 'amx:settings:steerwright-model:set',
    setSummaryPoint: 'amx:settings:summary-point:set',
    onDictation: 'amx:settings:dictation',
    onShellPreferences: 'amx:shell:preferences',
  },
  tasks: {
    show: 'amx:tasks:show',
  },
  usage: {
    summary: 'amx:usage:summary',
    taskCosts: 'amx:usage:task-costs',
    tasks: 'amx:usage:tasks',
  },
  voice: {
    ensureModel: 'amx:voice:ensure-model',
    micAccess: 'amx:voice:mic-access',
  },
} as const;

/** Pushes that the program acts on itself. A page hears `amx:event` and `amx:events` through `on`. */
export const PROGRAM_PUSHES = [
  'amx:app:open-page',
  'amx:app:sign-in-ended',
  'amx:app:sign-in-page',
  'amx:own-window:ask',
  'amx:presence:dock',
  'amx:window:captain-on-phone',
] as const satisfies readonly PushChannel[];

type Heard<Name> = Name extends `on${infer Rest}` ? (Rest extends Capitalize<Rest> ? true : false) : false;

export type PageMethods<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends string
    ? PageMethod<Heard<Name>, Table[Name]>
    : PageMethods<Table[Name]>;
};

type PageMethod<IsHeard, Channel> = IsHeard extends true
  ? Channel extends PushChannel
    ? (listener: (payload: PushPayload<Channel>) => void) => () => void
    : never
  : Channel extends InvokeChannel
    ? (...args: InvokeArguments<Channel>) => Promise<InvokeResponse<Channel>>
    : never;

/** `window.ambrovex`. A refused request rejects with an error whose message is a sentence for the person. */
export type SteerwrightApi = PageMethods<typeof PAGE_API> & {
  /** Hears each event in order; the events of one pass all come within one task. Gives back the end of it. */
  on(listener: (event: ZwEvent) => void): () => void;
  readonly files: {
    /** Where a dropped or picked `File` lies on this computer. */
    placeOf(file: object): Promise<DroppedPath>;
  };
};
