// Waits for the tasks in the window.

/** What a detail of a task's record is, whatever it is called there. */
export const RECORD_FACTS = [
  'deliverable',
  'crewmate',
  'project',
  'branch',
  'delivery',
  'merging',
  'care',
  'runs-on',
  'computer-choice',
  'personal',
  'parent',
  'blocked-by',
  'blocks',
  'children',
  'issue',
] as const;
export type RecordFact = (typeof RECORD_FACTS)[number];
