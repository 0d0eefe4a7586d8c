import type { Duplex } from 'node:stream';

const TLS_HANDSHAKE = 0x16;
const TLS_RECORD_HEAD = 5;
/** What a browser offers to speak over TLS when it fetches. For a WebSocket it offers the second alone. */
const FETCH_PROTOCOLS = Buffer.from('\x02h2\x08http/1.1');
const HEAD_END = '\r\n\r\n';
const HEAD_MAX_BYTES = 256 * 1024;

/**
 * Reads, and leaves in place, the first words of a browser's connection: a WebSocket's `Origin`, empty where it is
 * encrypted or missing. Nothing for a connection that fetches.
 */
export async function socketOrigin(browser: Duplex): Promise<string | undefined> {
  let opening = Buffer.alloc(0);
  while (!isWhole(opening)) {
    const next = await nextOf(browser);
    if (next === undefined) return '';
    opening = Buffer.concat([opening, next]);
  }
  browser.unshift(opening);
  if (opening[0] === TLS_HANDSHAKE) return opening.includes(FETCH_PROTOCOLS) ? undefined : '';
  const head = opening.toString('latin1').split(HEAD_END, 1)[0] ?? '';
  return /^origin:[ \t]*(.*?)[ \t]*$/im.exec(head)?.[1] ?? '';
}

function isWhole(opening: Buffer): boolean {
  if (opening.length > HEAD_MAX_BYTES) return true;
  if (opening[0] !== TLS_HANDSHAKE) return opening.includes(HEAD_END);
  return opening.length >= TLS_RECORD_HEAD && opening.length >= TLS_RECORD_HEAD + opening.readUInt16BE(3);
}

function nextOf(browser: Duplex): Promise<Buffer | undefined> {
  return new Promise((resolve) => {
    const take = (chunk?: Buffer) => {
      browser.off('data', take).off('end', end).off('close', end).pause();
      resolve(chunk);
    };
    const end = () => take();
    browser.on('data', take).on('end', end).on('close', end).resume();
  });
}
