/** The tool server through which the client reaches the app's tools. */
export const CLAUDE_SEAT_TOOL_SERVER = 'ambrovex';
/** Stands before the name of each of them as the client, and so its model, calls it. */
export const CLAUDE_SEAT_TOOL_PREFIX = `mcp__${CLAUDE_SEAT_TOOL_SERVER}__`;
/** Instructions and wakes name tools as the app does. */
export const CLAUDE_SEAT_TOOL_CALLS = `Where one is named without its prefix, call it as ${CLAUDE_SEAT_TOOL_PREFIX}<name>.`;

/** Conversations recorded before the server got its present name carry the second. */
const PREFIXES = [CLAUDE_SEAT_TOOL_PREFIX, 'mcp__steerwright__'] as const;

/** A tool's own name: the app's tools are called alike in every event and record, whichever runtime served them. */
export function bareToolName(name: string): string {
  const prefix = PREFIXES.find((known) => name.startsWith(known));
  return prefix === undefined ? name : name.slice(prefix.length);
}
