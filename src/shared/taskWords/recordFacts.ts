/** What a detail of a task's record is, whatever it is called there. */
export type RecordFact =
  | 'deliverable'
  | 'crewmate'
  | 'project'
  | 'branch'
  | 'delivery'
  | 'merging'
  | 'care'
  | 'runs-on'
  | 'computer-choice'
  | 'personal'
  | 'parent'
  | 'blocked-by'
  | 'blocks'
  | 'children'
  | 'issue';
