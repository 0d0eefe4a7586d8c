import type { Template } from './wording.ts';

const PLAIN = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ';
const ACCENTED = [...'áƀçðéƒĝĥîĵķļɱñöþǫŕšţûṽŵẋýžÅƁÇÐÉƑĜĤÎĴĶĻṀÑÖÞǪŔŠŢÛṼŴẊÝŽ'];
const ACCENTS: ReadonlyMap<string, string> = new Map(
  ACCENTED.map((accented, index) => [PLAIN.charAt(index), accented]),
);

const RIGHT_TO_LEFT = '\u202e';
const END_DIRECTION = '\u202c';

/** English a third longer and full of accents: shows words that are cut off, and words that no message holds. */
export function accented(english: Template): Template {
  const texts = english.filter((run) => typeof run === 'string');
  const padding = '~'.repeat(Math.ceil([...texts.join('')].length / 3));
  const runs = english.map((run) =>
    typeof run === 'string' ? run.replace(/[A-Za-z]/g, (letter) => ACCENTS.get(letter) ?? letter) : run,
  );
  return ['[', ...runs, ` ${padding}]`];
}

/** English laid right to left: shows a layout that doesn't mirror. Fills keep their own direction. */
export function rightToLeft(english: Template): Template {
  return english.map((run) => (typeof run === 'string' ? `${RIGHT_TO_LEFT}${run}${END_DIRECTION}` : run));
}
