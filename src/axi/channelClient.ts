/*
 * Carries one request over a socket and resolves with the one reply. A key file, whose path is in
 * the environment, says where to connect and which key to send. The request is one line of JSON;
 * the reply is whatever arrives until the socket closes. Connection trouble never rejects the
 * promise but becomes a reply of kind "failed".
 */
import { readFileSync } from 'node:fs';
import { connect } from 'node:net';
import { CHANNEL_KEY_VARIABLE, type ChannelKey, type ChannelReply } from '../shared/axi/channel.ts';
import { isRecord } from '../shared/common/isRecord.ts';

/** Sends one request of this shell's task, and answers what came back. */
export async function askChannel<Answer>(
  command: string,
  op: string,
  input: Readonly<Record<string, unknown>> = {},
  env: NodeJS.ProcessEnv = process.env,
): Promise<ChannelReply<Answer>> {
  const key = keyIn(env[CHANNEL_KEY_VARIABLE]);
  if (!key) return NO_CHANNEL;
  // An unset variable stays undefined, which JSON.stringify then leaves out of the request.
  const numberIn = (name: string) => (env[name] === undefined ? undefined : Number(env[name]));
  const request = {
    ...{ key: key.key, command, op, input, cwd: process.cwd(), pid: process.pid },
    ...{ startedAt: numberIn('AMBROVEX_SHELL_STARTED_MS'), capMs: numberIn('AMBROVEX_SHELL_CAP_MS') },
  };
  const { promise, resolve } = Promise.withResolvers<ChannelReply<Answer>>();
  const socket = connect(key.at);
  const pieces: Buffer[] = [];
  // An error is followed by "close", but a promise keeps its first result, so the CUT_OFF from
  // there has no effect.
  socket.on('error', () => resolve(NO_CHANNEL));
  // Kept as bytes and decoded once joined, since a piece can end in the middle of a character.
  socket.on('data', (piece) => pieces.push(Buffer.from(piece)));
  socket.on('close', () => {
    try {
      // The app wrote it, whole: a line that is cut short is no JSON.
      resolve(JSON.parse(Buffer.concat(pieces).toString('utf8')) as ChannelReply<Answer>);
    } catch {
      resolve(CUT_OFF);
    }
  });
  // Node holds the write until the connection stands. JSON escapes line breaks in strings, so the
  // one at the end can mark the end of the request.
  socket.write(`${JSON.stringify(request)}\n`);
  return promise;
}

const NO_CHANNEL = {
  kind: 'failed',
  text: 'Ambrovex can not be reached from this shell: it is no longer running, or the task has ended.',
  code: 'NO_CHANNEL',
} as const;
const CUT_OFF = {
  kind: 'failed',
  text: 'Ambrovex ended before it answered. What was asked may have happened: look before you ask again.',
  code: 'FAILED',
} as const;

/**
 * A missing path, an unreadable file, bad JSON or a field that isn't a string all give undefined,
 * which the caller reports as NO_CHANNEL.
 */
function keyIn(path: string | undefined): Pick<ChannelKey, 'at' | 'key'> | undefined {
  if (!path) return;
  try {
    const saved: unknown = JSON.parse(readFileSync(path, 'utf8'));
    const { at, key } = isRecord(saved) ? saved : {};
    return typeof at === 'string' && typeof key === 'string' ? { at, key } : undefined;
  } catch {
    return;
  }
}
