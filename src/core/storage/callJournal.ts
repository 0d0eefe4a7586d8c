import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { makeOwnerOnlyFolder } from '../common/ownerOnlyFile.ts';
import { type DeliverCall, SessionCompletionStore } from './sessionCompletionStore.ts';

/**
 * The completed calls of the conversations of one home, in a file of their own that is opened with the first look. One
 * that is spoiled is made anew: it holds nothing but how far the conversations were read.
 */
export class CallJournal {
  readonly #folder: string;
  #store: SessionCompletionStore | undefined;

  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Hands over what a conversation gained since the last look. */
  readonly scan = (path: string, deliver: DeliverCall): Promise<void> => {
    this.#store ??= this.#open();
    return this.#store.scan(path, deliver);
  };

  close(): void {
    this.#store?.close();
    this.#store = undefined;
  }

  #open(): SessionCompletionStore {
    makeOwnerOnlyFolder(this.#folder);
    const path = join(this.#folder, 'calls.db');
    try {
      return new SessionCompletionStore(path);
    } catch (error) {
      console.error('[crew] The journal of completed calls could not be read, and begins anew:', error);
      rmSync(this.#folder, { recursive: true, force: true });
      makeOwnerOnlyFolder(this.#folder);
      return new SessionCompletionStore(path);
    }
  }
}
