// Waits for the home's wiring of task browsers.

import type { BrowserRequest } from '../../shared/browser/engine.ts';

/** What a browser of a task reached on this computer: the programs that its crewmate opened, and what their pages led to. */
export interface LocalReach {
  readonly origins: ReadonlySet<string>;
  readonly reached: ReadonlySet<string>;
}

export type OpenDecision =
  | { readonly allowed: true; readonly origin: string }
  /** Why, and what to do instead, in words. */
  | { readonly allowed: false; readonly reason: string };

export type RequestDecision =
  /** `reach` is a program of this computer that the browser may reach from now on. */
  | { readonly allowed: true; readonly reach?: string | undefined }
  | { readonly allowed: false; readonly host: string; readonly kind: string };

/** Where pages may go. It is asked each time, so that a site the captain just allowed or removed counts at once. */
export interface Destinations {
  openable(address: string): OpenDecision;
  decide(request: BrowserRequest, reach: LocalReach): RequestDecision;
  /** Whether the guard lets a connection to this computer through. */
  reaches(reach: LocalReach, host: string, port: number): boolean;
}
