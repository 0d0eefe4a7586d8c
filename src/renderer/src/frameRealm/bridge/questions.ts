/*
 * Turns the named form controls of a document into questions, reads what they are answered with
 * and puts answers back. Present values come from the live state of the controls, defaults from
 * the markup, and a difference between the two makes an answer changed. A reading joins these
 * answers with the values that a script staged, and describes each question beside them. Nothing
 * is kept between calls, but a question holds the controls themselves, so controls that are added
 * later need a new pass.
 */
import type { CardAnswer, CardQuestion } from '../../../../shared/cards/answers.ts';
import { hookSelector } from '../../../../shared/codeNames.ts';

export type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** One question of a body: the controls that share a name. */
export interface Question {
  readonly name: string;
  readonly controls: readonly Control[];
}

/** What a body's own script set, by the name it gave: the value now, and the one that it began with. */
export type Staged = ReadonlyMap<string, { readonly value: string; readonly first: string }>;

/** As `cardReadingSchema` reads it. */
export interface Reading {
  /**
   * Questions with a value that isn't empty, plus everything staged; never more than `of`.
   */
  readonly answered: number;
  readonly of: number;
  readonly changed: number;
  readonly picked: number;
  /**
   * Answers and questions stand in the same order, so equal places belong together.
   */
  readonly answers: readonly CardAnswer[];
  readonly questions: readonly CardQuestion[];
}

/** Controls that answer nothing, and fields for secrets, which no answer may carry. */
const NO_ANSWER = new Set(['button', 'file', 'hidden', 'image', 'password', 'reset', 'submit']);
const PICKED = new Set(['checkbox', 'radio']);
/** What is typed freely reads as text, whichever keyboard it asks for. */
const TEXT_TYPES = new Set(['email', 'search', 'tel', 'text', 'url']);
const LABEL_MAX_CHARS = 300;

/** The questions of the document in their order. What is adjusted inside a preview is the preview's own. */
export function questionsOf(document: Document): readonly Question[] {
  // A Map keeps the order in which its keys were first set, so a question stands where its first
  // control does.
  const byName = new Map<string, Control[]>();
  for (const control of document.querySelectorAll<Control>('input, select, textarea')) {
    if (control.name === '' || NO_ANSWER.has(control.type) || control.closest(hookSelector('preview')))
      continue;
    byName.set(control.name, [...(byName.get(control.name) ?? []), control]);
  }
  return [...byName].map(([name, controls]) => ({ name, controls }));
}

/**
 * A checkbox or radio gives its value only while checked, and blank text gives nothing; other text
 * keeps its outer spaces. Radios a and b with b checked give just b.
 */
export function valuesOf({ controls }: Question): readonly string[] {
  return controls.flatMap((control) => {
    if (isPicked(control)) return control.checked ? [control.value] : [];
    if (control instanceof HTMLSelectElement) return [...control.selectedOptions].map(({ value }) => value);
    return control.value.trim() === '' ? [] : [control.value];
  });
}

/**
 * A list that stands on an entry with an empty value gives one empty string, so counting the
 * values would take it for answered.
 */
export function isAnswered(question: Question): boolean {
  return valuesOf(question).some((value) => value !== '');
}

/** Puts the values in place of what is given now. */
export function answerWith({ controls }: Question, values: readonly string[]): void {
  // Values replace, they don't add: an empty list unchecks every box and empties a text field.
  // Setting these properties fires no input or change event.
  for (const control of controls) {
    if (isPicked(control)) control.checked = values.includes(control.value);
    else if (control instanceof HTMLSelectElement) {
      for (const option of control.options) option.selected = values.includes(option.value);
    } else control.value = values[0] ?? '';
  }
}

/**
 * What of an answer that was given before, or elsewhere, the question still offers. An answer that was what the card
 * recommended is what this version of it recommends.
 */
export function offeredOf(question: Question, { values, changed }: CardAnswer): readonly string[] {
  if (!changed) return defaultsOf(question);
  if (!isChoice(question) || values.length === 0) return values;
  const options = question.controls.flatMap(optionsOf);
  // With options a and c, an earlier answer of a and b comes back as a; an answer of b alone falls
  // back to the defaults.
  const offered = values.filter((value) => options.some((option) => option.value === value));
  return offered.length > 0 ? offered : defaultsOf(question);
}

export function readingOf(
  questions: readonly Question[],
  staged: Staged,
  answerOf: typeof valuesOf = valuesOf,
): Reading {
  const given = questions.map((question) => {
    const values = [...answerOf(question)];
    // Compares by place as well as by value, which works because valuesOf and defaultsOf both
    // follow the order of the controls.
    const changed = !sameList(values, defaultsOf(question));
    return { name: question.name, values, changed };
  });
  // A staged value counts as answered even when it is empty. With two questions, one of them
  // answered, and one staged name, `answered` is 2 and `of` is 3.
  const set = [...staged].map(([name, { value, first }]) => ({
    name,
    values: [value],
    changed: value !== first,
  }));
  const answers = [...given, ...set];
  return {
    answered: questions.filter(isAnswered).length + set.length,
    of: answers.length,
    changed: answers.filter(({ changed }) => changed).length,
    picked: questions.filter((question) => isChoice(question) && isAnswered(question)).length,
    answers,
    questions: [...questions.map(asked), ...set.map(({ name }) => stagedQuestion(name))],
  };
}

