import type { BatchMember, OpenBatch } from '../../shared/records/batch.ts';
import { escapeMarkdown } from '../../shared/story/escapeMarkdown.ts';
import { namedSubject } from '../git/naming.ts';
import type { BatchesOptions } from './batchesOptions.ts';
import { BATCH_WORDS } from './batchWords.ts';

/** What a batch's pull request says. */
export class BatchStories {
  readonly #options: Pick<BatchesOptions, 'namingRule' | 'tasks'>;

  constructor(options: Pick<BatchesOptions, 'namingRule' | 'tasks'>) {
    this.#options = options;
  }

  /** A batch of one reads as that change's own pull request would. */
  of({ members }: OpenBatch, limit: number): { readonly title: string; readonly body: string } {
    const { namingRule, tasks } = this.#options;
    const [first] = members;
    const title =
      members.length === 1 && first
        ? first.title
        : namedSubject(`merge ${members.length} approved changes`, namingRule());
    return { title, body: fitted(members, (member) => tasks.storyOf(member), limit) };
  }
}

const BETWEEN = '\n\n';

/** A host takes only so many characters: the longest stories give way to their titles until the others fit. */
function fitted(
  members: readonly BatchMember[],
  storyOf: (member: BatchMember) => string,
  limit: number,
): string {
  const stories = members.map(storyOf);
  const lengths = stories.map(({ length }) => length + BETWEEN.length);
  const byLength = [...lengths.keys()].toSorted((one, other) => (lengths[other] ?? 0) - (lengths[one] ?? 0));
  let length = lengths.reduce((sum, each) => sum + each, 0);
  for (const index of byLength) {
    if (length <= limit) break;
    const short = `**${escapeMarkdown(members[index]?.title ?? '')}**\n\n${BATCH_WORDS.longStory}`;
    length += short.length + BETWEEN.length - (lengths[index] ?? 0);
    stories[index] = short;
  }
  return stories.join(BETWEEN).slice(0, limit);
}
