import type { BrowserViewer } from '../../core/actor.ts';
import { dialOrFind } from '../../core/connection/announcement.ts';
import { HomeLink, type HomeLinkOptions, type LinkPush } from '../../core/connection/homeLink.ts';
import type { JoinedHome, JoinedRecord } from '../../core/connection/joinedHome.ts';
import type { HomeLinkState } from '../../core/connection/workLink.ts';
import type { CoreEventSink } from '../../core/events.ts';
import type { HostApp } from '../../core/host.ts';
import { preferenceHandlers } from '../../core/preferences/handlers.ts';
import type { ShellPreferencesService } from '../../core/preferences/shellPreferences.ts';
import type { UpdateChecker } from '../../core/update/updateChecker.ts';
import { KeyReminders } from '../../core/windows/keyReminders.ts';
import { errorWords } from '../../shared/common/errorWords.ts';
import { isRecord } from '../../shared/common/isRecord.ts';
import { sideToUpdate } from '../../shared/contract/gates.ts';
import { PROTOCOL_VERSION } from '../../shared/contract/version.ts';
import {
  type CoreInvokeChannel,
  declarationOf,
  type InvokeResponse,
  parseInvokeRequest,
} from '../../shared/ipc.ts';
import { splitDialAddress } from '../../shared/link/dialAddress.ts';
import type { ThisMac } from '../../shared/records/thisMac.ts';
import { isWindowReadChannel, WINDOW_VALUE_OF, type WindowAsked } from '../../shared/records/windowAsk.ts';
import { leadsSomewhere } from '../link/leadsSomewhere.ts';
import { type OpenPage, openOutside } from '../openOutside.ts';
import { homeOnlyRequests } from './homeOnlyRequests.ts';
import { SignInPages } from './signInPages.ts';
import { createViewLook, HomePanels } from './viewLook.ts';
import { WatchedBrowsers } from './watchedBrowsers.ts';

type ViewPlace = Extract<ThisMac, { readonly role: 'view' }>;

export interface ViewBackendOptions {
  readonly joined: JoinedHome;
  readonly record: JoinedRecord;
  /** The folder of what this computer keeps as its own while it shows another. */
  readonly folder: string;
  readonly app: Pick<HostApp, 'version' | 'commit' | 'platform'>;
  /** Hears everything that the windows are to hear. */
  readonly tell: CoreEventSink;
  /** Hears that this computer's place reads otherwise. */
  readonly placeChanged: () => void;
  /** Hears that the home took this computer off its list. */
  readonly removed: () => void;
  readonly openPage: OpenPage;
  /** Of this computer's own app. */
  readonly updates: UpdateChecker;
  readonly speak: (language: string | undefined) => void;
  readonly now: () => number;
  /** How the link connects, where a test says so. */
  readonly link?: Partial<HomeLinkOptions>;
}

/** How long what a window reads at its start waits for the home to be reached. */
const FIRST_CONTACT_MS = 10_000;

const SYSTEMS = { darwin: 'macos', linux: 'linux', win32: 'windows' } as const;

/**
 * What stands behind the windows while they show another computer's steerwright: they ask it over the link, and hear it.
 * The few requests that belong to this computer are answered here.
 */
export class ViewBackend {
  readonly preferences: ShellPreferencesService;
  readonly #options: ViewBackendOptions;
  readonly #panels = new HomePanels();
  readonly #link: HomeLink;
  readonly #signIns: SignInPages;
  readonly #browsers = new WatchedBrowsers((...asked) => this.#link.invoke(...asked));
  readonly #own: ReadonlyMap<string, (...args: readonly unknown[]) => unknown>;
  readonly #reached = Promise.withResolvers<void>();
  #contact: ViewPlace['contact'] = 'reaching';
  #welcomes = 0;
  #caughtUp = 0;
  /** How many pushes that were missed are still to come. */
  #missed = 0;

