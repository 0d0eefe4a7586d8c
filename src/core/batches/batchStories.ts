import type { OpenBatch } from '../../shared/records/batch.ts';
import { namedSubject } from '../git/naming.ts';
import type { BatchesOptions } from './batchesOptions.ts';

/** What a batch's pull request says. */
export class BatchStories {
  readonly #options: Pick<BatchesOptions, 'namingRule' | 'tasks'>;

  constructor(options: Pick<BatchesOptions, 'namingRule' | 'tasks'>) {
    this.#options = options;
  }

  /** A batch of one reads as that change's own pull request would. */
  of({ members }: OpenBatch): { readonly title: string; readonly body: string } {
    const { namingRule, tasks } = this.#options;
    const [first] = members;
    const title =
      members.length === 1 && first
        ? first.title
        : namedSubject(`merge ${members.length} approved changes`, namingRule());
    return { title, body: members.map((member) => tasks.storyOf(member)).join('\n\n') };
  }
}
