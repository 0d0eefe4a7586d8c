/** What decides whether a first panel of their own is offered to the captain. */
export interface CreatePanelSlotFacts {
  /** When the third crewmate finished. */
  readonly thirdCrewmateDoneAt: number | null;
  readonly panelsOn: boolean;
  /** Whether they have one; unknown until the first snapshot has come. */
  readonly ownPanel?: boolean | undefined;
  readonly hidden: boolean;
}

export function showsCreatePanelSlot({
  thirdCrewmateDoneAt,
  panelsOn,
  ownPanel,
  hidden,
}: CreatePanelSlotFacts): boolean {
  return thirdCrewmateDoneAt !== null && panelsOn && ownPanel === false && !hidden;
}
