import type {
  ChangePresentation,
  ChangePresentationRecord,
  StoryPublication,
  UploadReceipt,
} from '../../../shared/records/changeStory.ts';
import type { TaskService } from '../../tasks/taskService.ts';
import { type StagedStory, sha256Of } from './stagedStory.ts';

/** Binds what was approved to what the story says, whichever version it tells of. */
export function presentationContentHash(story: ChangePresentation): string {
  const { head: _head, revision: _revision, ...content } = story;
  return sha256Of(JSON.stringify(content));
}

/**
 * The saved story of one change of a task's, with what is known of its publication. Each send is saved as uncertain
 * before it leaves, so that whatever ends the app, it is read back and not sent twice.
 */
export class StoryLedger {
  readonly #tasks: Pick<TaskService, 'delivery'>;
  readonly #taskId: string;
  readonly #branch: string | undefined;

  constructor(tasks: Pick<TaskService, 'delivery'>, taskId: string, branch?: string) {
    this.#tasks = tasks;
    this.#taskId = taskId;
    this.#branch = branch;
  }

  get record(): ChangePresentationRecord | undefined {
    return this.#tasks.delivery.changePresentation(this.#taskId, this.#branch);
  }

  /** A pull request was sent to be opened, with a story or without, and nobody knows yet what came of it. */
  get isOpeningUnknown(): boolean {
    const { opening, publication } = this.record ?? {};
    return (
      opening?.plain === true || (publication?.state === 'uncertain' && publication.number === undefined)
    );
  }

  /** Adds a story behind the newest, and answers its number. */
  append(story: StagedStory & Pick<ChangePresentation, 'destination'>): number {
    const revision = (this.record?.revisions.at(-1)?.revision ?? 0) + 1;
    this.#change((ledger) => ({ ...ledger, revisions: [...ledger.revisions, { ...story, revision }] }));
    return revision;
  }

  receipt(digest: string): UploadReceipt | undefined {
    return this.record?.receipts?.find((receipt) => receipt.digest === digest);
  }

  keepReceipt(receipt: UploadReceipt): void {
    this.#change((ledger) => ({
      ...ledger,
      receipts: [...othersThan(receipt.digest, ledger), receipt],
    }));
  }

  dropReceipt(digest: string): void {
    this.#change((ledger) => ({ ...ledger, receipts: othersThan(digest, ledger) }));
  }

  confirm(publication: StoryPublication, number: number | undefined): void {
    const numbered = number === undefined ? {} : { number };
    const confirmed: StoryPublication = { ...publication, ...numbered, state: 'confirmed' };
    this.#change((ledger) => ({ ...ledger, publication: confirmed, published: confirmed }));
  }

  /** What was sent last, or nothing: before it leaves, as uncertain. */
  publicationIs(publication: StoryPublication | undefined): void {
    this.#change(({ publication: _before, ...ledger }) => ({
      ...ledger,
      ...(publication && { publication }),
    }));
  }

  /** A pull request without a story is being opened, or no longer. */
  openingPlain(isSending: boolean): void {
    this.#change(({ opening: { plain: _before, ...opening } = {}, ...ledger }) => {
      const next = isSending ? { ...opening, plain: true } : opening;
      return { ...ledger, ...(Object.keys(next).length > 0 && { opening: next }) };
    });
  }

  /** Keeps which story the merge card shows. */
  shown(completion: NonNullable<ChangePresentationRecord['completion']>): void {
    this.#change((ledger) => ({ ...ledger, completion }));
  }

  #change(change: (ledger: ChangePresentationRecord) => ChangePresentationRecord): void {
    const { delivery } = this.#tasks;
    delivery.updateChangePresentation(
      this.#taskId,
      (ledger = { revisions: [] }) => change(ledger),
      this.#branch,
    );
  }
}

function othersThan(digest: string, { receipts = [] }: ChangePresentationRecord): UploadReceipt[] {
  return receipts.filter((receipt) => receipt.digest !== digest);
}
