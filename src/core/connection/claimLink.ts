import type { TLSSocket } from 'node:tls';
import { z } from 'zod';
import { PAIRING_LINK_ALSO_MAX, parsePairingLink } from '../../shared/link/pairingLink.ts';
import {
  type DeviceGrant,
  type DeviceKind,
  deviceKindSchema,
  deviceNameSchema,
} from '../../shared/records/device.ts';
import { createKeyIdentity, type KeyIdentity } from './keyIdentity.ts';
import { CLAIM_PATH, dialPinned, HomeKeyMismatchError, postOver } from './pinnedSocket.ts';

export interface DeviceClaim {
  readonly kind: DeviceKind;
  readonly name: string;
  readonly user?:
    | { readonly name: string; readonly uid: number }
    | { readonly name: string; readonly sid: string };
  readonly window?: boolean;
  readonly system?: string;
  readonly again?: boolean;
}

/** Why a link let nobody in: what the home said, or why it couldn't be asked. */
export class ClaimRefusedError extends Error {
  override readonly name = 'ClaimRefusedError';
  readonly refused: string;

  constructor(refused: string, options?: ErrorOptions) {
    super(`The link was refused: ${refused}.`, options);
    this.refused = refused;
  }
}

export interface ClaimOptions {
  /** A connection to claim over, where the home reaches this computer and not the other way round. */
  readonly target?: TLSSocket;
  readonly signal?: AbortSignal;
  /** The key of an earlier pairing, with `again`, or of an earlier try with this link. */
  readonly identity?: KeyIdentity;
  /** Told what the home is called. */
  readonly heardName?: (name: string) => void;
}

const answerSchema = z.union([
  z.object({
    ok: z.literal(true),
    grant: z.object({ deviceId: z.string(), kind: deviceKindSchema }),
    name: z.string().optional(),
  }),
  z.object({ ok: z.literal(false), refused: z.string() }),
]);

/** Uses a pairing link once. The code leaves only to the home whose key the link names. */
export async function claimLink(
  text: string,
  claim: DeviceClaim,
  { target, signal, identity = createKeyIdentity(), heardName }: ClaimOptions = {},
): Promise<DeviceGrant> {
  const link = parsePairingLink(text);
  if (!link) throw new ClaimRefusedError('not-a-link');
  if (link.kind !== claim.kind) throw new ClaimRefusedError('kind');
  const { at, also = [], key: homeKey, code, via } = link;
  const body = { code, ...claim };
  let last: unknown;
  // An answer that was lost on its way is given again to the same key, so each address is asked twice, and all are tried.
  for (const address of target ? [at] : [at, ...also]) {
    try {
      const dial = () => dialPinned({ address, homeKey, identity, signal });
      const ask = async (socket: TLSSocket) =>
        answerSchema.parse(JSON.parse((await postOver(socket, CLAIM_PATH, body)).text));
      const answer = await ask(target ?? (await dial())).catch(async (error: unknown) => {
        if (target) throw error;
        return ask(await dial());
      });
      if (!answer.ok) throw new ClaimRefusedError(answer.refused);
      if (answer.name !== undefined) heardName?.(answer.name);
      const others = [at, ...also].filter((one) => one !== address).slice(0, PAIRING_LINK_ALSO_MAX);
      return {
        ...answer.grant,
        ...{ at: address, homeKey, key: identity.key, cert: identity.cert },
        ...(via === undefined && others.length > 0 && { also: others }),
        ...(via && { via }),
      };
    } catch (error) {
      if (error instanceof ClaimRefusedError) throw error;
      signal?.throwIfAborted();
      // Another computer at one address says nothing about the others.
      if (!(last instanceof HomeKeyMismatchError)) last = error;
    }
  }
  throw new ClaimRefusedError('unreachable', { cause: last });
}

/** This computer's name as a home takes it; nothing for one that would break or turn a list. */
export function asDeviceName(text: string): string | undefined {
  return deviceNameSchema.safeParse([...text.trim()].slice(0, 64).join('')).data;
}
