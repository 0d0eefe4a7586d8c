import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import {
  claudeLoginAdopted,
  claudeLoginAskCode,
  claudeLoginInBrowser,
  claudeLoginUnfinished,
  claudeLoginUnfinishedThere,
  claudeLoginUnreadable,
  claudeLoginUnreadableThere,
  claudeLoginWaiting,
  signInTookTooLong,
} from '../../shared/i18n/messages.ts';
import type { AccountStatus } from '../../shared/records/account.ts';
import type { SignInRequest } from '../accounts/accountBackend.ts';
import { orAborted } from '../common/orAborted.ts';
import { redactSecretWords } from '../common/secretWords.ts';
import type { ClaudeRun, RunClaude } from './client/run.ts';
import { credentialMarker } from './login/credential.ts';
import type { ClaudeStoreRead } from './login/store.ts';
import { MADE_LOGIN_FILE, noteMadeLogin } from './signInMade.ts';
import type { ClaudeSignInProcess, StartClaudeSignIn } from './signInProcess.ts';
import { CLAUDE_AUTH_STATUS_ARGS, parseStatus } from './signInStatus.ts';
import type { HeldStore } from './storeLease.ts';

export interface ClaudeSignInParts {
  readonly configDir: string;
  readonly run: RunClaude;
  readonly startSignIn: StartClaudeSignIn;
  /** Reads the login afresh. */
  readonly readStore: () => Promise<ClaudeStoreRead>;
  /** Whether the client can open the browser of the person who signs in. */
  readonly opensHere: () => boolean;
  /** The person signs in on another computer than this one, which runs their work. */
  readonly pasteCode: boolean;
}

/**
 * Connects this computer's Claude login, while its store is held: adopts the one that is there, and signs in where there
 * surely is none, or where the person wants another. Rejects with a sentence, and then leaves no login behind.
 */
export async function signInToClaude(
  request: SignInRequest,
  store: HeldStore,
  parts: ClaudeSignInParts,
): Promise<void> {
  const { bridge, dir } = request;
  const before = await parts.readStore();
  if (await canAdopt(before, request, parts)) {
    bridge.notify({ ...about(request), kind: 'progress', message: claudeLoginAdopted() });
    return;
  }
  const ended = AbortSignal.any([bridge.stopped, store.signal]);
  const waiting = store.withoutClients(({ length: count }) => {
    bridge.notify({ ...about(request), kind: 'waiting', message: claudeLoginWaiting({ count }) });
  });
  let failure: unknown;
  try {
    await orAborted(waiting, ended);
    await runSignIn(request, ended, parts);
  } catch (error) {
    failure = error;
  }
  const after = await parts.readStore();
  if (ended.aborted) {
    // It was saved in the very moment in which the sign-in was stopped.
    if (before.state === 'absent' && after.state === 'present') await signOut(parts);
    throw bridge.stopped.aborted ? bridge.stopped.reason : new Error(signInTookTooLong());
  }
  if (!(await isSignedIn(before, after, failure, parts))) {
    throw failure ?? new Error(parts.pasteCode ? claudeLoginUnfinishedThere() : claudeLoginUnfinished());
  }
  if (parts.pasteCode) noteMadeLogin(join(dir, MADE_LOGIN_FILE), after);
}

/** Refuses where a login may be that can't be seen: nothing may take its place. */
async function canAdopt(
  there: ClaudeStoreRead,
  { again = false }: SignInRequest,
  parts: ClaudeSignInParts,
): Promise<boolean> {
  if (there.state === 'present') return !again;
  const answer = await askClient(parts);
  if (answer?.connected) return !again;
  if (there.state === 'unreadable' || answer === undefined) {
    throw new Error(parts.pasteCode ? claudeLoginUnreadableThere() : claudeLoginUnreadable());
  }
  return false;
}

/** A client can fail after it saved the login, as by never answering again: the login counts, not its end. */
async function isSignedIn(
  before: ClaudeStoreRead,
  after: ClaudeStoreRead,
  failure: unknown,
  parts: ClaudeSignInParts,
): Promise<boolean> {
  const isNew = after.state === 'present' && markerOf(after) !== markerOf(before);
  if (isNew || (after.state === 'present' && failure === undefined)) return true;
  const mayTell = failure === undefined || before.state === 'absent';
  return mayTell && after.state !== 'present' && (await askClient(parts))?.connected === true;
}

export function markerOf(read: ClaudeStoreRead): string | undefined {
  return credentialMarker(read.state === 'present' ? read.auth : undefined);
}

async function runSignIn(
  request: SignInRequest,
  ended: AbortSignal,
  parts: ClaudeSignInParts,
): Promise<void> {
  const { configDir, startSignIn, pasteCode } = parts;
  const over = new AbortController();
  const signal = AbortSignal.any([ended, over.signal]);
  const opensBrowser = !pasteCode && parts.opensHere();
  const client = await startSignIn({ configDir, opensBrowser, signal });
  try {
    if (opensBrowser) {
      request.bridge.notify({ ...about(request), kind: 'progress', message: claudeLoginInBrowser() });
    } else {
      await passCode(request, client, parts);
    }
    const run = await orAborted(client.ended, ended);
    if (run.code !== 0) throw new Error(reasonOf(run, parts));
  } finally {
    over.abort();
    await client.ended.catch(() => {});
  }
}

/** Leads the person to the page and hands the client the code that they bring back. */
async function passCode(
  request: SignInRequest,
  client: ClaudeSignInProcess,
  { pasteCode }: ClaudeSignInParts,
): Promise<void> {
  const { bridge } = request;
  const url = await client.link;
  if (url === undefined) return;
  bridge.notify({ ...about(request), kind: 'auth_url', message: claudeLoginInBrowser(), url });
  if (!pasteCode) await bridge.openExternal(url);
  const gone = new AbortController();
  void client.ended.then(
    () => gone.abort(),
    () => gone.abort(),
  );
  const question = { ...about(request), promptId: randomUUID(), message: claudeLoginAskCode() };
  try {
    client.enter((await bridge.prompt({ ...question, kind: 'text' }, gone.signal)).trim());
  } catch (error) {
    // A client that ended by itself says why; else the person's own end of it counts.
    if (!gone.signal.aborted) throw error;
  }
}

async function askClient({ run, configDir }: ClaudeSignInParts): Promise<AccountStatus | undefined> {
  try {
    return parseStatus((await run(CLAUDE_AUTH_STATUS_ARGS, configDir)).stdout);
  } catch {
    return undefined;
  }
}

async function signOut({ run, configDir }: ClaudeSignInParts): Promise<void> {
  await run(['auth', 'logout'], configDir).catch((error: unknown) => {
    console.error('[claude] The login of a stopped sign-in could not be ended:', error);
  });
}

/** The client's own words, as for a refusal by the person's organization. */
function reasonOf({ stdout, stderr }: ClaudeRun, { pasteCode }: ClaudeSignInParts): string {
  const said = stderr.trim() || /^(?:login failed|error)\b.*$/im.exec(stdout)?.[0].trim();
  if (said) return redactSecretWords(said);
  return pasteCode ? claudeLoginUnfinishedThere() : claudeLoginUnfinished();
}

function about({ providerId, accountId, bridge }: SignInRequest) {
  return { signInId: bridge.signInId, providerId, accountId };
}
