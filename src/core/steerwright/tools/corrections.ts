/*
 * Takes a correction through offer, choice and saving, with one tool whose op picks the step. The
 * input is first shaped into the request for that step, then the correction cases decide, and
 * their status settles both what is noted for the message and which words go back. An offer comes
 * first; the user's choice follows on its card, and "save" comes after that. "recover" carries
 * nothing but the correction's number.
 */
import { z } from 'zod';
import type {
  CorrectionAnswer,
  CorrectionCases,
  CorrectionRequest,
} from '../../knowledge/corrections/correctionCases.ts';
import { optionalText } from '../../tools/fields.ts';
import { toolOfKind } from '../../tools/toolOfKind.ts';
import type { SteerwrightCall, SteerwrightTool } from './steerwrightTool.ts';

export interface CorrectionToolOwners {
  readonly corrections: { readonly cases: Pick<CorrectionCases, 'handle'> };
}

const parameters = z.object({
  op: z
    .enum(['offer', 'keep', 'save', 'recover'])
    .describe(
      '"offer" asks the user on a card. "keep": the user wrote under that card that they want it kept. "save" saves what they chose. "recover" tells how it stands.',
    ),
  input_id: z.int().describe('The number of the correction, as you were told it.'),
  repo_id: optionalText.describe('With offer: the project whose later work follows it.'),
  text: optionalText.describe('With offer: the direction, in one or two short sentences.'),
  direction: optionalText.describe('With offer: the d: id of the direction whose words these replace.'),
  message: z
    .int()
    .optional()
    .describe("With keep: the number of the user's message under the card, where it isn't this turn's."),
});

/** Makes a standing direction of what the captain corrected, once they chose to keep it. */
export function correctionTools({ corrections }: CorrectionToolOwners): readonly SteerwrightTool[] {
  return [
    toolOfKind({
      kind: 'acts',
      name: 'keep_correction',
      label: 'Keep a correction',
      description:
        'Offers to keep a correction of the user as a standing direction of a project, and saves it once they chose that. Only for a correction that you were told of by its number.',
      parameters,
      run: async (asked, { asks, took }: SteerwrightCall) => {
        // The line under which the current message was typed goes along, so that "keep" can point
        // to the user's own words without being given a number.
        const answer = corrections.cases.handle(requestOf(asked, asks.current()?.typedUnder?.line));
        const { status, offer } = answer;
        // An offer is noted as a card and a choice or a saved direction as a record. The other
        // statuses note nothing, since no such step took effect.
        if (status === 'offered') took({ kind: 'card', ref: offer?.cardId });
        else if (status === 'saved' || status === 'selected') {
          took({ kind: 'record', ref: offer?.directionId });
        }
        return wordsOf(answer);
      },
    }),
  ];
}

function requestOf(
  { op, input_id: inputId, repo_id: projectId, text, direction, message }: z.output<typeof parameters>,
  line: number | undefined,
): CorrectionRequest {
  if (op === 'offer') {
    // The schema leaves both fields optional because the four ops share it, so what an offer needs
    // is checked here, before the cases are asked.
    if (projectId === undefined || text === undefined) throw new Error('An offer needs repo_id and text.');
    return { op, inputId, projectId, text, directionId: direction };
  }
  return op === 'keep' ? { op, inputId, explicitSourceId: message ?? line ?? 0 } : { op, inputId };
}

/**
 * Turns the status into words that also say what comes next, such as saving after "selected".
 * There is no default case, so under strict type checks a status without words doesn't compile.
 */
function wordsOf({ status, offer, project }: CorrectionAnswer): string {
  switch (status) {
    case 'known':
      return 'Nothing was offered: the project has this very direction already.';
    case 'offered':
      return `Offered on card ${offer?.cardId}. You hear of it once the user chose to keep it.`;
    case 'selected':
      return 'Noted as the choice of the user. Save it with op "save".';
    case 'saved':
      return `Saved as ${offer?.directionId} for the project ${project}: "${offer?.text}"`;
    case 'not-kept':
      return 'Not kept: its project is gone. Never say that it was.';
    case 'open':
      return `Not saved. Offered for the project ${project}: "${offer?.text}"`;
  }
}
