import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { errorWords } from '../../../shared/common/errorWords.ts';
import { accountGone, accountsSavedResetCodexOnly } from '../../../shared/i18n/messages.ts';
import { CODEX_PROVIDER_ID, takesSavedReset } from '../../../shared/providers.ts';
import { Listeners } from '../../common/listeners.ts';
import { RecordFile } from '../../common/recordFile.ts';
import { removeAll } from '../../common/removeWhole.ts';
import { CredentialFile } from '../../pi/credentialFile.ts';
import type { AccountReader } from '../accountReader.ts';
import type { AuthInteractionBridge } from '../signIns.ts';
import { checkCodexCli } from './codexCli.ts';
import { startCodex } from './codexConnection.ts';
import { codexSignInOf } from './codexHome.ts';
import {
  readySavedResets,
  redeemSavedReset,
  type SavedResetReach,
  type SavedResetResult,
  type SavedResetUse,
} from './redeemSavedReset.ts';

const attemptSchema = z.object({ key: z.string().min(1) }).nullable();

export interface SavedResetsOptions {
  readonly accounts: Pick<AccountReader<unknown>, 'get' | 'onChange'> & {
    setUseSavedResets(accountId: string, on: boolean): void;
    folderOf(accountId: string): string | undefined;
  };
  /** The app's own version. */
  readonly version: string;
  /** A line for the captain, of a use that nobody waits for. */
  readonly tell: (words: string) => void;
}

/** The resets that Codex accounts have saved up. One is used when somebody asks for it, or by an account's own switch. */
export class SavedResets {
  readonly #options: SavedResetsOptions;
  /** Hears of each use that has ended, with a reset spent or not. */
  readonly useEnded = new Listeners<[accountId: string]>();
  readonly #running = new Map<string, { readonly stop: AbortController; readonly end: Promise<unknown> }>();

  constructor(options: SavedResetsOptions) {
    this.#options = options;
    options.accounts.onChange(({ accountId, what }) => {
      if (what === 'removed') this.#running.get(accountId)?.stop.abort();
    });
  }

  /** Whether Codex holds a sign-in for the account, so that a use needs nobody at a window. */
  codexSignedIn(accountId: string): boolean {
    const folder = this.#options.accounts.folderOf(accountId);
    return folder !== undefined && codexSignInOf(codexHomeIn(folder)) !== undefined;
  }

  /** Uses one saved reset. The bridge shows a sign-in where Codex needs one; without it that is refused. */
  async redeem(accountId: string, bridge?: AuthInteractionBridge): Promise<SavedResetResult> {
    try {
      return await this.#withCodex(accountId, bridge, redeemSavedReset);
    } finally {
      this.useEnded.tell(accountId);
    }
  }

  /**
   * Lets the app use the account's saved resets by itself, or no longer. It can only do so where Codex is signed in, so
   * that comes first, with the bridge where one is needed.
   */
  async setUsedAlone(accountId: string, on: boolean, bridge?: AuthInteractionBridge): Promise<void> {
    if (on) await this.#withCodex(accountId, bridge, readySavedResets);
    this.#options.accounts.setUseSavedResets(accountId, on);
  }

  isInUse(accountId: string): boolean {
    return this.#running.has(accountId);
  }

  /** For who can show no sign-in and doesn't wait: a refusal reaches the captain as a line. */
  inBackground(accountId: string, work: () => Promise<unknown>): 'ran' | 'sign-in' {
    if (!this.codexSignedIn(accountId)) return 'sign-in';
    work().catch((error: unknown) => {
      this.#options.tell(errorWords(error));
    });
    return 'ran';
  }

  /** Ends every Codex. A use that was cut short goes on under its own key when it is asked for again. */
  async close(): Promise<void> {
    const running = [...this.#running.values()];
    for (const { stop } of running) stop.abort();
    await Promise.all(running.map(({ end }) => end));
  }

  async #withCodex<Result>(
    accountId: string,
    bridge: AuthInteractionBridge | undefined,
    run: (reach: SavedResetReach, use: SavedResetUse) => Promise<Result>,
  ): Promise<Result> {
    const { accounts } = this.#options;
    const account = accounts.get(accountId);
    const folder = accounts.folderOf(accountId);
    if (account === undefined || folder === undefined) throw new Error(accountGone());
    if (!takesSavedReset(account.providerId)) throw new Error(accountsSavedResetCodexOnly());
    const stop = new AbortController();
    const work = run(this.#reachOf(folder, stop.signal), {
      accountId,
      account: account.label,
      bridge,
    });
    if (this.#running.has(accountId)) return work;
    const end = work.catch(() => {});
    this.#running.set(accountId, { stop, end });
    try {
      return await work;
    } finally {
      this.#running.delete(accountId);
      // Codex may have written there again after the account was removed.
      if (accounts.get(accountId) === undefined) await removeAll(folder);
    }
  }

  #reachOf(folder: string, signal: AbortSignal): SavedResetReach {
    const home = codexHomeIn(folder);
    const path = join(folder, 'saved-reset.json');
    const file = new RecordFile(path, attemptSchema, null);
    return {
      check: () => checkCodexCli(),
      home,
      async ownAccountId() {
        const credential = await new CredentialFile(join(folder, 'auth.json')).read(CODEX_PROVIDER_ID);
        const owner = credential?.type === 'oauth' ? credential.accountId : undefined;
        return typeof owner === 'string' ? owner : undefined;
      },
      attempt: {
        read: () => file.read() ?? undefined,
        save: (_, attempt) => file.write(attempt),
        clear: () => rmSync(path, { force: true }),
      },
      start: (executable) => startCodex({ executable, home, version: this.#options.version, signal }),
    };
  }
}

function codexHomeIn(accountFolder: string): string {
  return join(accountFolder, 'codex');
}
