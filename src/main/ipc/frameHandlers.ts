/*
 * Lets pages mount and unmount frames in one shared registry, and ties each mount to the window
 * that asked.
 */
import type { FrameMountRegistry } from '../frames/frameMounts.ts';
import { hostHandlers, OK } from './hostHandlers.ts';

export function frameHandlers(frames: FrameMountRegistry) {
  return hostHandlers({
    'amx:frames:mount': async (window, request) => {
      const mount = request.kind === 'panel' ? await frames.mountPanel(request) : frames.mount(request);
      // Comes after the mount, whose mountId it needs.
      frames.heldBy(window, mount.mountId);
      return mount;
    },
    'amx:frames:unmount': (_window, mountId) => {
      frames.unmount(mountId);
      return OK;
    },
  });
}
