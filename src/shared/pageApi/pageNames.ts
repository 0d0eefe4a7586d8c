import type { InvokeChannel, PushChannel } from '../ipc.ts';

/**
 * The methods of one namespace of `window.ambrovex`, each with its channel. One whose name begins with "on" hears a
 * push, every other sends a request.
 */
export interface PageNames {
  readonly [name: string]: InvokeChannel | PushChannel | PageNames;
  readonly [heard: `on${Capitalize<string>}`]: PushChannel;
}
