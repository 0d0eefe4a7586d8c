// What a module exports and what a class offers has a user in the product; tests don't count. What is ahead of its time
// says so in the line above it, as a module does in its first:
//
//   // Waits for the phone's page.
//
// Users are found by name alone: a name that two things share can hide an unused one, but never accuses a used one.

import { FOR_DEVELOPERS, MODULE, WAITS } from './unreached.ts';

interface Declared {
  readonly name: string;
  /** Where its line begins. */
  readonly index: number;
}

const PRODUCT = /^(?:src|scripts)\/.*(?<!\.test|\.d)\.(?:tsx?|m?js)$/;
const WORD = /[A-Za-z_$][\w$]*/g;
const COMMENT_LINE = /^ *(?:\/\/|\/\*| \*).*$/gm;

const EXPORTED = /^export (?:async |abstract )*(?:const|let|function\*?|class) (?<name>[\w$]+)/gm;
const CLASS = /^(?:export (?:default )?)?(?:abstract )?class \w+(?<heritage>[^{]*)\{\n(?<body>[\s\S]*?)^\}/gm;
const MEMBER =
  /^ {2}(?:(?:static|readonly|async|get|set) )*\*?(?<name>(?!constructor\b)[A-Za-z_$][\w$]*)[(<:;?! ]/gm;
const SAYS_IT_WAITS = /^ *\/\/ Waits for \S.*\.$/;

/** One sentence for each name that nothing uses without saying why, and for each that is used and says that it waits. */
export function falselyUncalled(
  files: Iterable<string>,
  textOf: (file: string) => string,
): readonly string[] {
  const texts = new Map([...files].filter((file) => PRODUCT.test(file)).map((file) => [file, textOf(file)]));
  const uses = new Map<string, number>();
  for (const text of texts.values()) {
    for (const [word] of text.replace(COMMENT_LINE, '').matchAll(WORD)) {
      uses.set(word, (uses.get(word) ?? 0) + 1);
    }
  }
  return [...texts]
    .filter(([file, text]) => MODULE.test(file) && !FOR_DEVELOPERS.test(file) && !WAITS.test(text))
    .flatMap(([file, text]) =>
      declaredIn(text).flatMap(({ name, index }) => {
        // Its declaration is one.
        const isUsed = (uses.get(name) ?? 0) > 1;
        if (isUsed !== saysItWaits(text, index)) return [];
        const place = `${file}:${text.slice(0, index).split('\n').length}`;
        return isUsed
          ? `${place} says that ${name} waits, but the app uses it: take away that line.`
          : `${place} declares ${name}, which nothing in the app uses: delete it, or write "// Waits for …." above it and say what will use it.`;
      }),
    );
}

function declaredIn(text: string): readonly Declared[] {
  const members = [...text.matchAll(CLASS)].flatMap(({ groups, index, 0: whole }) => {
    const { heritage = '', body = '' } = groups ?? {};
    if (comesFromOutside(heritage, text)) return [];
    const begin = index + whole.length - 1 - body.length;
    return named(body, MEMBER).map((member) => ({ ...member, index: begin + member.index }));
  });
  return [...named(text, EXPORTED), ...members];
}

function named(text: string, declaration: RegExp): readonly Declared[] {
  return [...text.matchAll(declaration)].map(({ groups, index }) => ({ name: groups?.name ?? '', index }));
}

/** Members that a library or the language asks for are called from there. */
function comesFromOutside(heritage: string, text: string): boolean {
  const [, ...bases] = heritage.split(/\b(?:extends|implements)\b/);
  return bases
    .flatMap((base) => base.match(/\b[A-Z]\w*/g) ?? [])
    .some(
      (base) =>
        !new RegExp(
          `^(?:import [^;]*?\\b${base}\\b[^;]*? from '\\.|.*\\b(?:class|interface|type) ${base}\\b)`,
          'm',
        ).test(text),
    );
}

function saysItWaits(text: string, index: number): boolean {
  return SAYS_IT_WAITS.test(text.slice(text.lastIndexOf('\n', index - 2) + 1, index - 1));
}
