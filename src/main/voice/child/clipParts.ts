/** The model hears no more than half a minute at once. */
const PART_SECONDS = 28;
/** A long clip is cut where it is quietest, within so much of a part's end. */
const CUT_WITHIN_SECONDS = 8;
const QUIET_SECONDS = 0.2;

/** A clip in parts that the model can hear, none cut within a word if there is a pause. */
export function clipParts(samples: Float32Array, rate: number): readonly Float32Array[] {
  const parts: Float32Array[] = [];
  let from = 0;
  while (samples.length - from > PART_SECONDS * rate) {
    const end = from + PART_SECONDS * rate;
    const to = quietestBetween(
      samples,
      end - CUT_WITHIN_SECONDS * rate,
      end,
      Math.round(QUIET_SECONDS * rate),
    );
    parts.push(samples.subarray(from, to));
    from = to;
  }
  return [...parts, samples.subarray(from)];
}

function quietestBetween(samples: Float32Array, from: number, to: number, width: number): number {
  let quietest = { at: to, energy: Number.POSITIVE_INFINITY };
  for (let start = from; start + width <= to; start += width) {
    const energy = samples.subarray(start, start + width).reduce((sum, sample) => sum + sample * sample, 0);
    if (energy < quietest.energy) quietest = { at: start + Math.round(width / 2), energy };
  }
  return quietest.at;
}
