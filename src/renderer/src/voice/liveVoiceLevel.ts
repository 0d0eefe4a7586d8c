/** How loud the captain speaks now. It stands outside the store: no sample draws the window anew. */
let level: number | undefined;

export function setLiveVoiceLevel(sample: number): void {
  level = sample;
}

export function clearLiveVoiceLevel(): void {
  level = undefined;
}

/** The newest level while somebody is heard, else the fallback. */
export function readLiveVoiceLevel(fallback = 0): number {
  return level ?? fallback;
}
