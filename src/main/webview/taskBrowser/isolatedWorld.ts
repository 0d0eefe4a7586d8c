import type { PagePart } from './pageParts.ts';

/** Scripts of the app's own in a page's document, which the page's scripts neither see nor change. */
export class IsolatedWorld {
  readonly #part: PagePart;

  constructor(part: PagePart) {
    this.#part = part;
  }

  /** Answers the expression's value, awaited. Throws what the script throws. */
  async run(expression: string): Promise<unknown> {
    const { session, frameId } = this.#part;
    // The browser gives the same world again while the document stays.
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', {
      ...{ frameId, worldName: 'task-browser' },
    });
    return scriptValue(
      await session.send('Runtime.evaluate', {
        ...{ expression, contextId, awaitPromise: true, returnByValue: true },
      }),
    );
  }
}

interface Evaluated {
  readonly result: { readonly value?: unknown };
  readonly exceptionDetails?:
    | {
        readonly text: string;
        readonly exception?: { readonly description?: string | undefined } | undefined;
      }
    | undefined;
}

/** A script's value, or its error with the words of the page itself. */
export function scriptValue({ result, exceptionDetails }: Evaluated): unknown {
  if (!exceptionDetails) return result.value;
  const { text, exception } = exceptionDetails;
  throw new Error(exception?.description || text || 'script failed');
}
