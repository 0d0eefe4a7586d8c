/*
 * Puts the bridge together: the imports register their listeners, `window.amx` is set for the
 * body's scripts, and only then does the frame listen to the window. What needs the whole body
 * waits for DOMContentLoaded.
 */
import type { FrameBridge } from '../frameBridge.ts';
import './annotation.ts';
import { stage } from './answers.ts';
import { hear, hearWindow, tell } from './channel.ts';
import './clipboard.ts';
import './entries.ts';
import { expand } from './expand.ts';
import './find.ts';
import { on, subscribe } from './home.ts';
import './look.ts';
import { followNames } from './namedLinks.ts';
import './pictures.ts';
import './presses.ts';
import { ask, beginAsking } from './requests.ts';
import { followSize } from './size.ts';
import './taskKeys.ts';

/** What a script of the body reaches the app with: `window.amx`. */
const amx: FrameBridge = Object.freeze({
  action: (action, value) => ask({ verb: 'action', action, ...(value !== undefined && { value }) }),
  data: (src) => ask({ verb: 'data', src }),
  stage,
  expand,
  subscribe,
  store: (asked) => ask({ verb: 'store', ask: asked }),
  // A request that names its own method overrides GET, since it is spread last.
  fetch: (alias, request) => ask({ verb: 'fetch', alias, request: { method: 'GET', ...request } }),
  on,
} satisfies FrameBridge);
// Defined this way, the property can be neither reassigned nor deleted.
Object.defineProperty(window, 'amx', { value: amx });

hear('ping', ({ seq }) => tell({ type: 'pong', seq }));
hearWindow();
addEventListener('DOMContentLoaded', () => {
  tell({ type: 'ready' });
  beginAsking();
  followSize();
  followNames();
});
