import type { ZodType } from 'zod';

/** A list longer than this is read no further. */
const MAX_PAGES = 10;

/** For hosts whose pages each say where the next one is. */
export interface ListClient {
  page<Item>(
    path: string,
    item: ZodType<Item>,
  ): Promise<{ readonly items: readonly Item[]; readonly next?: string | undefined }>;
}

/** The pages that may still be read, perhaps of several lists. */
export interface PageBudget {
  pages: number;
}

/** The items of a list, as far as the budget goes. */
export async function readList<Item>(
  client: ListClient,
  path: string,
  item: ZodType<Item>,
  budget: PageBudget = { pages: MAX_PAGES },
): Promise<{ readonly items: readonly Item[]; readonly complete: boolean }> {
  const items: Item[] = [];
  for (let next: string | undefined = path; next !== undefined; budget.pages -= 1) {
    if (budget.pages <= 0) return { items, complete: false };
    const page: Awaited<ReturnType<typeof client.page<Item>>> = await client.page(next, item);
    items.push(...page.items);
    next = page.next;
  }
  return { items, complete: true };
}