  constructor(options: ViewBackendOptions) {
    this.#options = options;
    const { app, record, folder, tell, speak, now, updates } = options;
    this.preferences = createViewLook(folder, this.#panels, tell, speak);
    this.#link = new HomeLink({
      ...{
        grant: record.grant,
        as: 'view',
        now,
        appVersion: app.version,
        build: app.commit,
        dial: dialOrFind(),
      },
      ...(record.homeNumber !== undefined && { homeNumber: record.homeNumber }),
      system: { system: SYSTEMS[app.platform], chip: process.arch },
      onPush: (push) => this.#hear(push),
      onCatchUp: (how, missed) => this.#caughtUpWith(how, missed),
      ...options.link,
    });
    this.#link.onState((state) => this.#follow(state));
    this.#signIns = new SignInPages({
      openPage: (url) => openOutside(url, options.openPage),
      handBack: (id, path) => this.dispatch('amx:auth:return', [id, path]),
    });
    const { preferences } = this;
    // Whether panels run is the home's own choice.
    const {
      'amx:settings:panels:get': _,
      'amx:settings:panels:set': __,
      ...look
    } = preferenceHandlers({ preferences, panelsSwitch: { get: () => this.#panels.get(), set: () => {} } });
    const keyReminders = new KeyReminders(tell);
    const home = () => this.#name;
    this.#own = new Map(
      Object.entries({
        ...look,
        ...homeOnlyRequests({ preferences, keyReminders, updates, home }),
      }) as readonly [string, (...args: readonly unknown[]) => unknown][],
    );
  }

  start(): void {
    this.#link.start();
    setTimeout(this.#reached.resolve, FIRST_CONTACT_MS).unref();
  }

  dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<InvokeResponse<Channel>>;
  async dispatch(
    channel: CoreInvokeChannel,
    args: readonly unknown[],
    viewer?: BrowserViewer,
  ): Promise<unknown> {
    const answer = this.#own.get(channel);
    if (answer) return Reflect.apply(answer, undefined, parseInvokeRequest(channel, args));
    const watching = this.#browsers.asked(channel, args, viewer);
    if (watching) return watching;
    // A window that opens reads at once; whatever would change something is refused while the home is away.
    if (this.#welcomes === 0 && declarationOf(channel).effect === 'read') await this.#reached.promise;
    return this.#link.invoke(channel, args);
  }

  thisMac(): ViewPlace {
    const { access, heardAt, protocolVersion = '' } = this.#link.state();
    const older = sideToUpdate(PROTOCOL_VERSION, protocolVersion) === 'here' ? 'older-here' : 'older-there';
    const [address = ''] = this.#link.addresses();
    return {
      ...{ role: 'view', deviceId: this.#link.grant.deviceId, name: this.#name, address },
      joinedAt: this.#options.record.joinedAt,
      contact: this.#contact,
      readOnly: access === 'read' ? older : null,
      heardAt: heardAt ?? null,
      ...(this.#caughtUp > 0 && { caughtUp: this.#caughtUp }),
      ...(this.#welcomes > 1 && { linkBack: this.#welcomes - 1 }),
      ...(this.#missed > 0 && { replaying: true }),
    };
  }

  /** Has the home take this computer off its list. False where it can't be reached, and still lists it. */
  leave(): Promise<boolean> {
    return this.#link.leave();
  }

  async dispose(): Promise<void> {
    this.#reached.resolve();
    this.#signIns.dispose();
    await this.#link.close();
  }

  get #name(): string {
    const { joined, record } = this.#options;
    const known = this.#link.state().name ?? joined.read()?.name;
    return known ?? splitDialAddress(record.grant.at)?.host ?? record.grant.at;
  }

  #caughtUpWith(how: 'reload' | 'replay', missed: number): void {
    this.#welcomes += 1;
    if (how === 'reload') this.#caughtUp += 1;
    this.#missed = how === 'replay' ? missed : 0;
    this.#reached.resolve();
    // The line takes requests once this welcome is over.
    queueMicrotask(() => {
      this.#browsers.again();
      // The home says what its panels may do with each change alone.
      this.#link.invoke('amx:settings:panels:get', []).then(
        (panels) => this.#panels.follow(panels as InvokeResponse<'amx:settings:panels:get'>),
        () => {},
      );
    });
  }

  #follow(state: HomeLinkState): void {
    if (state.removed) {
      this.#options.removed();
      return;
    }
    if (state.contact === 'in-reach') {
      this.#keepHome();
      this.#contact = 'in-reach';
    } else if (state.contact === 'closed' && this.#contact !== 'closed') {
      this.#reached.resolve();
      this.#contact = 'closed';
    } else return;
    this.#options.placeChanged();
  }

  #keepHome(): void {
    try {
      this.#options.joined.keep({ name: this.#link.state().name, addresses: this.#link.addresses() });
    } catch (error) {
      console.error('[view] where the other computer can be reached was not kept:', error);
    }
  }

  #hear(heard: LinkPush): void {
    this.#take(heard);
    if (this.#missed === 0) return;
    this.#missed = heard.isMissed ? this.#missed - 1 : 0;
    if (this.#missed === 0) this.#options.placeChanged();
  }

  #take({ channel, payload, isMissed }: LinkPush): void {
    const push = [channel, payload] as unknown as Parameters<CoreEventSink>;
    switch (push[0]) {
      case 'amx:event':
        if (!isMissed || !leadsSomewhere(push[1])) this.#options.tell(...push);
        return;
      case 'amx:shell:preferences':
        // Its look is its own.
        this.#panels.follow(push[1].panels);
        return;
      case 'amx:app:open-page':
        openOutside(push[1].url, this.#options.openPage).catch(() => {});
        return;
      case 'amx:app:sign-in-page':
        this.#signIns.open(push[1]).catch(() => {});
        return;
      case 'amx:app:sign-in-ended':
        this.#signIns.end(push[1].id);
        return;
      case 'amx:browser:frame':
        this.#browsers.show(push[1]);
        return;
      case 'amx:window:ask':
        void this.#answerAsk(push[1]);
        return;
      default:
        this.#options.tell(...push);
    }
  }

  /** Tells or changes what this computer's window keeps as its own, as somebody at the home asked. */
  async #answerAsk({ id, channel, args, fields }: WindowAsked): Promise<void> {
    try {
      const read = isWindowReadChannel(channel) ? channel : WINDOW_VALUE_OF[channel];
      const from = await this.dispatch(read, []);
      const result =
        read === channel ? from : await this.dispatch(channel, fields ? onlyThese(fields, from, args) : args);
      const to = await this.dispatch(read, []);
      await this.dispatch('amx:window:answer', [id, { ok: true, result, from, to }]);
    } catch (error) {
      await this.dispatch('amx:window:answer', [id, { ok: false, error: errorWords(error) }]).catch(() => {});
    }
  }
}

/** The arguments with the window's own present value in every field but these. */
function onlyThese(
  fields: readonly string[],
  present: unknown,
  args: readonly unknown[],
): readonly unknown[] {
  const [wanted, ...others] = args;
  if (!isRecord(present) || !isRecord(wanted)) return args;
  const kept = Object.entries(present).filter(([field]) => !fields.includes(field));
  const changed = Object.entries(wanted).filter(([field]) => fields.includes(field));
  return [Object.fromEntries([...kept, ...changed]), ...others];
}
