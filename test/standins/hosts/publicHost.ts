/*
 * Stands in for public hosts on loopback, handing every request to one callback together with the
 * host's name. Requests come in by two ways: a plain HTTP server for each host, registered through
 * answerFor, and a proxy that ends TLS here with a certificate made for these names. Child
 * processes take the second way once they run with the returned variables. The caller has to call
 * close, which undoes the registrations, stops the servers and deletes the certificate's folder.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { answerFor } from '../outsideFetch.ts';
import { certificateFor } from './certificate.ts';

export type ServeHost = (host: string, request: IncomingMessage, response: ServerResponse) => void;

export interface PublicHosts {
  /** With these variables git, and any program that honours them, reaches the hosts here and no others. */
  readonly env: Readonly<Record<string, string>>;
  close(): void;
}

/**
 * Answers for public hosts on loopback: this process's own requests, and through a proxy those of its children, who
 * speak with the hosts under their real names.
 */
export async function standForHosts(hosts: readonly string[], serve: ServeHost): Promise<PublicHosts> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-hosts-'));
  const certificate = certificateFor(hosts);
  const trusted = join(folder, 'trusted.pem');
  writeFileSync(trusted, certificate.cert);

  const secure = createSecureServer(certificate, (request, response) => {
    serve((request.headers.host ?? '').replace(/:\d+$/, ''), request, response);
  });
  // Only CONNECT tunnels are served; a request to the proxy for a plain http address gets 502.
  const proxy = createServer((_request, response) => response.writeHead(502).end());
  proxy.on('connect', ({ url = '' }, socket, head) => {
    socket.on('error', () => socket.destroy());
    // "github.com:443" is looked up as "github.com", while another port stays in the name and so
    // matches no host. Nothing is forwarded to the real network.
    if (!hosts.includes(url.replace(/:443$/, ''))) {
      socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
      return;
    }
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
    // The client may have sent the start of its TLS handshake along with CONNECT. Those bytes are
    // already read, so they go back to the front of the stream, or the handshake would lack them.
    if (head.length > 0) socket.unshift(head);
    // The secure server never listens on a port; it gets its connections only from here.
    secure.emit('connection', socket);
  });
  const proxyAddress = await listening(proxy);

  // A server for each host means that the name is known from the server and not from the request's
  // Host header.
  const servers = hosts.map((host) => ({
    host,
    server: createServer({ keepAliveTimeout: 0 }, (request, response) => serve(host, request, response)),
  }));
  const givenBack: (() => void)[] = [];
  for (const { host, server } of servers) givenBack.push(answerFor(host, await listening(server)));

  return {
    env: {
      https_proxy: proxyAddress,
      HTTPS_PROXY: proxyAddress,
      GIT_SSL_CAINFO: trusted,
      NODE_EXTRA_CA_CERTS: trusted,
      NODE_USE_ENV_PROXY: '1',
    },
    close() {
      for (const giveBack of givenBack) giveBack();
      for (const server of [proxy, secure, ...servers.map((one) => one.server)]) {
        // Open keep-alive connections would otherwise hold the server, and with it the process,
        // open.
        server.closeAllConnections();
        server.close();
      }
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

async function listening(server: Server): Promise<string> {
  // Port 0 lets the system pick a free one, which can be read only after "listening".
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
