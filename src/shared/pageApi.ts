import type {
  InvokeArguments,
  InvokeChannel,
  InvokeResponse,
  PushChannel,
  PushPayload,
  WorkInvokeChannel,
} from './ipc.ts';
import { accounts } from './pageApi/accounts.ts';
import { app } from './pageApi/app.ts';
import { auth } from './pageApi/auth.ts';
import { automation } from './pageApi/automation.ts';
import { browser } from './pageApi/browser.ts';
import { cards } from './pageApi/cards.ts';
import { computers } from './pageApi/computers.ts';
import { conversation } from './pageApi/conversation.ts';
import { decisions } from './pageApi/decisions.ts';
import { devices } from './pageApi/devices.ts';
import { feed } from './pageApi/feed.ts';
import { files } from './pageApi/files.ts';
import { forges } from './pageApi/forges.ts';
import { integrations } from './pageApi/integrations.ts';
import { keyboard } from './pageApi/keyboard.ts';
import { knowledge } from './pageApi/knowledge.ts';
import { models } from './pageApi/models.ts';
import { observe } from './pageApi/observe.ts';
import { overlay } from './pageApi/overlay.ts';
import { ownWindow } from './pageApi/ownWindow.ts';
import { plugins } from './pageApi/plugins.ts';
import { presence } from './pageApi/presence.ts';
import { projects } from './pageApi/projects.ts';
import { quota } from './pageApi/quota.ts';
import { repos } from './pageApi/repos.ts';
import { runbooks } from './pageApi/runbooks.ts';
import { secrets } from './pageApi/secrets.ts';
import { settings } from './pageApi/settings.ts';
import { task } from './pageApi/task.ts';
import { tasks } from './pageApi/tasks.ts';
import { update } from './pageApi/update.ts';
import { usage } from './pageApi/usage.ts';
import { voice } from './pageApi/voice.ts';
import type { DroppedPath } from './records/attachment.ts';
import type { ZwEvent } from './records/event.ts';

/**
 * What a window's page can ask of the program, and hear from it: `window.ambrovex` has a method for each line. One
 * whose name begins with "on" hears a push, every other sends a request.
 */
export const PAGE_API = {
  accounts,
  app,
  auth,
  automation,
  browser,
  cards,
  computers,
  conversation,
  decisions,
  knowledge,
  devices,
  feed,
  files,
  forges,
  integrations,
  keyboard,
  models,
  observe,
  overlay,
  ownWindow,
  plugins,
  presence,
  projects,
  quota,
  repos,
  runbooks,
  secrets,
  settings,
  task,
  tasks,
  update,
  usage,
  voice,
} as const;

/** Pushes that the program acts on itself. A page hears `amx:event` and `amx:events` through `on`. */
export const PROGRAM_PUSHES = [
  'amx:app:open-page',
  'amx:app:sign-in-ended',
  'amx:app:sign-in-page',
  'amx:own-window:ask',
  'amx:presence:dock',
  'amx:window:ask',
  'amx:window:captain-on-phone',
] as const satisfies readonly PushChannel[];

type Heard<Name> = Name extends `on${infer Rest}` ? (Rest extends Capitalize<Rest> ? true : false) : false;

type ChannelsOf<Table, IsHeard extends boolean> = {
  [Name in keyof Table]: Table[Name] extends string
    ? Heard<Name> extends IsHeard
      ? Table[Name]
      : never
    : ChannelsOf<Table[Name], IsHeard>;
}[keyof Table];

type Requests = Exclude<InvokeChannel, WorkInvokeChannel>;
type Pushes = Exclude<PushChannel, (typeof PROGRAM_PUSHES)[number] | 'amx:event' | 'amx:events'>;
type Nameless =
  Exclude<Requests, ChannelsOf<typeof PAGE_API, false>> | Exclude<Pushes, ChannelsOf<typeof PAGE_API, true>>;

// Each request that a window may send and each push that it may hear has a method: the compiler names those without.
true satisfies [Nameless] extends [never] ? true : `No page method for ${Nameless}`;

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
