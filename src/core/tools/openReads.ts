// Waits for the watch over quiet crewmates to tell those whom a read keeps waiting.

import type { BoundTool } from './boundTool.ts';

/** The tools whose answer comes from a service that may never give it. */
const APP_READS: ReadonlySet<string> = new Set(['github_read', 'github_write']);

export interface OpenRead {
  readonly toolName: string;
  readonly since: number;
}

/**
 * The app's reads that one conversation waits for. A crewmate that is quiet because a read never answers is
 * found here.
 */
export class OpenReads {
  readonly #now: () => number;
  readonly #open = new Set<OpenRead>();

  constructor(now: () => number) {
    this.#now = now;
  }

  isAppRead(toolName: string): boolean {
    return APP_READS.has(toolName);
  }

  /** The tools, with each call of an app read known until it answers. */
  serve(tools: readonly BoundTool[]): readonly BoundTool[] {
    return tools.map((tool) => (this.isAppRead(tool.name) ? this.#known(tool) : tool));
  }

  /** Those still open, the oldest first. */
  list(): readonly OpenRead[] {
    return [...this.#open];
  }

  #known(tool: BoundTool): BoundTool {
    return {
      ...tool,
      run: async (args, signal) => {
        const read = { toolName: tool.name, since: this.#now() };
        this.#open.add(read);
        try {
          return await tool.run(args, signal);
        } finally {
          this.#open.delete(read);
        }
      },
    };
  }
}
