/** Why a crewmate's command did nothing, in words for it. */
export class RefusedCommand extends Error {
  override readonly name = 'RefusedCommand';
  /** "invalid" could never work; "refused" may work another time. */
  readonly kind: 'refused' | 'invalid';

  constructor(words: string, kind: 'refused' | 'invalid' = 'refused') {
    super(words);
    this.kind = kind;
  }
}
