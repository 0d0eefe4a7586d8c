import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  accountsSavedResetPastePrompt,
  accountsSavedResetSignInFailed,
  signInOpenPage,
} from '../../../shared/i18n/messages.ts';
import { CODEX_PROVIDER_ID } from '../../../shared/providers.ts';
import { orAborted } from '../../common/orAborted.ts';
import { returnAddressOf } from '../authInteraction.ts';
import { RunningSignIn } from '../runningSignIn.ts';
import type { AuthInteractionBridge } from '../signIns.ts';
import { type CodexConnection, CodexStoppedError } from './codexConnection.ts';

const startedSchema = z.object({ loginId: z.string(), authUrl: z.url({ protocol: /^https?$/ }) });
const completedSchema = z.object({ loginId: z.string().nullish(), success: z.boolean() });

export interface CodexSignInRequest {
  readonly accountId: string;
  readonly bridge: AuthInteractionBridge;
}

/** Signs Codex in on its own page, which leads back to Codex. Who it is signed in as then is for the caller to check. */
export async function signCodexIn(
  codex: CodexConnection,
  { accountId, bridge }: CodexSignInRequest,
): Promise<void> {
  const signIn = new RunningSignIn(bridge);
  const completed = Promise.withResolvers<boolean>();
  const endHearing = codex.hear('account/login/completed', (params) => {
    const { data } = completedSchema.safeParse(params);
    if (data) completed.resolve(data.success);
  });
  try {
    const url = await pageOf(codex);
    const base = { signInId: signIn.signInId, providerId: CODEX_PROVIDER_ID, accountId };
    signIn.notify({ ...base, kind: 'auth_url', message: signInOpenPage(), url });
    const back = returnAddressOf(url);
    const waiting = back && { port: Number(back.port), ended: signIn.stopped };
    // The notice has the address too, for when no browser opens.
    signIn.openExternal(url, waiting).catch(() => {});
    const question = {
      ...base,
      kind: 'text',
      promptId: randomUUID(),
      message: accountsSavedResetPastePrompt(),
    } as const;
    const cancelled = back ? pasted(signIn, question, back) : new Promise<never>(() => {});
    const isSignedIn = await orAborted(
      Promise.race([completed.promise, cancelled, codex.stopped]),
      signIn.stopped,
    );
    if (!isSignedIn) throw new Error(accountsSavedResetSignInFailed());
  } finally {
    endHearing();
    signIn.end();
  }
}

async function pageOf(codex: CodexConnection): Promise<string> {
  try {
    return startedSchema.parse(await codex.request('account/login/start', { type: 'chatgpt' })).authUrl;
  } catch (cause) {
    if (cause instanceof CodexStoppedError) throw cause;
    throw new Error(accountsSavedResetSignInFailed(), { cause });
  }
}

/**
 * Takes the address that the person's browser was led to and could not open, as one on another computer, and opens it
 * here, where Codex waits for it. Rejects when they cancel, and never resolves: Codex says when it is signed in.
 */
async function pasted(
  signIn: RunningSignIn,
  question: Parameters<RunningSignIn['prompt']>[0],
  back: URL,
): Promise<never> {
  for (;;) {
    const query = URL.parse((await signIn.prompt(question)).trim())?.search;
    if (!query) continue;
    // Only where Codex listens, whatever was pasted.
    const address = new URL(back);
    address.search = query;
    await fetch(address, { redirect: 'manual', signal: signIn.stopped }).catch(() => {});
  }
}
