import type { HostBrowserEvents, HostNetworkEvent } from '../../shared/browser/engine.ts';

/** The newest of each are kept. */
const ROWS_MAX = 200;

export interface RequestRow {
  readonly method: string;
  readonly url: string;
  readonly type: string;
  /** The status that the site answered, or why none came; nothing while it is awaited. */
  outcome: number | string | undefined;
}

type ConsoleLine = Parameters<HostBrowserEvents['onConsole']>[0];

/** What one page asked of the network, and what it wrote to its console. */
export class PageLog {
  readonly #requests = new Map<string, RequestRow>();
  readonly #lines: ConsoleLine[] = [];
  /** How many errors the document has logged. */
  errors = 0;

  get requests(): readonly Readonly<RequestRow>[] {
    return [...this.#requests.values()];
  }

  /** What no answer has come to yet. */
  get awaited(): readonly Readonly<RequestRow>[] {
    return this.requests.filter(({ outcome }) => outcome === undefined);
  }

  get lines(): readonly ConsoleLine[] {
    return this.#lines;
  }

  onNetwork(event: HostNetworkEvent): void {
    if (event.kind !== 'request') {
      const row = this.#requests.get(event.id);
      if (row) row.outcome = event.kind === 'response' ? event.status : event.error;
      return;
    }
    const { id, method, url, type } = event;
    // What a page carries in itself asks nobody.
    if (/^(?:data|blob):/i.test(url)) return;
    // A redirect goes on under the same name.
    this.#requests.delete(id);
    this.#requests.set(id, { method, url, type, outcome: undefined });
    for (const oldest of this.#requests.keys()) {
      if (this.#requests.size <= ROWS_MAX) break;
      this.#requests.delete(oldest);
    }
  }

  onConsole(line: ConsoleLine): void {
    this.#lines.push(line);
    if (this.#lines.length > ROWS_MAX) this.#lines.shift();
  }
}
