/*
 * Fills a knowledge store with 10,000 entries, then times word searches and the lookup of entries
 * that a brief mentions. The entries are written straight to the store, which is closed before the
 * service opens the same folder, so filling is not part of any figure. For the searches, the
 * slowest query's median is reported, so a quick query cannot hide a slow one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { KnowledgeService } from '../../../src/core/knowledge/knowledgeService.ts';
import { KnowledgeStore } from '../../../src/core/knowledge/knowledgeStore.ts';
import { atMost, type Figure, median } from '../../figures.ts';

const ENTRIES = 10_000;
const ROUNDS = 30;
const TOPICS = ['meter', 'harbour', 'invoice', 'sign-in', 'tide', 'worktree', 'ledger', 'beacon'];

/** A search as an agent's tool asks it: words that few entries hold, that many do, that all do, and that none does. */
export async function* measureKnowledge(): AsyncGenerator<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'ambrovex-bench-'));
  const store = KnowledgeStore.open(folder);
  store.transaction(() => {
    for (let index = 0; index < ENTRIES; index += 1) {
      // Topics repeat every eight entries, so each is the topic of 1,250. Entry 4713 leaves
      // remainder 1 and is titled "harbour 4713", which is the title the brief further down names.
      const topic = TOPICS[index % TOPICS.length] ?? '';
      const body = {
        title: `${topic} ${index}`,
        aliases: [`part ${index}`],
        explanation: `What the ${topic} does with entry ${index}, as somebody noted it. `.repeat(8),
        links: [],
      };
      // Padding gives the ids one length, so their text order follows the index: 35 becomes
      // c-00000z and 36 becomes c-000010.
      const id = `c-${index.toString(36).padStart(6, '0')}`;
      const times = { createdAt: index, updatedAt: index };
      store.saveEntry(
        {
          ...{ id, scope: 'captain', kind: 'concept', body, revision: 1 },
          ...{ lifecycle: 'active', author: 'captain' },
          ...times,
        },
        { operation: 'publish', actor: 'captain' },
      );
    }
  });
  store.close();
  const knowledge = new KnowledgeService({
    folder,
    projects: { list: () => [] },
    now: Date.now,
    changed: () => {},
    approvedRemovals: () => [],
  });
  try {
    const searched = (query: string) => {
      const times = Array.from({ length: ROUNDS }, () => {
        const from = performance.now();
        knowledge.searchWords({ kind: 'captain' }, query);
        return performance.now() - from;
      });
      return median(times);
    };
    const queries = ['part 4711', 'harbour', 'somebody noted', 'nothing like it xyzzy'];
    yield atMost('guidance: search over 10,000 entries', Math.max(...queries.map(searched)), 'ms', 50);
    // Timed once, after the searches have already used the service.
    const from = performance.now();
    knowledge.mentioned('Mend the harbour 4713 and its meter.', 8, 4);
    yield atMost("guidance: what a brief's words name among them", performance.now() - from, 'ms', 100);
  } finally {
    knowledge.close();
    rmSync(folder, { recursive: true, force: true });
  }
}
