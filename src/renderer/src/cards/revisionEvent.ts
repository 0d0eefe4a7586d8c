/** Asks the shown card for the next part that its last revision changed; dispatched on the body. */
export const REVISION_EVENT = 'amx-next-revision';

export function askNextRevision(body: Element | undefined): void {
  body?.dispatchEvent(new CustomEvent(REVISION_EVENT, { bubbles: true }));
}
