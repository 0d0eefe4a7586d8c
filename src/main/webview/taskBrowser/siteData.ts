import { isIPv6 } from 'node:net';
import { z } from 'zod';
import type { HostBrowserCookies, HostCookie, PageStorage } from '../../../shared/browser/engine.ts';
import type { DevToolsSession } from '../devtools/pipe.ts';
import type { CommandAnswers, CookieParameter } from '../devtools/protocol.ts';
import type { IsolatedWorld } from './isolatedWorld.ts';

type ProtocolCookie = CommandAnswers['Storage.getCookies']['cookies'][number];

const SAME_SITE_IN = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const;
const SAME_SITE_OUT = { strict: 'Strict', lax: 'Lax', no_restriction: 'None' } as const;
/** A cookie that ended is a cookie that goes. */
const LONG_AGO_S = 1;

/** The cookies of one context, or without one those of the profile itself. */
export function contextCookies(browser: DevToolsSession, browserContextId?: string): HostBrowserCookies {
  const context = browserContextId === undefined ? {} : { browserContextId };
  const all = async () => (await browser.send('Storage.getCookies', context)).cookies.map(hostCookie);
  return {
    all,
    set: async (cookies) => {
      await browser.send('Storage.setCookies', { ...context, cookies: cookies.map(protocolCookie) });
    },
    remove: async (named) => {
      const gone = (await all()).filter((cookie) =>
        named.some(({ name, domain }) => name === cookie.name && domain === cookie.domain),
      );
      const cookies = gone.map((cookie) => protocolCookie({ ...cookie, expires: LONG_AGO_S }));
      if (cookies.length > 0) await browser.send('Storage.setCookies', { ...context, cookies });
    },
  };
}

/** Where the browser would send a cookie, which is where it is set and removed. */
export function cookieUrl({ domain, secure, path }: Pick<HostCookie, 'domain' | 'secure' | 'path'>): string {
  const host = domain.replace(/^\./, '');
  return `${secure ? 'https' : 'http'}://${isIPv6(host) ? `[${host}]` : host}${path || '/'}`;
}

function hostCookie({ expires, session, sameSite, ...cookie }: ProtocolCookie): HostCookie {
  const { name, value, domain, path, secure, httpOnly } = cookie;
  return {
    ...{ name, value, domain, path, secure, httpOnly },
    ...(sameSite && { sameSite: SAME_SITE_IN[sameSite] }),
    ...(!session && { expires }),
  };
}

function protocolCookie(cookie: HostCookie): CookieParameter {
  const { name, value, domain, path, secure, httpOnly, sameSite, expires } = cookie;
  return {
    ...{ name, value, path, secure, httpOnly, url: cookieUrl(cookie) },
    // A cookie that names its domain is one of the whole domain.
    ...(domain.startsWith('.') && { domain }),
    ...(sameSite && { sameSite: SAME_SITE_OUT[sameSite] }),
    ...(expires !== undefined && { expires }),
  };
}

const storageSchema = z.object({ origin: z.string(), items: z.array(z.tuple([z.string(), z.string()])) });

/** Nothing for a page without site data, such as an empty one. */
export async function readStorage(
  world: IsolatedWorld,
  which: 'local' | 'session',
): Promise<PageStorage | undefined> {
  // An item can be named like one of the storage's own functions, and is no property of it then.
  const read = `(() => {
    const names = Array.from({ length: ${which}Storage.length }, (_, index) => ${which}Storage.key(index));
    return { origin: location.origin, items: names.map((name) => [name, ${which}Storage.getItem(name)]) };
  })()`;
  return storageSchema.safeParse(await world.run(read).catch(() => undefined)).data;
}

export async function writeStorage(
  world: IsolatedWorld,
  which: 'local' | 'session',
  { origin, items }: PageStorage,
): Promise<void> {
  await world.run(`(() => {
    if (location.origin !== ${JSON.stringify(origin)}) throw new Error('The page is at ' + location.origin + '.');
    for (const [name, value] of ${JSON.stringify(items)}) ${which}Storage.setItem(name, value);
  })()`);
}
