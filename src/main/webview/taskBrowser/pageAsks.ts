/*
 * Carries a site's request for a permission out of the page and brings the answer back. follow
 * puts a binding and a script into a page part; a call of the binding reaches #answer, which asks
 * the host, sets the permission in the browser and then fires an event in the asking frame. An ask
 * ends early as a no when its execution context goes or the page closes. Grants are remembered
 * until revoke sets them back to prompt.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { BrowserAskKind, HostBrowserAsk } from '../../../shared/browser/engine.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { PermissionName } from '../devtools/protocol.ts';
import { askScript } from './askScript.ts';
import { IsolatedWorld } from './isolatedWorld.ts';
import type { PagePart } from './pageParts.ts';

const askSchema = z.object({
  id: z.string(),
  kind: z.enum(['camera', 'microphone', 'location', 'notifications', 'clipboard', 'platform', 'passkey']),
  origin: z.string(),
});

/** The browser's own names for what may be asked. Nothing can grant a passkey: there is none. */
const PERMISSIONS: Readonly<Record<BrowserAskKind, PermissionName | undefined>> = {
  camera: { name: 'camera' },
  microphone: { name: 'microphone' },
  location: { name: 'geolocation' },
  notifications: { name: 'notifications' },
  clipboard: { name: 'clipboard-read' },
  platform: { name: 'midi', sysex: true },
  passkey: undefined,
};

interface AsksHost {
  readonly browser: DevToolsSession;
  readonly browserContextId: string | undefined;
  onAsk(ask: HostBrowserAsk): Promise<boolean>;
}

interface Grant {
  readonly permission: PermissionName;
  readonly origin: string;
}

/** Has somebody answer what sites ask of a person, and grants it to that site alone. */
export class PageAsks {
  readonly #host: AsksHost;
  /**
   * A UUID may begin with a digit and holds hyphens, so the underscore and the removal make it a
   * valid JavaScript identifier.
   */
  readonly #binding = `_${randomUUID().replaceAll('-', '')}`;
  readonly #ends = new Set<() => void>();
  readonly #granted: Grant[] = [];

  constructor(host: AsksHost) {
    this.#host = host;
  }

  /** Before the part's own scripts run. */
  follow(part: PagePart): void {
    const { session } = part;
    // Context ids belong to one session, so both maps are made anew for each followed part; #ends
    // spans the parts, for when the page closes.
    const frames = new Map<number, string>();
    const ends = new Map<number, Set<() => void>>();
    const end = (context: number) => {
      frames.delete(context);
      for (const leave of ends.get(context) ?? []) leave();
      ends.delete(context);
    };
    session.on('Runtime.executionContextCreated', ({ context: { id, auxData } }) => {
      if (auxData?.frameId !== undefined) frames.set(id, auxData.frameId);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => end(executionContextId));
    session.on('Runtime.executionContextsCleared', () => {
      for (const context of [...frames.keys()]) end(context);
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: context }) => {
      const frameId = frames.get(context);
      if (name !== this.#binding || frameId === undefined) return;
      // leave also runs once the answer is done, so ended resolves for the host in either case;
      // resolving twice has no effect.
      const { promise: ended, resolve: leave } = Promise.withResolvers<void>();
      ends.set(context, (ends.get(context) ?? new Set()).add(leave));
      this.#ends.add(leave);
      void this.#answer(new IsolatedWorld({ ...part, frameId }), payload, ended).finally(() => {
        leave();
        ends.get(context)?.delete(leave);
        this.#ends.delete(leave);
      });
    });
    for (const sent of [
      session.send('Runtime.addBinding', { name: this.#binding }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: askScript(this.#binding),
        runImmediately: true,
      }),
    ])
      sent.catch(() => {});
  }

  /**
   * splice empties the list before anything is awaited, so a second call doesn't reset the same
   * grants again.
   */
  async revoke(): Promise<void> {
    await Promise.all(this.#granted.splice(0).map((grant) => this.#set(grant, 'prompt')));
  }

  /** The page has closed: no ask of it stands any more. */
  end(): void {
    for (const leave of this.#ends) leave();
  }

  async #answer(world: IsolatedWorld, payload: string, ended: Promise<void>): Promise<void> {
    const { id, kind, origin: url } = askSchema.parse(JSON.parse(payload));
    const left = ended.then(() => false);
    // A rejected ask counts as a no, and a yes that comes after ended has no effect.
    const isAllowed = await Promise.race([left, this.#host.onAsk({ kind, url, ended })]).catch(() => false);
    const permission = PERMISSIONS[kind];
    // A yes to a passkey grants nothing, as its permission is undefined, but the page still hears
    // yes.
    if (isAllowed && permission) {
      const grant = { permission, origin: url };
      // Listed before the browser is told, so a revoke in the meantime finds it.
      this.#granted.push(grant);
      await this.#set(grant, 'granted').catch(() => {});
    }
    // An id of a7 with a yes gives the event name a7yes; JSON.stringify quotes it as a literal for
    // the script.
    const event = JSON.stringify(`${id}${isAllowed ? 'yes' : 'no'}`);
    // Its document may have left.
    await world.run(`void dispatchEvent(new Event(${event}))`).catch(() => {});
  }

  async #set({ permission, origin }: Grant, setting: 'granted' | 'prompt'): Promise<void> {
    const { browser, browserContextId } = this.#host;
    const context = browserContextId === undefined ? {} : { browserContextId };
    await browser.send('Browser.setPermission', { permission, setting, origin, ...context });
  }
}
