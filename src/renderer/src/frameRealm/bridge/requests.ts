import type { FrameRequest } from '../messages.ts';
import { hear, tell } from './channel.ts';

interface Waiting {
  readonly resolve: (result: unknown) => void;
  readonly reject: (error: Error) => void;
}

const waiting = new Map<string | number, Waiting>();
let last = 0;
/** What a script asked while the document was still being read: until it is ready, the window hears nothing of it. */
let early: (() => void)[] | undefined = [];

/** Asks the window for something that the frame was granted. A refusal rejects, with its code as the error's name. */
export function ask(request: FrameRequest): Promise<unknown> {
  last += 1;
  const id = last;
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject });
    const begin = () => tell({ type: 'request', id, ...request });
    if (early) early.push(begin);
    else begin();
  });
}

/** The window knows the document now. */
export function beginAsking(): void {
  for (const begin of early ?? []) begin();
  early = undefined;
}

hear('response', (response) => {
  const call = waiting.get(response.id);
  waiting.delete(response.id);
  if (response.ok) {
    call?.resolve(response.result);
  } else {
    const error = new Error(response.error.message);
    error.name = response.error.code;
    call?.reject(error);
  }
});
