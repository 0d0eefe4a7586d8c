import type { FrameMessage, WindowMessage, WindowMessageOf } from '../messages.ts';

type Told<Message> = Message extends unknown ? Omit<Message, 'zw' | 'document'> : never;
type Listener<Type extends WindowMessage['type']> = (message: WindowMessageOf<Type>) => void;

const VERSION = 2;
const window = globalThis.window;
const { parent } = window;
const listeners = new Map<string, ((message: never) => void)[]>();

/** Names this document among those that its frame shows one after the other. */
export const DOCUMENT_ID = Math.random().toString(36).slice(2);

/** Tells the window around the frame, which believes nothing that it can't check. */
export function tell(message: Told<FrameMessage>): void {
  parent.postMessage({ ...message, zw: VERSION, document: DOCUMENT_ID }, '*');
}

export function hear<Type extends WindowMessage['type']>(type: Type, listener: Listener<Type>): void {
  listeners.set(type, [...(listeners.get(type) ?? []), listener]);
}

export function hearWindow(): void {
  window.addEventListener('message', ({ source, data }: MessageEvent) => {
    if (source !== parent || data?.zw !== VERSION) return;
    for (const listener of listeners.get(data.type) ?? []) Reflect.apply(listener, undefined, [data]);
  });
}
