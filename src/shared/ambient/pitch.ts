/** A pitch's place within its octave: 0 for C, 11 for B. */
export function pitchClass(midi: number): number {
  return ((midi % 12) + 12) % 12;
}

/** Every pitch of these classes between two others, both included, from the lowest up. */
export function pitchesBetween(classes: readonly number[], low: number, high: number): readonly number[] {
  const span = Math.max(0, Math.floor(high) - Math.ceil(low) + 1);
  return Array.from({ length: span }, (_, index) => Math.ceil(low) + index).filter((midi) =>
    classes.includes(pitchClass(midi)),
  );
}

/** The equal-tempered frequency of a MIDI note, in Hz. */
export function frequencyOf(midi: number): number {
  return 440 * 2 ** ((midi - 69) / 12);
}
