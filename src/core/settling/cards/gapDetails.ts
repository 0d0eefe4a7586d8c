/*
 * Renders the recorded gap of a validation permission as a collapsible block of HTML for a card,
 * with one term and value for each row.
 */
import { escapeCardText } from '../../../shared/cards/text.ts';
import { hookClass } from '../../../shared/codeNames.ts';
import type { ValidationPermission } from '../../../shared/records/liveValidation.ts';

/** What a check could not show and why, folded into a card's body; nothing for a permission of another kind. */
export function gapDetails({ request }: Pick<ValidationPermission, 'request'>): string {
  if (request.kind !== 'gap') return '';
  const { head, missingCapability, reason, alternatives, remedies } = request;
  const version = `<span class="${hookClass('mono')}">${escapeCardText(head.slice(0, 7))}</span>`;
  const tried = alternatives.map(({ attempted, result }) => `${attempted}: ${result}`);
  // The values are finished markup and go into the list below as they are, so each has to be
  // escaped here or in the helper that builds its list.
  const rows = [
    ['Version', version],
    ['Missing', escapeCardText(missingCapability)],
    ['Why it cannot run', escapeCardText(reason)],
    ['Tried instead', listed(tried)],
    ['Ways to close it', listed(remedies)],
  ];
  const terms = rows.map(([term, value]) => `<dt>${term}</dt><dd>${value}</dd>`).join('');
  return `<details><summary>The recorded gap</summary><dl>${terms}</dl></details>`;
}

/**
 * Takes plain text and escapes each item itself; escaping beforehand would do it twice.
 */
function listed(items: readonly string[]): string {
  return `<ul>${items.map((item) => `<li>${escapeCardText(item)}</li>`).join('')}</ul>`;
}
