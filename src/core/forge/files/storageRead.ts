import { ForgeError } from '../failures.ts';
import { type ArchiveRanges, WholeArchiveSentError } from './archiveRanges.ts';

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
    throw brokeOff(options);
  }
  return Buffer.concat(chunks).toString();
}

/** An archive at a host's storage. One that sends all of it for a part is refused before its body is read. */
export async function storageRanges(options: StorageOptions): Promise<ArchiveRanges> {
  let address = await options.address();
  const part = async (start: number, end: number): Promise<Response> => {
    const headers = { Range: `bytes=${start}-${end - 1}` };
    let answer = await ask(options, address, headers, LAPSED);
    if (LAPSED.has(answer.status)) {
      await leaveUnread(answer);
      address = await options.address();
      answer = await ask(options, address, headers);
    }
    if (answer.status === 206) return answer;
    await leaveUnread(answer);
    throw new WholeArchiveSentError();
  };
  const first = await part(0, 1);
  await leaveUnread(first);
  const size = Number(/\/(\d+)$/.exec(first.headers.get('content-range') ?? '')?.[1]);
  if (!Number.isSafeInteger(size)) throw new WholeArchiveSentError();
  return {
    size,
    async bytes(start, end) {
      const answer = await part(start, end);
      const range = `bytes ${start}-${end - 1}/${size}`;
      if (answer.headers.get('content-range') !== range) {
        await leaveUnread(answer);
        throw new WholeArchiveSentError();
      }
      const bytes = await answer.arrayBuffer().catch(() => undefined);
      if (bytes?.byteLength === end - start) return Buffer.from(bytes);
      throw brokeOff(options);
    },
  };
}

/** A body that broke off by itself needs no more. */
async function leaveUnread({ body }: Response): Promise<void> {
  await body?.cancel().catch(() => {});
}

function brokeOff({ place }: StorageOptions): ForgeError {
  return new ForgeError('transient', `${place}'s storage broke off`);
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
