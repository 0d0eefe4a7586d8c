import { hookAttribute, hookClass } from '../../shared/codeNames.ts';

/** What becomes of the markup of a card's body; it stands with the field that takes it. */
export const CARD_MECHANICS = [
  "An HTML fragment, drawn with the app's own looks: headings, lists, tables, code, figures and <details> need no style.",
  'Ask several things at once with form controls: those of one name are one question, a <fieldset> with a <legend> for radio buttons, and the pick that you recommend is checked. The answers come with the choice.',
  `The card has a field of its own for anything else, named anything_else. ${hookClass('muted')} and ${hookClass('mono')} are classes for quiet and for fixed-width words; a <button ${hookAttribute('draft')}> begins a message with its words.`,
  'A link opens in the browser. Nothing else is loaded from outside.',
].join(' ');
