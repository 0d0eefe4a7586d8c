import type { BatchMember, OpenBatch } from '../../shared/records/batch.ts';
import { escapeMarkdown } from '../../shared/story/escapeMarkdown.ts';
import { namedSubject, nameFor } from '../git/naming.ts';
import type { BatchesOptions } from './batchesOptions.ts';
import { BATCH_WORDS } from './batchWords.ts';

const BETWEEN = '\n\n';

/** What a batch's pull request says. */
export class BatchStories {
  readonly #options: Pick<BatchesOptions, 'namingRule' | 'tasks'>;

  constructor(options: Pick<BatchesOptions, 'namingRule' | 'tasks'>) {
    this.#options = options;
  }

  /** A batch of one reads as that change's own pull request would. `limit` is how many characters its host takes. */
  of({ members }: OpenBatch, limit: number): { readonly title: string; readonly body: string } {
    const { namingRule, tasks } = this.#options;
    const [first, ...others] = members;
    if (first && others.length === 0) {
      // It may have been named before the rule of now.
      return {
        title: nameFor(first.title, namingRule()),
        body: fitted([{ story: tasks.storyOf(first) }], limit),
      };
    }
    const title = namedSubject(`merge ${members.length} approved changes`, namingRule());
    const told = (member: BatchMember) => ({ title: member.title, story: tasks.storyOf(member) });
    return { title, body: fitted(members.map(told), limit) };
  }
}

interface ToldChange {
  /** It stands above the story, where there are several. */
  readonly title?: string;
  readonly story: string;
}

/** The stories one below the other. The longest give way until the others fit. */
function fitted(changes: readonly ToldChange[], limit: number): string {
  const worded = ({ title, story }: ToldChange) =>
    title === undefined ? story : `# ${escapeMarkdown(title)}${BETWEEN}${story}`;
  const all = () => told.map(worded).join(BETWEEN);
  const told = [...changes];
  const byLength = [...changes.entries()].toSorted(
    ([, one], [, other]) => other.story.length - one.story.length,
  );
  for (const [index, change] of byLength) {
    if (all().length <= limit) break;
    told[index] = { ...change, story: BATCH_WORDS.longStory };
  }
  return all().slice(0, limit);
}
