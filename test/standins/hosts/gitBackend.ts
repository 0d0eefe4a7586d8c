/*
 * Passes a git request over HTTP on to git's own http-backend, by way of a helper process that is
 * this same module, forked. In the importing process, serveGit starts the helper on first use and
 * relays each request and its answer over a Unix socket. In the helper, the block at module level
 * listens on that socket and starts one git per request. What git needs to know beyond the request
 * itself travels in an extra header.
 */
import { fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { request as ask, createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { keptCode } from '../../../src/core/common/keptCode.ts';

export interface ServedRepository {
  /** The folder that holds the bare repositories. */
  readonly root: string;
  /** Below it, such as "/acme/web.git/info/refs". */
  readonly path: string;
  readonly query: string;
  /** Who asks; nobody may push without a name. */
  readonly login: string | undefined;
}

const SERVED = 'x-served';
let starter: Promise<string> | undefined;

/**
 * Has git itself answer a fetch or a push, as a web server does. A small process starts it: the system copies the memory
 * tables of whoever starts a program, and a test's are large.
 */
export async function serveGit(
  served: ServedRepository,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  // The promise is kept, not its result, so requests that arrive while the helper still starts
  // share it instead of forking another.
  starter ??= startStarter();
  const { method, headers } = request;
  // The description is percent-encoded because a header value can't hold every character that a
  // path or login might.
  const asked = ask({
    ...{ socketPath: await starter, method, agent: false },
    headers: { ...headers, [SERVED]: encodeURIComponent(JSON.stringify(served)) },
  });
  asked.on('response', (answer) => {
    response.writeHead(answer.statusCode ?? 500, answer.headers);
    answer.on('error', () => response.destroy());
    answer.pipe(response);
  });
  asked.on('error', () => response.destroy());
  // When the client leaves early, this drops the relayed request too, and the helper then sees its
  // own response close and kills git.
  response.on('close', () => asked.destroy());
  request.pipe(asked);
}

async function startStarter(): Promise<string> {
  // With execArgv empty, the helper doesn't inherit Node flags that this process was started with.
  const child = fork(fileURLToPath(import.meta.url), {
    env: { PATH: process.env.PATH, TMPDIR: process.env.TMPDIR, ...keptCode() },
    execArgv: [],
  });
  // The helper sends its socket's path only once it listens, so nobody connects too early. Both
  // unref calls are needed to let this process exit while the helper still runs.
  const [at] = await once(child, 'message');
  child.unref();
  child.channel?.unref();
  return String(at);
}

// Holds only where the module is the entry point and has a channel to a parent, so importing it
// starts no server.
if (import.meta.main && process.send) {
  const at = join(tmpdir(), `ambrovex-git-${process.pid}.sock`);
  // The channel also closes when the parent ends, however it ends, so the helper doesn't outlive
  // it or leave its socket file behind.
  process.on('disconnect', () => {
    rmSync(at, { force: true });
    process.exit();
  });
  createServer((request, response) => {
    const { [SERVED]: served, ...headers } = request.headers;
    request.headers = headers;
    runGit(JSON.parse(decodeURIComponent(String(served))), request, response);
  }).listen(at, () => process.send?.(at));
}

function runGit(served: ServedRepository, request: IncomingMessage, response: ServerResponse): void {
  const { headers } = request;
  // The backend speaks CGI: the request's facts come as variables and its body on stdin. The two
  // GIT_CONFIG settings keep the machine's own git configuration out. Unless a repository is
  // configured otherwise, git accepts a push only when REMOTE_USER is set.
  const backend = spawn('git', ['http-backend'], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: {
      PATH: process.env.PATH,
      GIT_PROJECT_ROOT: served.root,
      GIT_HTTP_EXPORT_ALL: '1',
      GIT_CONFIG_NOSYSTEM: '1',
      GIT_CONFIG_GLOBAL: '/dev/null',
      PATH_INFO: served.path,
      QUERY_STRING: served.query,
      REQUEST_METHOD: request.method,
      CONTENT_TYPE: headers['content-type'] ?? '',
      ...(headers['content-length'] && { CONTENT_LENGTH: headers['content-length'] }),
      ...(headers['content-encoding'] && { HTTP_CONTENT_ENCODING: headers['content-encoding'] }),
      ...(headers['git-protocol'] && { GIT_PROTOCOL: String(headers['git-protocol']) }),
      ...(served.login && { REMOTE_USER: served.login, REMOTE_ADDR: '127.0.0.1' }),
    },
  });
  request.pipe(backend.stdin);
  // Git may exit before it has read the whole body; without a listener, that write error would end
  // the helper and every other request with it.
  backend.stdin.on('error', () => {});
  response.on('close', () => backend.kill());
  let head = Buffer.alloc(0);
  backend.stdout.on('data', (chunk: Buffer) => {
    if (response.headersSent) return void response.write(chunk);
    // The head can arrive in several chunks, so they are gathered until the blank line that ends
    // it. What follows in the same chunk is already body.
    head = Buffer.concat([head, chunk]);
    const end = head.indexOf('\r\n\r\n');
    if (end < 0) return;
    const lines = head
      .subarray(0, end)
      .toString()
      .split('\r\n')
      .map((line): [string, string] => {
        const colon = line.indexOf(':');
        return [line.slice(0, colon), line.slice(colon + 1).trim()];
      });
    // CGI leaves Status out on success. "Status: 404 Not Found" gives "404 Not Found", of which
    // parseInt takes 404.
    const status = lines.find(([name]) => name === 'Status')?.[1] ?? '200';
    response.writeHead(Number.parseInt(status, 10), Object.fromEntries(lines));
    response.write(head.subarray(end + 4));
  });
  backend.stdout.on('end', () => response.end());
}
