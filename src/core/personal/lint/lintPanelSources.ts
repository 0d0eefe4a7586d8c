/*
 * Groups the files by panel, lints each panel as a whole and merges the results into one list,
 * refusals first, then by path and line. Script files are parsed, and their nodes supply both the
 * texts and the style properties; any other file is searched as one text. Emoji, accents and
 * declarations are looked for in the texts, while the code rules read the nodes. Accents are
 * gathered across a panel's files and judged only once all have been read.
 */
import type { Node } from '@babel/types';
import { personalManifestSchema, type ReadManifest } from '../../../shared/panels/manifest.ts';
import { codeFindings } from './codeFindings.ts';
import { type Found, matchesByLine, type PanelFinding, type PanelSourceFile } from './panelFindings.ts';
import { lineOf, sourceNodes } from './sourceNodes.ts';
import { declarationsIn, declarationsOf, styleFindings } from './styleFindings.ts';

export type { PanelFinding, PanelSourceFile } from './panelFindings.ts';

/** What the sources of one or more panels do that panels don't: first what is refused, then warnings. */
export function lintPanelSources(files: readonly PanelSourceFile[]): readonly PanelFinding[] {
  // Only when each path has a slash does the part before the first slash name the panel. A single
  // bare path such as `panel.tsx` puts all files into one group.
  const isBatch = files.every(({ path }) => path.includes('/'));
  const panels = Object.groupBy(files, ({ path }) => (isBatch ? path.slice(0, path.indexOf('/')) : ''));
  // "refuse" comes before "warn" in the alphabet, so comparing the words puts refusals first. That
  // matters to panelLintOf, which cuts the list from its end.
  return Object.values(panels)
    .flatMap((sources = []) => lintPanel(sources))
    .sort((one, other) => one.severity.localeCompare(other.severity) || byPlace(one, other));
}

/** What a crewmate reads back: a line for each finding. */
export function formatPanelLint(findings: readonly PanelFinding[]): string {
  return findings
    .map(({ severity, path, line, rule, words }) => `${severity}: ${path}:${line} [${rule}] ${words}`)
    .join('\n');
}

/** The most findings that a crewmate reads at once: a style sheet of somebody else's has thousands. */
const TOLD_MAX = 50;

/** What a crewmate reads back of a panel's sources; empty where they keep every rule. */
export function panelLintOf(files: readonly PanelSourceFile[]): string {
  const findings = lintPanelSources(files);
  const told = formatPanelLint(findings.slice(0, TOLD_MAX));
  // With 53 findings this is 3 and a closing line tells of them; with 50 or fewer it is zero or
  // negative and nothing is added.
  const more = findings.length - TOLD_MAX;
  return more > 0 ? `${told}\nAnd ${more} more like these.` : told;
}

type Place = Pick<PanelFinding, 'path' | 'line'>;

function byPlace(one: Place, other: Place): number {
  return one.path.localeCompare(other.path) || one.line - other.line;
}

function lintPanel(files: readonly PanelSourceFile[]): readonly PanelFinding[] {
  const integrations = integrationsOf(files);
  const accents: Accent[] = [];
  const findings = files.flatMap(({ path, text }) => {
    const isCode = /\.tsx?$/.test(path);
    // A module that can't be parsed has no nodes, and so gives no texts and no findings.
    const nodes = isCode ? sourceNodes(path, text) : [];
    const texts = isCode ? nodes.flatMap(textOf) : [{ text, line: 1 }];
    for (const accent of texts.flatMap(accentsIn)) accents.push({ path, ...accent });
    const declarations = texts.flatMap((each) => declarationsIn(each.text, each.line));
    return [
      ...texts.flatMap(emojiIn),
      ...codeFindings(nodes, integrations),
      ...styleFindings([...nodes.flatMap(declarationsOf), ...declarations]),
    ].map((found) => ({ path, ...found }));
  });
  accents.sort(byPlace);
  const second = accents.find(({ token }) => token !== accents[0]?.token);
  return second ? [...findings, { ...TWO_ACCENTS, path: second.path, line: second.line }] : findings;
}

function integrationsOf(files: readonly PanelSourceFile[]): ReadManifest['integrations'] {
  const manifest = files.find(({ path }) => /^(?:[^/]+\/)?manifest\.json$/.test(path));
  try {
    // Without a manifest this parses an empty object. Broken JSON or a manifest that the schema
    // refuses counts as declaring no integrations, so the other rules still run.
    return personalManifestSchema.parse(JSON.parse(manifest?.text ?? '{}')).integrations;
  } catch {
    return {};
  }
}

interface Text {
  readonly text: string;
  readonly line: number;
}

/** What a node says in words, without those of its parts. */
function textOf(node: Node): readonly Text[] {
  const line = lineOf(node);
  // A `\n` escape becomes a real line break in the value, though the source has none there. Left
  // in, it would make matchesByLine count too many lines.
  if (node.type === 'StringLiteral') return [{ text: node.value.replaceAll('\n', ' '), line }];
  if (node.type === 'TemplateElement') return [{ text: node.value.raw, line }];
  return node.type === 'JSXText' ? [{ text: node.value, line }] : [];
}

function emojiIn({ text, line }: Text): readonly Found[] {
  // Plain digits have the Emoji property too, so that one counts only with the variation selector
  // U+FE0F after it.
  return [...matchesByLine(text, /\p{Emoji_Presentation}|\p{Emoji}\uFE0F/gu, line)].map(([[emoji], at]) => ({
    severity: 'refuse',
    rule: 'emoji',
    line: at,
    words: `Say it in words or with an icon of @ambrovex/ui in place of ${emoji}.`,
  }));
}

interface Accent extends Place {
  readonly token: string | undefined;
}

const TWO_ACCENTS = {
  severity: 'warn',
  rule: 'two-accents',
  words: 'A panel has one accent: keep either --accent or --hot.',
} as const;

function accentsIn({ text, line }: Text): readonly Omit<Accent, 'path'>[] {
  return [...matchesByLine(text, /var\(\s*--(accent|hot)\b/g, line)].map(([[, token], at]) => ({
    token,
    line: at,
  }));
}
