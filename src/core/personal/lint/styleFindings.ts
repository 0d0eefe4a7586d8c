import type { Node } from '@babel/types';
import { RADII } from '../../../shared/looks/scaleTokens.ts';
import { type Found, matchesByLine } from './panelFindings.ts';
import { lineOf, nameOf, nodesUnder } from './sourceNodes.ts';

interface Declaration {
  /** As style sheets name it. */
  readonly property: string;
  readonly value: string;
  readonly line: number;
}

/** Longer values say nothing more about the rules, and would take long to read. */
const VALUE_MAX_CHARS = 400;

/** What a panel's style writes out where the design kit has a step for it. */
export function styleFindings(declarations: readonly Declaration[]): readonly Found[] {
  return declarations.flatMap(({ property, value, line }) => {
    const rule = brokenRule(property, withoutReferences(value));
    return rule ? { severity: 'warn', line, ...rule } : [];
  });
}

function brokenRule(property: string, value: string): Pick<Found, 'rule' | 'words'> | undefined {
  if (property.endsWith('shadow')) {
    if (/\d/.test(value))
      return { rule: 'raw-shadow', words: 'Use a shadow of the kit, such as var(--shadow-1).' };
  } else if (COLORED.test(property)) {
    const [color] = COLOR.exec(value) ?? [];
    if (color)
      return { rule: 'raw-color', words: `Use a colour token in place of ${color}, such as var(--fg-2).` };
  } else if (/^font(?:-size)?$/.test(property)) {
    const [size] = /\b\d[\d.]*(?:px|pt|rem)/.exec(value) ?? [];
    if (size)
      return {
        rule: 'raw-font-size',
        words: `Use a text size of the kit in place of ${size}, such as var(--text-sm).`,
      };
  } else if (property.endsWith('-radius')) {
    const size = value.match(/\b\d[\d.]*px/g)?.find((each) => !STEPS.has(Number.parseFloat(each)));
    if (size)
      return {
        rule: 'radius-scale',
        words: `${size} is no radius of the kit: use one such as var(--radius-m).`,
      };
  }
}

const COLORED =
  /^--|color$|^(?:background|border(?!.*radius)|outline|column-rule|text-decoration)|^(?:fill|stroke)$/;
const COLOR =
  /#(?:[\da-f]{8}|[\da-f]{6}|[\da-f]{3,4})\b|\b(?:(?:rgb|hsl)a?|hwb|(?:ok)?(?:lab|lch)|color)\([^)]*\)?|\b(?:white|black|red|green|blue|yellow|orange|purple|pink|gr[ae]y|gold|cyan|magenta)\b/i;
const STEPS: ReadonlySet<number> = new Set([0, ...Object.values(RADII)]);

/** Tokens, their fallbacks, and what is worked out of them may hold anything. */
function withoutReferences(value: string): string {
  return value
    .slice(0, VALUE_MAX_CHARS)
    .replaceAll(/\b(?:var|url|calc|min|max|clamp)\((?:[^()]|\((?:[^()]|\([^()]*\))*\))*\)/g, '');
}

/** The declarations of a style sheet, or of a text that may hold one. */
export function declarationsIn(text: string, firstLine?: number): readonly Declaration[] {
  return [...matchesByLine(text, /(?<![\w-])([a-z-]+):([^:;{}]{1,400})(?=[;}])/g, firstLine)].map(
    ([[, property = '', value = ''], line]) => ({ property, value, line }),
  );
}

/** The declarations that a module writes as properties of a style or as attributes of a drawing. */
export function declarationsOf(node: Node): readonly Declaration[] {
  if (node.type !== 'ObjectProperty' && node.type !== 'JSXAttribute') return [];
  const name = nameOf(node.type === 'ObjectProperty' ? node.key : node.name);
  if (!name || !node.value) return [];
  const property = name.startsWith('--')
    ? name
    : name.replaceAll(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`);
  return nodesUnder(node.value, (inner) => !OF_THEIR_OWN.has(inner.type)).flatMap((inner) => {
    const line = lineOf(inner);
    if (inner.type === 'NumericLiteral') return { property, value: `${inner.value}px`, line };
    if (inner.type === 'StringLiteral') return { property, value: inner.value, line };
    return inner.type === 'TemplateElement' ? { property, value: inner.value.raw, line } : [];
  });
}

/** What stands in these is no part of the value around them. */
const OF_THEIR_OWN: ReadonlySet<string> = new Set([
  'ObjectProperty',
  'ArrowFunctionExpression',
  'FunctionExpression',
  'JSXElement',
  'BinaryExpression',
  'CallExpression',
]);
