// Waits for secrets and their approval.

import { inLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import {
  secretsApprovalNamedMany,
  secretsApprovalNamedOne,
  secretsApprovalNamedTwo,
} from '../i18n/messages.ts';

/** What the captain decided about a secret once and for all. */
export interface SecretDecision {
  readonly effect: 'allow' | 'never' | 'ask';
  /** The digest of the one run that it is about; without one it is about every run. */
  readonly operation?: string | undefined;
  /** That run in words, as its approval card named it. */
  readonly note?: string | undefined;
}

/** The decision as one sentence. */
export function decisionWords({ effect, operation, note }: SecretDecision, name: string): string {
  const run = note || 'one exact run';
  if (effect === 'allow') return `Always give ${name} to ${run}.`;
  const to = operation === undefined ? 'anyone' : run;
  return effect === 'never' ? `Never give ${name} to ${to}.` : `Ask before giving ${name} to ${to}.`;
}

/** The secrets that an approval card names, for its title. */
export function secretsNamedWords(names: readonly string[]): string {
  const [first = '', second = ''] = names;
  if (names.length > 2) return secretsApprovalNamedMany({ count: names.length });
  return names.length === 2
    ? secretsApprovalNamedTwo({ first, second })
    : secretsApprovalNamedOne({ name: first });
}

/** The same for the crew, which reads English. */
export function secretsNamed(names: readonly string[]): string {
  return inLanguage(SOURCE_LANGUAGE, () => secretsNamedWords(names));
}
