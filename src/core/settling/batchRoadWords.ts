/** What crewmates and the steerwright read of changes whose project merges in batches. */
export const BATCH_OPEN_WORDS = {
  confirmed: (branch: string) =>
    `Confirmed the story on ${branch}, at its pushed version. This project merges its changes in batches, so this one opens no pull request of its own. Read its checks with check_change, then show its merge card.`,
  around:
    'Nothing was written: this project merges its changes in batches, so the change has no pull request, and no words stand around its story.',
  noStory:
    'Nothing was opened: this project merges its changes in batches, so a change has no pull request of its own. Tell its story with prepare_change, then call open_change with that revision as presentation.',
} as const;

/**
 * Repeats the first sentence of BATCH_OPEN_WORDS.confirmed as text of its own, so a change to one
 * doesn't reach the other.
 */
export const MERGE_CARD_WORDS = {
  batchConfirmed: (branch: string) => `Confirmed the story on ${branch}, at its pushed version.`,
} as const;

/**
 * The first is a whole answer; the plain one is a clause without capital or full stop, to be set
 * into another sentence.
 */
export const BATCH_MERGE_WORDS = {
  needsCard:
    'Cannot merge: this project merges its changes in batches, and a change joins one only from its merge card. Have its crewmate show the card.',
  needsCardPlain: 'it joins its batch from its merge card',
} as const;

/** The answers to what a crewmate says of a held batch. */
export const BATCH_DECLARATION_WORDS = {
  // Give the reason without this opening and with its own full stop, as none is added. The fixed
  // refusals below already carry the opening.
  refused: (why: string) => `Batch declaration refused: ${why}`,
  beside: (field: string) => `Batch declaration refused: send batch on its own, not beside ${field}.`,
  notHeld: 'Batch declaration refused: no batch of this project is held now.',
  evidence: 'Batch declaration refused: say in evidence what it rests on.',
  one: 'Batch declaration refused: say one of fix, passed or sendBack.',
  passedSentBack: 'Batch declaration refused: a version that passed sends nothing back. Say one of the two.',
  // Names the held version, so that the next declaration can name the same one.
  passed: (which: 'other-version', held: string) =>
    `Batch declaration refused: the batch is held at ${which === 'other-version' ? held : 'no version'}, and not at the one that you named.`,
  // Lists the members as given: A and B read "It carries A, B."
  notMember: (task: string, members: readonly string[]) =>
    `Batch declaration refused: the batch carries no change of ${task}. It carries ${members.join(', ')}.`,
  reason: (task: string) =>
    `Batch declaration refused: say why the change of ${task} is sent back. Its crewmate reads that.`,
  fix: 'Recorded: your change is the fix of the held batch. It stays held until your change is approved, and then takes it right behind its own. Confirm its story on your branch, and its checks run with the batch before that.',
  fixApproved:
    'Recorded: your approved change is the fix of the held batch, and joins it with the next look, right behind its own.',
  // The clause about the fix goes in before the full stop, so both forms remain one sentence.
  passedRecorded: (hasFix: boolean) =>
    `Recorded: the held version passed. It merges as it is once its host lets it in${hasFix ? ', and your fix goes into the next batch' : ''}.`,
  // For a batch that is combined again at once. A count of 1 gives "1 change", and 3 gives "3
  // changes".
  sentBack: (count: number) =>
    `Sent ${count} ${count === 1 ? 'change' : 'changes'} back, each with your reason. The rest is combined again with what waits in line.`,
  // Counts in the same way, but for a batch that stays held: it waits for the fix instead of being
  // combined again.
  sentBackAwaits: (count: number) =>
    `Sent ${count} ${count === 1 ? 'change' : 'changes'} back, each with your reason. The batch stays held until your fix is approved.`,
} as const;
