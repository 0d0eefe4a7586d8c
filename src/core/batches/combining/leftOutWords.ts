/** Why a change was left out of a batch, each as a clause after "because". Its crewmate reads them. */
export const LEFT_OUT_WORDS = {
  conflict: () => 'it does not combine with the default branch as it is now',
  ahead: (title: string) => `it does not combine with "${title}", which was approved before it`,
  moved: () => 'its branch holds newer commits than the approved version',
  nothing: () => 'it changes nothing on the default branch as it is now',
  unrelated: () =>
    'its branch comes from a former history of the project and shares none with the default branch',
  behindBase: (carried: string) =>
    `it is built on another version of the change below it than the batch carries, ${carried}`,
  batchChanged: (batch: string) =>
    `it was built on version ${batch} of a batch, whose changes are not all in this one at the same versions`,
  fixClash: (held: string) =>
    `it repairs version ${held} of the batch in a file that a change wrote which was sent back since`,
} as const;

/** Why a crewmate is asked to build its change anew while it waits in line. */
export const CLASHES_BATCH_WORDS = 'it does not combine with the batch that is open now';
