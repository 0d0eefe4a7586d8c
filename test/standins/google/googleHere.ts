import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { checkedFetch } from '../../../src/core/common/checkedFetch.ts';
import { googleIntegration } from '../../../src/core/integrations/google/googleIntegration.ts';
import type { IntegrationBinding } from '../../../src/core/integrations/integrationBinding.ts';
import type { AppKeys, ReleasedKey } from '../../../src/core/secrets/contract.ts';
import { TASK } from '../scriptedIntegrations.ts';
import { testFolder } from '../testCore.ts';
import { CLIENT, GoogleStandIn } from './googleStandIn.ts';

/** The app's own keys, in memory. */
export class KeptKeys implements AppKeys {
  readonly values = new Map<string, string>();
  readonly released: string[] = [];
  /**
   * While true, the three methods below change nothing: keeping gives undefined, forgetting gives
   * false and releasing says locked.
   */
  isLocked = false;
  isOffered = true;
  /**
   * Shared by all labels and not lowered on forgetting, so a forgotten reference is not given out
   * again: labels a and b give "a 1" and "b 2".
   */
  #count = 0;

  offered = () => this.isOffered;
  programKeys = async () => [];

  async keepHidden(label: string, value: string | Uint8Array, { replaces }: { readonly replaces?: string }) {
    if (this.isLocked) return undefined;
    // Replacing keeps the old reference and leaves the count alone, so whoever stored that
    // reference can go on using it.
    const reference = replaces ?? `${label} ${++this.#count}`;
    this.values.set(reference, Buffer.from(value).toString());
    return reference;
  }

  async forgetHidden(reference: string) {
    if (!this.isLocked) this.values.delete(reference);
    return !this.isLocked;
  }

  async release(reference: string): Promise<ReleasedKey> {
    if (this.isLocked) return { kind: 'locked' };
    const value = this.values.get(reference);
    // Compared with undefined, so a kept empty string still counts as a value.
    if (value === undefined) return { kind: 'gone' };
    this.released.push(reference);
    return { kind: 'value', bytes: Buffer.from(value) };
  }
}

/** The Google integration over a stand-in of Google, with a clock of its own. */
export async function googleHere(context: Pick<TestContext, 'after'>) {
  // Has to come before start, since serve is what fills in the endpoints.
  const standIn = await new GoogleStandIn().serve(context);
  const folder = testFolder(context);
  const home = {
    ...{ standIn, folder, keys: new KeptKeys(), now: Date.parse('2026-06-01T08:00:00Z') },
    saved: [] as { readonly name: string; readonly bytes: Uint8Array }[],
    /** What the person does on Google's page. */
    onPage: async (page: string): Promise<unknown> => fetch(standIn.press(page)),
    pages: [] as string[],
    /** Cancels the sign-in that waits. */
    stop: new AbortController(),
    runClient: undefined as typeof CLIENT | undefined,
  };
  const start = (): IntegrationBinding =>
    googleIntegration({
      ...{ folder, keys: home.keys, fetch: checkedFetch({ reach: 'local' }), now: () => home.now },
      setup: { endpoints: standIn.endpoints, ...(home.runClient && { runClient: home.runClient }) },
      // push returns the new length, so the first file is handed over as /handed-over/1 and the
      // second as /handed-over/2.
      saveFile: async (_caller, file) => `/handed-over/${home.saved.push(file)}`,
    });
  // Object.assign returns home itself, so here and home are one object and a change through either
  // is seen by both.
  const here = Object.assign(home, {
    google: start(),
    async restart() {
      await here.google.close();
      here.google = start();
      await here.google.moveKeys?.();
    },
    keepClient: (client: { readonly id: string; readonly secret: string } = CLIENT) =>
      here.google.keepClient?.(
        JSON.stringify({ installed: { client_id: client.id, client_secret: client.secret } }),
      ),
    signIn() {
      // An aborted controller stays aborted, so each sign-in needs a new one.
      home.stop = new AbortController();
      return here.google.signIn?.(home.stop.signal, {
        opens: async (page) => {
          home.pages.push(page);
          // The page is the person's: nobody waits for them there.
          void home.onPage(page);
        },
      });
    },
    call: (action: string, input: Readonly<Record<string, unknown>>) =>
      here.google.call('google', action, input, { caller: TASK }),
    row: () => here.google.connections()[0],
    file: (name: string) => {
      const path = join(folder, name);
      return existsSync(path) ? readFileSync(path, 'utf8') : undefined;
    },
  });
  // Looks up google when the test ends, so it closes the instance of the last restart and not the
  // first one.
  context.after(() => here.google.close());
  return here;
}