function asked(question: Question): CardQuestion {
  const { name, controls } = question;
  const [first] = controls;
  const prompt = promptOf(question);
  const gaps = prompt ? [] : ['prompt'];
  return {
    name,
    kind: isChoice(question) ? (takesSeveral(question) ? 'choices' : 'choice') : 'text',
    control: controlOf(first),
    ...(prompt && { prompt: prompt.words, promptBasis: prompt.basis }),
    options: controls.flatMap(optionsOf),
    defaultBasis: defaultsOf(question).length > 0 ? 'authored' : 'none',
    // One of several must hold; anything else only where the body says so.
    required: first?.type === 'radio' || controls.some((control) => control.required),
    gaps,
    complete: gaps.length === 0,
  };
}

function stagedQuestion(name: string): CardQuestion {
  return {
    name,
    kind: 'opaque',
    control: 'staged',
    options: [],
    defaultBasis: 'authored',
    required: false,
    gaps: ['opaque'],
    complete: false,
  };
}

function isPicked(control: Control): control is HTMLInputElement {
  return PICKED.has(control.type);
}

function isChoice({ controls }: Question): boolean {
  return controls.some((control) => isPicked(control) || control instanceof HTMLSelectElement);
}

/**
 * Goes by the type, not by the number of controls: a single checkbox makes the kind `choices` too.
 */
function takesSeveral({ controls }: Question): boolean {
  return controls.some(({ type }) => type === 'checkbox' || type === 'select-multiple');
}

function controlOf(control: Control | undefined): string {
  if (control instanceof HTMLSelectElement) return 'select';
  if (control === undefined || TEXT_TYPES.has(control.type)) return 'text';
  return control.type;
}

function optionsOf(control: Control): CardQuestion['options'] {
  if (isPicked(control)) return [{ value: control.value, label: labelOf(control) || control.value }];
  if (!(control instanceof HTMLSelectElement)) return [];
  return [...control.options].map(({ value, label }) => ({ value, label }));
}

/**
 * Has to follow the rules of valuesOf, control by control, or a question that nobody touched would
 * read as changed. It reads what the markup sets, which a person's input leaves alone.
 */
function defaultsOf({ controls }: Question): readonly string[] {
  return controls.flatMap((control) => {
    if (isPicked(control)) return control.defaultChecked ? [control.value] : [];
    if (control instanceof HTMLSelectElement) {
      const chosen = [...control.options].filter(({ defaultSelected }) => defaultSelected);
      // A list that takes one shows its first entry where none is chosen.
      const shown = chosen.length > 0 || control.multiple ? chosen : [...control.options].slice(0, 1);
      return shown.map(({ value }) => value);
    }
    return control.defaultValue.trim() === '' ? [] : [control.defaultValue];
  });
}

function promptOf(question: Question): { readonly words: string; readonly basis: string } | undefined {
  const [first] = question.controls;
  const named = first?.closest('[role="radiogroup"], [role="group"]') ?? first;
  // The first candidate with words wins. The label of a radio or checkbox names its option, not
  // the question, so only text fields and lists take their prompt from one.
  const candidates = [
    { basis: 'legend', words: wordsOf(first?.closest('fieldset')?.querySelector('legend')) },
    { basis: 'aria-label', words: named?.getAttribute('aria-label')?.trim() ?? '' },
    { basis: 'aria-labelledby', words: labelledBy(named) },
    { basis: 'label', words: first && !isChoice(question) ? labelOf(first) : '' },
    { basis: 'label', words: first instanceof HTMLSelectElement ? labelOf(first) : '' },
  ];
  return candidates.find(({ words }) => words !== '');
}

function labelledBy(element: Element | undefined): string {
  const ids = element?.getAttribute('aria-labelledby')?.split(/\s+/) ?? [];
  return ids
    .map((id) => wordsOf(document.getElementById(id)))
    .join(' ')
    .trim();
}

function labelOf(control: Control): string {
  return wordsOf(control.labels?.[0]);
}

/** An element's words without those of the controls in it. */
function wordsOf(element: Element | null | undefined): string {
  if (!element) return '';
  const words: string[] = [];
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  for (let text = texts.nextNode(); text; text = texts.nextNode()) {
    // Keeps the entries of a list out of the label around it: Size with a list of S and M reads as
    // Size, not Size S M.
    if (!text.parentElement?.closest('select, textarea, script, style')) words.push(text.nodeValue ?? '');
  }
  return words.join(' ').replace(/\s+/g, ' ').trim().slice(0, LABEL_MAX_CHARS);
}

function sameList(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((value, place) => value === other[place]);
}
