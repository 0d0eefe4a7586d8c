import { manualHoldWords } from '../../wakes/checks.ts';
import type { ChecksHold } from '../verdict/checksHold.ts';

/** Why a card may not offer its merge yet. */
export interface ChecksRefusal {
  readonly text: string;
  /** The checks end by themselves, and the crewmate is woken then. */
  readonly running: boolean;
  /** It is worth keeping on the task's record: somebody has to do something. */
  readonly kept: boolean;
}

/** What the crewmate does about the checks that hold its merge card. */
export function checksRefusal(head: string, { state, names, problem }: ChecksHold): ChecksRefusal {
  const named = names.join(', ');
  const refused = (words: string, more: Partial<ChecksRefusal> = {}) => {
    return { text: `Card refused: the checks read ${words}`, running: false, kept: false, ...more };
  };
  switch (state) {
    case 'unread':
      return refused(`they have not been read at ${head} yet. Call check_change, then show the card again.`);
    case 'failed':
      return refused(
        `failed: ${named}. Say of each whose fault it is with check_change diagnosis, and mend what your change broke. A failure that is not yours goes to the captain with its diagnosis, whose button then says "Merge anyway".`,
        { kept: true },
      );
    case 'running':
      return refused(`running: ${named}.`, { running: true });
    case 'unstarted':
      return refused(`waiting to be started. ${manualHoldWords(names)}`, { kept: true });
    case 'incomplete':
      return refused(`not all listed${problem ? `: ${problem}` : '.'} Read them again with check_change.`);
    case 'none':
      return refused('none at this version. Where none will run, declare it with check_change absentChecks.');
  }
}
