import type { CorePush } from '../core/events.ts';
import { PROGRAM_PUSHES } from '../shared/pageApi.ts';
import type { ThisMac } from '../shared/records/thisMac.ts';
import { eventBatch } from './ipc/eventBatch.ts';
import type { WebView } from './webview/webview.ts';

/** Everything that the shell tells the windows. */
export type ShellPush = CorePush | readonly [channel: 'amx:devices:this-mac', payload: ThisMac];

export interface WindowEvents {
  readonly tell: (...push: ShellPush) => void;
  /** Sends the events that still collect. */
  readonly flush: () => void;
}

const FOR_THE_PROGRAM: ReadonlySet<string> = new Set(PROGRAM_PUSHES);

/** Brings what the core tells to every window: its events once a pass, and every other push at once. */
export function windowEvents(webView: Pick<WebView, 'windows'>): WindowEvents {
  const pushToAll = (channel: string, payload: unknown) => {
    for (const window of webView.windows) window.push(channel, payload);
  };
  const { add, flush } = eventBatch((events) => pushToAll('amx:events', events));
  return {
    tell: (...[channel, payload]) => {
      if (channel === 'amx:event') add(payload);
      else if (!FOR_THE_PROGRAM.has(channel)) pushToAll(channel, payload);
    },
    flush,
  };
}
