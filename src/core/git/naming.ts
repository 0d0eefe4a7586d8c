import { nameMatches } from './nameMatch.ts';

/** How the active naming runbook wants commits and changes to be named. */
export interface NamingRule {
  /** The regular expression that a name matches. */
  readonly pattern: string;
  /** What a name has to look like, in a sentence. */
  readonly message: string;
  /** How the app names what it makes itself, with "{summary}" where the summary goes. */
  readonly compose: string;
  /** The footers of a commit that are kept, such as "Refs:"; without a list, all that the app knows. */
  readonly footers?: readonly string[] | undefined;
  /** Hears that the pattern can't be matched. Then no name is held to it. */
  readonly failed?: () => void;
}

/** The subject of a commit that the app makes; without a rule the plain summary. */
export function namedSubject(summary: string, rule: NamingRule | null): string {
  return rule === null ? summary : rule.compose.replaceAll('{summary}', () => summary);
}

/** The name of a change that nobody named: what it is about, as the rule wants it. */
export function nameFor(words: string, rule: NamingRule | null): string {
  return followsNaming(words, rule) ? words : namedSubject(words, rule);
}

/** Answers a name that follows the rule, and throws for any other; `kind` says what it names, such as "title". */
export function requireNamed(text: string, kind: string, rule: NamingRule | null): string {
  if (rule === null || followsNaming(text, rule)) return text;
  throw new Error(`The ${kind} "${text}" does not follow the naming runbook. ${rule.message}`);
}

export function followsNaming(text: string, rule: NamingRule | null): boolean {
  const follows = rule === null ? true : nameMatches(rule.pattern, text);
  if (follows === undefined) rule?.failed?.();
  return follows !== false;
}
