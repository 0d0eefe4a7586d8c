/*
 * Connects framed pages to the window: reads go to the app's executor, looked up at each
 * subscription, and storage and fetches to `ambrovex.plugins`.
 */
import type { FrameHome } from '../../frameRealm/frameHome.ts';
import { appReadExecutor } from '../../reads/appReadExecutor.ts';

/** What this window's home gives to panels. */
export const frameHome: FrameHome = {
  reads: { subscribe: (...held) => appReadExecutor().subscribe(...held) },
  store: {
    request: (request) => ambrovex.plugins.db(request),
    onChange: (listener) => ambrovex.plugins.onDb(listener),
  },
  fetch: (call) => ambrovex.plugins.fetch(call),
};
