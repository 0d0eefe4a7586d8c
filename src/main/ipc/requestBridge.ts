import type { BrowserViewer } from '../../core/actor.ts';
import {
  isCoreInvokeChannel,
  isInvokeChannel,
  isWorkInvokeChannel,
  parseInvokeRequest,
} from '../../shared/ipc.ts';
import type { RequestDoor } from '../requestDoor.ts';
import type { PageRequest, RequestHandler, WebWindow } from '../webview/webview.ts';
import type { HostHandlers } from './hostHandlers.ts';
import { readableError } from './readableError.ts';

/**
 * Answers the requests of the windows' pages: what only this program can, itself, and everything else through the
 * shell. What reaches a page of a refusal is a sentence; the whole error stays in the log where it tells of a fault.
 */
export function answerPages(shell: RequestDoor, handlers: HostHandlers): RequestHandler {
  const viewers = new WeakMap<WebWindow, BrowserViewer>();
  const viewerOf = (window: WebWindow) => {
    const viewer = viewers.get(window) ?? viewerFor(window);
    viewers.set(window, viewer);
    return viewer;
  };
  const answer = ({ window, channel, args }: PageRequest) => {
    if (!isInvokeChannel(channel) || isWorkInvokeChannel(channel)) {
      throw new Error(`Rejected ${channel}: unknown request`);
    }
    if (isCoreInvokeChannel(channel)) return shell.dispatch(channel, args, viewerOf(window));
    // The table holds each handler under its own channel, and the arguments are parsed by that channel's schema.
    return Reflect.apply(handlers[channel], undefined, [window, ...parseInvokeRequest(channel, args)]);
  };
  return async (request) => {
    try {
      return await answer(request);
    } catch (error) {
      const words = readableError(request.channel, error);
      if (!(error instanceof Error) || !error.message.includes(words)) {
        console.error(`[ambrovex] ${request.channel} failed:`, error);
      }
      throw new Error(words);
    }
  };
}

/** The window as the core sees it: somewhere to show the frames of a task's browser. */
function viewerFor(window: WebWindow): BrowserViewer {
  return {
    show: (frame) => {
      window.push('amx:browser:frame', frame);
      return window.settled();
    },
    onGone: (listener) => void window.on('closed', listener),
  };
}
