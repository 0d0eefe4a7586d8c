import type { FrameController } from './frameController.ts';

const controllers = new WeakMap<Element, FrameController>();

export function noteFrame(frame: HTMLIFrameElement, controller: FrameController): void {
  controllers.set(frame, controller);
}

/** Who speaks with the document of a frame, for those who come upon the frame in the page. */
export function controllerOf(frame: HTMLIFrameElement): FrameController | undefined {
  return controllers.get(frame);
}
