import { z } from 'zod';
import type { BrowserViewer } from '../actor.ts';
import type { LinkClient } from './linkClient.ts';

const pictureSchema = z.looseObject({ taskId: z.string() });

/**
 * Shows a window the pictures of tasks' browsers. One of a task is on its way at a time, and only the newest waits behind
 * it, so that a slow device sees the present and not what was.
 */
export function pictureLine(client: LinkClient): BrowserViewer {
  const underWay = new Map<string, { newest?: unknown; readonly written: Promise<void> }>();
  const show = (taskId: string, picture: unknown) => {
    if (!client.isOpen) return;
    const { promise: written, resolve } = Promise.withResolvers<void>();
    const line: { newest?: unknown; readonly written: Promise<void> } = { written };
    underWay.set(taskId, line);
    client.send({ t: 'live', channel: 'amx:browser:frame', payload: picture }, () => {
      underWay.delete(taskId);
      if (line.newest !== undefined) show(taskId, line.newest);
      resolve();
    });
    return written;
  };
  return {
    show: (picture) => {
      const { data } = pictureSchema.safeParse(picture);
      if (!data) return;
      const line = underWay.get(data.taskId);
      if (!line) return show(data.taskId, picture);
      line.newest = picture;
      return line.written;
    },
    onGone: (listener) => void client.ended.then(listener),
  };
}
