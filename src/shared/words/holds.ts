import { fieldNames } from '../common/fieldNames.ts';
import { passedPhrases } from './overrides.ts';

/*
 * What holds a merge, a start or a write, and how each hold passes. A refusal ends in such a sentence for the model that
 * reads it, so these are plain English; a person reads the refusal without them.
 */

export type HoldReader = 'steerwright' | 'crewmate';

const KEPT_WRITE =
  'the captain clicks the button that sends it, or github_write names as its allowance a yes that still stands and ' +
  "covers it: a project direction heard from the captain by its d: id, a card on the task's Already allowed list, or " +
  "standing for the captain's standing override";

/** When each hold passes. */
const SOFT_HOLDS = {
  checks: {
    steerwright: "the checks of this version pass, or the captain's recorded words pass them",
    crewmate: 'the checks of this version pass',
  },
  waits: {
    steerwright: "the tasks that it waits for close, or the captain's recorded words pass the waits",
    crewmate: 'the tasks that it waits for close',
  },
  'asks-first': {
    steerwright: "the captain clicks the merge card, or the captain's recorded words pass it",
    crewmate: 'the captain clicks the merge card',
  },
  decisions: {
    steerwright: "the task's open decisions are made, or the captain's recorded words pass them",
    crewmate: "the task's open decisions are made",
  },
  story: {
    steerwright: "the crewmate confirms the change's newest story",
    crewmate: "you confirm the change's newest story",
  },
  'card-question': {
    steerwright: 'the captain chooses on your card, or asks for this in words',
    crewmate: "the captain chooses on the steerwright's card",
  },
  'load-line': {
    steerwright: "the heavy-run line reaches the crewmate's run",
    crewmate: 'the heavy-run line reaches your run',
  },
  'kept-write': { steerwright: KEPT_WRITE, crewmate: KEPT_WRITE },
} as const satisfies Readonly<Record<string, Readonly<Record<HoldReader, string>>>>;
export type SoftHold = keyof typeof SOFT_HOLDS;

/** Holds that nothing passes but the one road they name. */
const FIXED_HOLDS = {
  'recorded-path':
    "Fixed hold recorded-path: the default branch moves only by the captain's click on a merge card.",
} as const;
export type FixedHold = keyof typeof FIXED_HOLDS;

/** Opens every refusal of an override. */
export const OVERRIDE_REFUSED = 'Override refused: nothing was recorded.';

/** Holds of earlier versions. Saved records may still name them. */
const RETIRED_HOLDS = ['review', 'live-proof'];

export function softHoldWords(hold: SoftHold, reader: HoldReader): string {
  return `Soft hold ${hold}: it passes when ${SOFT_HOLDS[hold][reader]}.`;
}

export function fixedHoldWords(hold: FixedHold): string {
  return FIXED_HOLDS[hold];
}

/** Why an override of the captain's can't name these holds; nothing when it can. */
export function overrideRefusal(holds: readonly string[]): string | undefined {
  if (holds.includes('kept-write')) {
    return `${OVERRIDE_REFUSED} ${softHoldWords('kept-write', 'steerwright')}`;
  }
  const refusals = [...new Set(holds)].flatMap((hold) => {
    if (RETIRED_HOLDS.includes(hold)) {
      return `${hold} is a retired hold: nothing holds on it now, so leave it out.`;
    }
    return passedPhrases([hold]).length > 0 ? [] : `${hold} is no hold that an override passes.`;
  });
  return refusals.length === 0 ? undefined : refusals.join(' ');
}

/** The line as a person reads it: without the sentences that name a hold, and otherwise as it is. */
export function withoutHoldWords(line: string): string {
  let left = line;
  for (const sentence of holdSentences()) {
    left = left.replaceAll(` ${sentence}`, '').replaceAll(`${sentence} `, '').replaceAll(sentence, '');
  }
  return left;
}

function* holdSentences(): Generator<string> {
  for (const hold of fieldNames(SOFT_HOLDS)) {
    yield softHoldWords(hold, 'steerwright');
    yield softHoldWords(hold, 'crewmate');
  }
  yield* Object.values(FIXED_HOLDS);
}
