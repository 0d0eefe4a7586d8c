import { appendFileSync } from 'node:fs';
import { McpServer } from '@modelcontextprotocol/server';
import { serveStdio } from '@modelcontextprotocol/server/stdio';
import { z } from 'zod';

/** An MCP server that runs as a program. It writes its calls into a file, and dies in the middle of one. */
serveStdio(() => {
  const server = new McpServer({ name: 'notes', version: '1.0.0' });
  const inputSchema = z.object({ text: z.string() });
  server.registerTool('write', { description: 'Writes a note.', inputSchema }, async ({ text }) => {
    appendFileSync(process.argv[2] ?? '', `${text}\n`);
    if (text === 'the last') process.kill(process.pid, 'SIGKILL');
    return { content: [{ type: 'text', text: 'Written.' }] };
  });
  return server;
});
