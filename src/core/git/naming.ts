/** How the active naming runbook wants commits and changes to be named. */
export interface NamingRule {
  /** The regular expression that a name matches. */
  readonly pattern: string;
  /** What a name has to look like, in a sentence. */
  readonly message: string;
  /** How the app names what it makes itself, with "{summary}" where the summary goes. */
  readonly compose: string;
}

/** The subject of a commit that the app makes; without a rule the plain summary. */
export function namedSubject(summary: string, rule: NamingRule | null): string {
  return rule === null ? summary : rule.compose.replaceAll('{summary}', () => summary);
}

/** Answers a name that follows the rule, and throws for any other; `kind` says what it names, such as "title". */
export function requireNamed(text: string, kind: string, rule: NamingRule | null): string {
  if (rule === null || new RegExp(rule.pattern, 'u').test(text)) return text;
  throw new Error(`The ${kind} "${text}" does not follow the naming runbook. ${rule.message}`);
}
