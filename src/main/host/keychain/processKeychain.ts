// Waits for the app on a Mac.

import type { z } from 'zod';
import { singleFlight } from '../../../core/common/singleFlight.ts';
import type { HostChildProcess, HostKeychain, HostKeychainQuery } from '../../../core/host.ts';
import { mayNotAsk } from './darwinKeychain.ts';
import { KEYCHAIN_ANSWERS, type KeychainRequest } from './keychainRequest.ts';

/** A child that gave no answer. No status of the system's own says that, so nobody takes it for an absent item. */
export const KEYCHAIN_READ_INCOMPLETE_CODE = 1;

export interface ProcessKeychainOptions {
  /** Starts a child that answers the request in its argument with one message, and exits. */
  readonly start: (request: string) => Pick<HostChildProcess, 'onMessage' | 'onExit' | 'kill'>;
  /** False on a computer that runs work for another: there nothing ever shows a dialog. */
  readonly allowInteraction: boolean;
  readonly readTimeoutMs: number;
  /** An unlock waits for the person. */
  readonly dialogTimeoutMs: number;
}

type End =
  | { readonly kind: 'answered'; readonly message: unknown }
  | { readonly kind: 'ended'; readonly code: number | undefined }
  | { readonly kind: 'late' };

/** Asks the keychain in a fresh process each time: a call that hangs ends with it, and holds up nobody. */
export function createProcessKeychain(options: ProcessKeychainOptions): HostKeychain {
  const { allowInteraction, readTimeoutMs, dialogTimeoutMs } = options;
  const run = singleFlight((request: string) =>
    ask(options, request, request.startsWith('{"operation":"unlock"') ? dialogTimeoutMs : readTimeoutMs),
  );
  const end = (operation: KeychainRequest['operation'], query: HostKeychainQuery, interactive: boolean) => {
    const { service, account } = query;
    const request: KeychainRequest = {
      operation,
      query: { service, ...(account !== undefined && { account }), interactive },
    };
    return run(JSON.stringify(request));
  };
  return {
    findGenericPassword: async (query) =>
      answerIn(KEYCHAIN_ANSWERS.find, await end('find', query, false)) ?? incomplete(),
    readGenericPassword: async (query) => {
      const interactive = allowInteraction && query.interactive === true;
      return answerIn(KEYCHAIN_ANSWERS.read, await end('read', query, interactive)) ?? incomplete();
    },
    ...(allowInteraction && {
      unlockKeychain: async (query) => {
        if (!query.interactive) return mayNotAsk();
        const ended = await end('unlock', query, true);
        const answer = answerIn(KEYCHAIN_ANSWERS.unlock, ended);
        if (answer) return answer;
        const message =
          ended.kind === 'late'
            ? 'The password dialog timed out without an answer.'
            : `The unlock helper exited (${ended.kind === 'ended' ? (ended.code ?? 'killed') : 0}) without an answer.`;
        return { outcome: 'failed', message };
      },
    }),
  };
}

function answerIn<Answer>(schema: z.ZodType<Answer>, end: End): Answer | undefined {
  return end.kind === 'answered' ? schema.safeParse(end.message).data : undefined;
}

function incomplete() {
  const message = 'The keychain did not answer.';
  return { outcome: 'failed', code: KEYCHAIN_READ_INCOMPLETE_CODE, message } as const;
}

/** Settles only once the child has exited. */
function ask({ start }: ProcessKeychainOptions, request: string, limitMs: number): Promise<End> {
  return new Promise((resolve) => {
    let message: unknown;
    let isLate = false;
    try {
      const child = start(request);
      const timer = setTimeout(() => {
        isLate = true;
        child.kill();
      }, limitMs);
      child.onMessage((said) => {
        message = said;
      });
      child.onExit((code) => {
        clearTimeout(timer);
        if (isLate) resolve({ kind: 'late' });
        else if (code === 0 && message !== undefined) resolve({ kind: 'answered', message });
        else resolve({ kind: 'ended', code });
      });
    } catch {
      resolve({ kind: 'ended', code: undefined });
    }
  });
}
