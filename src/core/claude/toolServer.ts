import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { errorWords } from '../../shared/common/errorWords.ts';
import type { BoundTool } from '../tools/boundTool.ts';
import { parameterSchema } from '../tools/parameterSchema.ts';
import { CLAUDE_SEAT_TOOL_SERVER } from '../tools/toolNames.ts';

/** Keeps the client from hiding tools behind a search when it has many. */
const SERVED_WHOLE = { 'anthropic/alwaysLoad': true };

/**
 * Serves bound tools over MCP, in their order, with the words and the parameters that the in-process runtime
 * serves. The tool itself checks what the model sent, so both runtimes refuse the same calls.
 */
export function toolServer(tools: readonly BoundTool[]): McpServer {
  const server = new McpServer(
    { name: CLAUDE_SEAT_TOOL_SERVER, version: '1.0.0' },
    { capabilities: { tools: {} } },
  );
  server.server.setRequestHandler(ListToolsRequestSchema, () => ({ tools: tools.map(declared) }));
  server.server.setRequestHandler(CallToolRequestSchema, async ({ params }, { signal }) => {
    const tool = tools.find(({ name }) => name === params.name);
    if (tool === undefined) return failed(`There is no tool named ${params.name}.`);
    try {
      const { text } = await tool.run(params.arguments ?? {}, signal);
      return { content: [{ type: 'text', text }] };
    } catch (error) {
      return failed(errorWords(error));
    }
  });
  return server;
}

function declared({ name, description, parameters }: BoundTool) {
  const inputSchema = { ...parameterSchema(parameters), type: 'object' as const };
  return { name, description, inputSchema, _meta: SERVED_WHOLE };
}

function failed(text: string) {
  return { content: [{ type: 'text' as const, text }], isError: true };
}
