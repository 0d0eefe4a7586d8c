/*
 * Turns decision questions and their state into plain text for a model, and reads the model's text
 * back into option values. instructionOf and readAnswer are two halves of one format: a lone
 * question is answered by the bare value, several by lines of name, colon and value, so neither
 * can change without the other.
 */
import { hash } from 'node:crypto';
import type { DecisionQuestion, DecisionState } from './decision.ts';

export type Questions = Readonly<Record<string, DecisionQuestion>>;

/** The questions as the person's own models are asked them, all in one message. */
export function instructionOf(questions: Questions): string {
  const asked = Object.entries(questions);
  const [only] = asked;
  if (asked.length === 1 && only) return wordsOf(only[1]);
  return [
    ...asked.map(([name, question]) => `Question ${name}\n${wordsOf(question)}\n`),
    'Answer each question on a line of its own: its name, a colon and the answer, such as',
    `${only?.[0]}: ${only?.[1].options[0]?.value}`,
  ].join('\n');
}

function wordsOf({ adapterInstruction, instruction, options }: DecisionQuestion): string {
  // An instruction made for the adapter replaces the whole text, list of options included.
  if (adapterInstruction !== undefined) return adapterInstruction;
  const meanings = options.map(({ value, meaning }) => `${value} - ${meaning}`);
  const values = options.map(({ value }) => value).join(', ');
  return [instruction, ...meanings, `Answer with exactly one of: ${values}.`].join('\n');
}

/** What an answer says to each of the questions: one of its values, or nothing. */
export function readAnswer(questions: Questions, answer: string): ReadonlyMap<string, string> {
  const names = Object.keys(questions);
  const lines = answer.split('\n').flatMap((line): [string, string][] => {
    // The last colon splits the line, so a name may hold colons: "a:b: yes" gives "a:b" and "yes".
    const colon = line.lastIndexOf(':');
    return colon < 0 ? [] : [[line.slice(0, colon).trim(), line.slice(colon + 1).trim()]];
  });
  const said = names.length === 1 ? names.map((name): [string, string] => [name, answer.trim()]) : lines;
  // Names that were not asked about and values that are no option, even by a capital letter, drop
  // out here. Where a name comes twice, the later line wins.
  return new Map(
    said.filter(([name, value]) => questions[name]?.options.some((option) => option.value === value)),
  );
}

export function stateWords({ adapterText, facts }: DecisionState): string {
  return (
    adapterText ??
    givenFacts(facts)
      .map(([name, value]) => `${name}: ${value}`)
      .join('\n')
  );
}

/**
 * Only null and empty text are left out; a 0 is a fact and stays.
 */
export function givenFacts(facts: DecisionState['facts']): readonly (readonly [string, string | number])[] {
  return Object.entries(facts).flatMap(([name, value]) =>
    value === null || value === '' ? [] : [[name, value] as const],
  );
}

/** Tells apart answers to the same question in other words. */
export function questionVersion({ contract }: Pick<DecisionQuestion, 'contract'>, served: string): string {
  // The version changes with the contract number or with the served text, of whose SHA-256 the
  // first 12 hex digits are kept.
  return `q${contract}-${hash('sha256', served).slice(0, 12)}`;
}
