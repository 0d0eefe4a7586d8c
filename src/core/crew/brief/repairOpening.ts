/** How a folder came to be found in need of repair. */
export interface FoundFolder {
  /** Open: a way that this build doesn't know reads like a merge. */
  readonly noticed: string;
  /** The task that noticed it, or whose merge came before. */
  readonly task?: string | undefined;
}

/** The words with which the brief of a folder's repair begins its account. */
export function foundFolderWords({ noticed, task }: FoundFolder): string {
  const who = task ?? 'a task';
  switch (noticed) {
    case 'start':
      return `When ${who} was starting on this computer`;
    case 'branch-home':
      return `When ${who}'s branch was coming here from the computer it runs on`;
    case 'land':
      return `When it was merging ${who} into the folder`;
    case 'app-start':
      return 'When the app started and read where the project lives';
    default:
      return task === undefined ? 'After a merge' : `After it merged ${task}`;
  }
}
