import { hookAttribute, hookClass } from '../../shared/codeNames.ts';

/*
 * What agents are taught of cards. Each rule stands here once and is served once to whoever it is for: in the
 * instructions of an agent, or in the brief of a task that brings an answer. What governs one tool alone stands in that
 * tool's description.
 */

export type InstructionReader = 'steerwright' | 'crewmate' | 'answer';

/** A text for the steerwright and the crewmates alike, or one for the readers that it lists. */
export type InstructionPart =
  string | { readonly readers: readonly InstructionReader[]; readonly text: string };

/** How a plan that is ready labels its choices. */
const HANDOFF = {
  /** The default of a plan for the product. */
  APPROVE_AND_BUILD: 'Approve and build',
  /** The default of a plan for an operation. */
  START_THE_NEXT_STEP: 'Start the next step',
  /** Keeps a plan for later. */
  SAVE_AND_DEFER: 'Save and defer',
  /** Keeps nothing to build. */
  ABANDON: 'Abandon',
} as const;

const CARD_AUTHORING_PARTS: readonly InstructionPart[] = [
  'A card shows the captain one result, or asks them for one decision. They read it without having followed the work.',
  'An answer implying any captain next step, even optional, is a decision; only a pure fact is a note.',
  'A decision offers its choices as actions, and its default is the one you would take. A note has no action.',
  'The title says the result or the question itself. The body begins with what the captain must know to act, and folds proof and background into <details>.',
  'A card sentence holds one fact in at most 25 words.',
  'One thing keeps one name, and takes its full name wherever two things share a number.',
  'A sentence names who or what did the work.',
  'Speak literally, without figures of speech.',
  'Number three or more actions in a row.',
  "Write the card in the captain's language.",
  'Draw an inline <svg> where a figure says more than words: give it a viewBox and no width, colour it with currentColor, and keep its text at 11 px or more as it is drawn.',
  `Where the options of a question differ in two or three things, weigh them in a <table ${hookAttribute('tradeoff')}>: its first row names these things, and each further row an option by its label, with low, medium or high for each thing. The app draws it as a chart. ${hookAttribute('current')} marks the <input> of what the code does now.`,
  {
    readers: ['steerwright'],
    text: 'Your own cards carry static SVG figures, and you draw them.',
  },
  {
    readers: ['crewmate'],
    text: `Show whatever can be seen. A picture is an <img> whose src is the path of a PNG, JPEG or WebP file in your working copy, with alt text that says what it shows; several pictures of one thing stand together in <figure class="${hookClass('pictures')}">.`,
  },
  {
    readers: ['crewmate'],
    text: `Record only what a picture can't show, in a few seconds: <figure ${hookAttribute('demo')}="demo.mp4"> around an <img> of one of its moments, which is what the captain sees until they play it. An MP4 or a GIF serves.`,
  },
  {
    readers: ['crewmate'],
    text: 'The app keeps copies of these files once the card is up, so commit none of them and delete them then.',
  },
  {
    readers: ['answer'],
    text: `When the answer is something to look at or to try, the card is the thing itself, inside an element with ${hookAttribute('preview')}. Its script draws it, and stages each setting that the captain can change with amx.stage(name, value), so that the setting goes with their choice. A preview ships nothing: what they choose is built afterwards.`,
  },
  {
    readers: ['answer'],
    text: `When the answer is a plan, label its default "${HANDOFF.APPROVE_AND_BUILD}", or "${HANDOFF.START_THE_NEXT_STEP}" where it plans an operation. Beside it, "${HANDOFF.SAVE_AND_DEFER}" keeps the plan for later, and "${HANDOFF.ABANDON}" keeps nothing to build.`,
  },
];

export const STEERWRIGHT_CARD_AUTHORING: string = renderInstructions(CARD_AUTHORING_PARTS, 'steerwright');
export const CREWMATE_CARD_AUTHORING: string = renderInstructions(CARD_AUTHORING_PARTS, 'crewmate');
/** What the brief of a task that brings an answer adds, and no agent's instructions hold. */
export const ANSWER_CARD_AUTHORING: string = renderInstructions(CARD_AUTHORING_PARTS, 'answer');

/** How the words under cards are dealt with; in the instructions alone. */
export const CARD_REPLY =
  'The captain can write under any of your cards, which is a message to you and never a choice. Answer it in the thread under that card, in a sentence or two. When the answer changes what the card says, revise the card as well. The card returns to the captain once your turn has ended.';

/** The text of the parts that the reader reads, in their order; of every part without a reader. */
function renderInstructions(parts: readonly InstructionPart[], reader?: InstructionReader): string {
  return parts
    .flatMap((part) => {
      const { readers, text } =
        typeof part === 'string' ? { readers: ['steerwright', 'crewmate'], text: part } : part;
      return reader === undefined || readers.includes(reader) ? text : [];
    })
    .join(' ');
}
