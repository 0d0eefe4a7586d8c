import { ForgeError } from '../failures.ts';
import { type ArchiveRanges, brokeOff, leaveUnread, rangesFrom } from './archiveRanges.ts';

const REQUEST_LIMIT_MS = 60_000;
/** A signed address lives for a minute or so; the storage then refuses it. */
const LAPSED: ReadonlySet<number> = new Set([401, 403]);

export interface StorageOptions {
  readonly place: string;
  /** Asks the host for the address anew; it is checked already. */
  readonly address: () => Promise<URL>;
  readonly fetch?: typeof fetch | undefined;
}

/** The last bytes of a text that lies at a host's storage, which is never sent the sign-in. */
export async function readStorageTail(options: StorageOptions, maxBytes: number): Promise<string> {
  const { body } = await ask(options, await options.address(), {});
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of body ?? []) {
      chunks.push(chunk);
      size += chunk.length;
      while (size - (chunks[0]?.length ?? 0) >= maxBytes) size -= chunks.shift()?.length ?? 0;
    }
  } catch {
    throw brokeOff(options.place);
  }
  return Buffer.concat(chunks).toString();
}

/** An archive at a host's storage. */
export async function storageRanges(options: StorageOptions): Promise<ArchiveRanges> {
  let address = await options.address();
  return rangesFrom(options.place, async (headers) => {
    const answer = await ask(options, address, headers, LAPSED);
    if (!LAPSED.has(answer.status)) return answer;
    await leaveUnread(answer);
    address = await options.address();
    return ask(options, address, headers);
  });
}

async function ask(
  { place, fetch: send = fetch }: StorageOptions,
  address: URL,
  headers: Readonly<Record<string, string>>,
  bearable: ReadonlySet<number> = new Set(),
): Promise<Response> {
  let answer: Response;
  try {
    const signal = AbortSignal.timeout(REQUEST_LIMIT_MS);
    answer = await send(address, { headers, redirect: 'manual', signal });
  } catch {
    // The reason could name the signed address.
    throw new ForgeError('transient', `${place}'s storage could not be reached`);
  }
  if (answer.ok || bearable.has(answer.status)) return answer;
  await leaveUnread(answer);
  throw new ForgeError(
    answer.status >= 500 ? 'transient' : 'refused',
    `${place}'s storage answered ${answer.status}`,
  );
}
