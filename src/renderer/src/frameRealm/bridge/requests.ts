import type { FrameRequest } from '../messages.ts';
import { hear, tell } from './channel.ts';

interface Waiting {
  readonly resolve: (result: unknown) => void;
  readonly reject: (error: Error) => void;
}

const waiting = new Map<string | number, Waiting>();
let last = 0;

/** Asks the window for something that the frame was granted. A refusal rejects, with its code as the error's name. */
export function ask(request: FrameRequest): Promise<unknown> {
  last += 1;
  const id = last;
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject });
    tell({ type: 'request', id, ...request });
  });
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
