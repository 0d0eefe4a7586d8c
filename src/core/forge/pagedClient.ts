import type { ZodType } from 'zod';
import { ForgeClient } from './forgeClient.ts';

/** How many items a page of a list holds. */
export const PAGE_LENGTH = 100;
/** A page of items with long words of their own is longer than any single one. */
const PAGE_MAX_BYTES = 16 * 1024 * 1024;

/** Requests to a host whose lists have numbered pages. */
export class PagedForgeClient extends ForgeClient {
  /** The pages of a list, in order, until one is empty. */
  async *pages<Page>(
    path: string,
    schema: ZodType<Page>,
    itemsOf: (page: Page) => readonly unknown[],
  ): AsyncGenerator<Page> {
    const query = path.includes('?') ? '&' : '?';
    for (let number = 1; ; number += 1) {
      const asked = `${path}${query}per_page=${PAGE_LENGTH}${number > 1 ? `&page=${number}` : ''}`;
      const page = await this.read({ path: asked, maxBytes: PAGE_MAX_BYTES }, schema);
      if (itemsOf(page).length === 0) return;
      yield page;
    }
  }
}
