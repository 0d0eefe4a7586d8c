import { madeOnce } from '../../common/madeOnce.ts';

/** The client for MCP servers, and for their sign-ins. It is large: whoever needs none never loads it. */
export const mcpLibrary = madeOnce(() => import('@modelcontextprotocol/client'));
