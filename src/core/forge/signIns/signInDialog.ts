/*
 * Takes one person through signing in to one host, talking to them over the bridge and leaving the
 * sign-in itself to `signIns`. The host and kind decide which ways are open; the chosen way
 * decides what is shown and asked before `signIns` is called. The code and browser ways share one
 * flow, which carries the stop signal and shows a code, and their failures pass through as thrown.
 * The program and key ways hand back a result, whose problem is turned into an error here.
 */
import { randomUUID } from 'node:crypto';
import type { ForgeKind } from '../../../shared/forge/forgeKinds.ts';
import { forgePlace } from '../../../shared/forge/forgeOf.ts';
import {
  forgesAskApplication,
  forgesAskEmail,
  forgesAskKey,
  forgesEnterCode,
  forgesKeyRefused,
  forgesKindMissing,
  forgesNotServer,
  forgesProgramMissing,
  forgesProgramRefused,
  forgesProgramSignedOut,
  forgesWayBrowser,
  forgesWayCode,
  forgesWayKey,
  forgesWayProgram,
  forgesWays,
} from '../../../shared/i18n/messages.ts';
import type { AuthInteractionBridge } from '../../accounts/signIns.ts';
import { type ForgeSignInFlow, type ForgeSignIns, type ForgeSignInWay, hostIn } from './forgeSignIns.ts';

const WAY_WORDS: Readonly<Record<ForgeSignInWay, () => string>> = {
  code: forgesWayCode,
  program: forgesWayProgram,
  key: forgesWayKey,
  browser: forgesWayBrowser,
};

/** Signs in to a host with whoever asked for it, in the way that they choose. What goes wrong is thrown in words for them. */
export async function signInToHost(
  signIns: ForgeSignIns,
  { host: address, kind }: { readonly host: string; readonly kind?: ForgeKind | undefined },
  person: AuthInteractionBridge,
): Promise<void> {
  const host = hostIn(address);
  const place = forgePlace({ host }) ?? host;
  const told = { signInId: person.signInId, providerId: host };
  // A function, so that each prompt gets its own `promptId` while all share the same `signInId`.
  const ask = () => ({ ...told, promptId: randomUUID() });
  const ways = signIns.waysOf(host, kind);
  // No way at all ends in an error, a single one is taken without a question, and two or more are
  // put to the person.
  const [only] = ways;
  if (only === undefined) throw new Error(forgesKindMissing({ host: place }));
  const options = ways.map((id) => ({ id, label: WAY_WORDS[id]() }));
  const way =
    ways.length === 1
      ? only
      : await person.prompt({ ...ask(), kind: 'select', message: forgesWays({ host: place }), options });
  const flow: ForgeSignInFlow = {
    stopped: person.stopped,
    showCode({ userCode, verificationUri: url, expiresAt }) {
      // The message names the host of the page where the code is typed, taken from `url`.
      const message = forgesEnterCode({ host: new URL(url).host });
      person.notify({ ...told, kind: 'device_code', message, userCode, url, expiresAt });
    },
  };
  if (way === 'code') await signIns.signInWithCode(host, flow);
  else if (way === 'browser') {
    const page = `https://${host}`;
    const message = forgesAskApplication({ host: place, address: `${page}/oauth/device` });
    person.notify({ ...told, kind: 'auth_url', message, url: `${page}/-/user_settings/applications` });
    // An empty or blank answer asks again under a new `promptId`; a prompt that rejects leaves the
    // loop and the sign-in.
    let applicationId = '';
    while (applicationId.trim() === '') {
      applicationId = await person.prompt({ ...ask(), kind: 'text', message });
    }
    await signIns.signInWithBrowser({ kind, address: host, applicationId }, flow);
  } else if (way === 'program') {
    const result = await signIns.signInWithCli(host);
    if (result.ok) return;
    const words = {
      missing: forgesProgramMissing,
      failed: () => forgesProgramSignedOut({ host }),
      refused: () => forgesProgramRefused({ host: place }),
      'not-server': () => forgesNotServer({ host: place }),
    };
    throw new Error(words[result.problem]());
  } else {
    const message = forgesAskKey({ host: place });
    // A path such as "/keys" lands on this host over https, while a whole address stands as it is.
    const url = new URL(signIns.newKeyPageOf(host, kind), `https://${host}`).href;
    person.notify({ ...told, kind: 'auth_url', message, url });
    const email = signIns.asksForEmail(host, kind)
      ? await person.prompt({ ...ask(), kind: 'text', message: forgesAskEmail({ host: place }) })
      : undefined;
    const key = await person.prompt({ ...ask(), kind: 'secret', message });
    // An empty e-mail is left out, just like one that was never asked for.
    const result = await signIns.signInWithKey({
      ...{ address: host, key },
      ...(kind && { kind }),
      ...(email && { email }),
    });
    if (result.ok) return;
    throw new Error(
      result.problem === 'key' ? forgesKeyRefused({ host: place }) : forgesNotServer({ host: place }),
    );
  }
}
