import { userInfo } from 'node:os';
import { ClaimRefusedError, claimLink } from '../../core/connection/claimLink.ts';
import { createKeyIdentity, type KeyIdentity } from '../../core/connection/keyIdentity.ts';
import { ownComputerName } from '../../core/connection/ownName.ts';
import type { HostApp } from '../../core/host.ts';
import { linkOwn } from '../../shared/i18n/messages.ts';
import { parsePairingLink } from '../../shared/link/pairingLink.ts';
import type { DeviceGrant } from '../../shared/records/device.ts';
import type { JoinResult } from '../../shared/records/thisMac.ts';

type Refusal = Extract<JoinResult, { readonly ok: false }>;

/** What a home says of a link, as the window words it. */
const REFUSALS: Readonly<Record<string, Refusal['refused']>> = {
  kind: 'kind',
  expired: 'used',
  unknown: 'used',
  used: 'used',
  unreachable: 'unreachable',
};

/** By link, the key with which it was tried here: a home whose answer was lost gives it again to that key alone. */
export type TriedLinks = Map<string, KeyIdentity>;

export interface JoinByLinkOptions {
  readonly app: Pick<HostApp, 'packaged' | 'platform'>;
  readonly tried: TriedLinks;
  /** The pin of the steerwright that runs here. A window that joined it would end it first. */
  readonly ownKey: string | undefined;
}

/** Uses a link for this computer's window, and answers what it is let in by. */
export async function joinByLink(
  text: string,
  { app: { packaged, platform }, tried, ownKey }: JoinByLinkOptions,
): Promise<{ readonly ok: true; readonly grant: DeviceGrant } | Refusal> {
  const link = parsePairingLink(text);
  if (!link) return { ok: false, refused: 'not-a-link' };
  if (link.key === ownKey) throw new Error(linkOwn());
  const { kind } = link;
  if (kind === 'work') return { ok: false, refused: 'kind' };
  const { uid, username } = userInfo();
  const claim = {
    ...{ kind, name: ownComputerName(packaged), window: true },
    ...(kind === 'mac' && uid >= 0 && { user: { name: username, uid } }),
    ...(platform === 'win32' && { system: 'windows' }),
  };
  const identity = tried.get(link.code) ?? createKeyIdentity();
  tried.set(link.code, identity);
  try {
    const grant = await claimLink(text, claim, { identity });
    tried.delete(link.code);
    return { ok: true, grant };
  } catch (error) {
    if (!(error instanceof ClaimRefusedError)) throw error;
    console.error('[shell] the link was refused:', error);
    return { ok: false, refused: REFUSALS[error.refused] ?? 'other' };
  }
}
