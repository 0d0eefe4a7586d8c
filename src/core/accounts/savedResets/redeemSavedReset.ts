import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  accountsSavedResetBusy,
  accountsSavedResetNoCodex,
  accountsSavedResetNoneLeft,
  accountsSavedResetNotNeeded,
  accountsSavedResetNotStarted,
  accountsSavedResetOldCodex,
  accountsSavedResetOtherAccount,
  accountsSavedResetSignInAgain,
  accountsSavedResetSignInFirst,
  accountsSavedResetUnclear,
} from '../../../shared/i18n/messages.ts';
import type { AuthInteractionBridge } from '../signIns.ts';
import { CODEX_SAVED_RESET_FLOOR, type CodexCliCheck } from './codexCli.ts';
import { type CodexConnection, CodexStoppedError } from './codexConnection.ts';
import { codexSignInOf, forgetCodexSignIn } from './codexHome.ts';
import { signCodexIn } from './signCodexIn.ts';

/** Where Codex is installed from. */
const CODEX_SITE = 'chatgpt.com';

/** A use that was begun. Its key goes with every request for it, so that Codex's service spends one reset at most. */
export interface SavedResetAttempt {
  readonly key: string;
}

/** What a use of an account's saved reset works with. */
export interface SavedResetReach {
  readonly check: () => Promise<CodexCliCheck>;
  /** The account's own Codex home. */
  readonly home: string;
  /** The ChatGPT account that the account is signed in to; nothing when its own sign-in is gone. */
  readonly ownAccountId: () => Promise<string | undefined>;
  readonly attempt: {
    read(accountId: string): SavedResetAttempt | undefined;
    save(accountId: string, attempt: SavedResetAttempt): void;
    clear(accountId: string): void;
  };
  readonly start: (executable: string) => Promise<CodexConnection>;
}

export interface SavedResetUse {
  readonly accountId: string;
  /** The account's name as the person knows it. */
  readonly account: string;
  /** Shows them a sign-in; absent where none can be shown. */
  readonly bridge?: AuthInteractionBridge | undefined;
}

export interface SavedResetResult {
  readonly outcome: 'used';
}

const answerSchema = z.object({
  outcome: z.enum(['reset', 'alreadyRedeemed', 'noCredit', 'nothingToReset']),
});

/** The Codex homes that a use is running in. */
const inUse = new Set<string>();

/** Spends one saved reset of a Codex account. Whatever else comes of it is refused in the person's words. */
export function redeemSavedReset(reach: SavedResetReach, use: SavedResetUse): Promise<SavedResetResult> {
  return withOwnersCodex(reach, use, (codex) => consume(codex, reach, use));
}

/** Resolves once later uses need nobody at a window. Spends nothing, and refuses as a use does. */
export function readySavedResets(reach: SavedResetReach, use: SavedResetUse): Promise<void> {
  return withOwnersCodex(reach, use, async () => {});
}

/** Only one Codex runs for an account at a time. */
async function withOwnersCodex<Result>(
  reach: SavedResetReach,
  use: SavedResetUse,
  work: (codex: CodexConnection) => Promise<Result>,
): Promise<Result> {
  const { home } = reach;
  const { account } = use;
  if (inUse.has(home)) throw new Error(accountsSavedResetBusy({ account }));
  inUse.add(home);
  try {
    const codex = await startedCodex(reach, use);
    try {
      await beforeUse(account, () => becomeOwner(codex, reach, use));
      use.bridge?.stopped.throwIfAborted();
      return await work(codex);
    } finally {
      await codex.close();
    }
  } finally {
    inUse.delete(home);
  }
}

async function startedCodex({ check, start }: SavedResetReach, { account }: SavedResetUse) {
  const cli = await check();
  const [floor, site] = [CODEX_SAVED_RESET_FLOOR, CODEX_SITE];
  if (cli.state === 'missing') throw new Error(accountsSavedResetNoCodex({ floor, site }));
  if (cli.state === 'old') {
    throw new Error(accountsSavedResetOldCodex({ floor, version: cli.version, site }));
  }
  return beforeUse(account, () => start(cli.executable));
}

/** Nothing has been sent yet that could spend a reset, which is what the person wants to know when Codex stops. */
async function beforeUse<Result>(account: string, step: () => Promise<Result>): Promise<Result> {
  try {
    return await step();
  } catch (error) {
    if (!(error instanceof CodexStoppedError)) throw error;
    throw new Error(accountsSavedResetNotStarted({ account }), { cause: error });
  }
}

/** Resolves once Codex is signed in to the very account whose reset is meant, and can read what it has left. */
async function becomeOwner(codex: CodexConnection, reach: SavedResetReach, use: SavedResetUse) {
  const { account, accountId, bridge } = use;
  const signIn = codexSignInOf(reach.home);
  if (signIn) {
    await refuseOthers(codex, reach, use);
    if (await readsAllowance(codex)) return;
    // It may only be offline, and then its sign-in is still good.
    if (bridge === undefined) throw new Error(accountsSavedResetSignInAgain({ account }));
    await signOut(codex, reach.home);
  } else if (bridge === undefined) {
    throw new Error(accountsSavedResetSignInFirst({ account }));
  }
  await signCodexIn(codex, { accountId, bridge });
  // The person may have picked another account on the page.
  await refuseOthers(codex, reach, use);
}

async function refuseOthers(
  codex: CodexConnection,
  { home, ownAccountId }: SavedResetReach,
  { account }: SavedResetUse,
): Promise<void> {
  const owner = codexSignInOf(home)?.owner;
  if (owner !== undefined && owner === (await ownAccountId())) return;
  await signOut(codex, home);
  throw new Error(accountsSavedResetOtherAccount({ account }));
}

/** Codex refuses to sign out of a login that it can't read. */
async function signOut(codex: CodexConnection, home: string): Promise<void> {
  try {
    await codex.request('account/logout');
  } catch (error) {
    if (error instanceof CodexStoppedError) throw error;
    forgetCodexSignIn(home);
  }
}

async function readsAllowance(codex: CodexConnection): Promise<boolean> {
  try {
    await codex.request('account/rateLimits/read');
    return true;
  } catch (error) {
    if (error instanceof CodexStoppedError) throw error;
    return false;
  }
}

async function consume(
  codex: CodexConnection,
  { attempt }: SavedResetReach,
  { accountId, account }: SavedResetUse,
): Promise<SavedResetResult> {
  const begun = attempt.read(accountId) ?? { key: randomUUID() };
  attempt.save(accountId, begun);
  let outcome: z.infer<typeof answerSchema>['outcome'];
  try {
    const answer = await codex.request('account/rateLimitResetCredit/consume', { idempotencyKey: begun.key });
    outcome = answerSchema.parse(answer).outcome;
  } catch (cause) {
    // Also a failure that Codex tells can have come after its service took the key.
    throw new Error(accountsSavedResetUnclear({ account }), { cause });
  }
  attempt.clear(accountId);
  if (outcome === 'noCredit') throw new Error(accountsSavedResetNoneLeft({ account }));
  if (outcome === 'nothingToReset') throw new Error(accountsSavedResetNotNeeded({ account }));
  return { outcome: 'used' };
}
