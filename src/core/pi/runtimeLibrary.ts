import type * as Ai from '@earendil-works/pi-ai';
import type * as Agent from '@earendil-works/pi-coding-agent';

export interface RuntimeLibrary {
  readonly agent: typeof Agent;
  readonly ai: typeof Ai;
}

let loading: Promise<RuntimeLibrary> | undefined;

/**
 * The agent runtime. It takes most of a second and 100 MB to load, so it is loaded when the first session or
 * account needs it, and never at start. A load that fails fails who waited for it; the next one tries again.
 */
export function runtimeLibrary(): Promise<RuntimeLibrary> {
  loading ??= load().catch((error: unknown) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

async function load(): Promise<RuntimeLibrary> {
  const [agent, ai] = await Promise.all([
    import('@earendil-works/pi-coding-agent'),
    import('@earendil-works/pi-ai'),
  ]);
  return { agent, ai };
}
