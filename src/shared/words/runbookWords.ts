import { formatNumber } from '../i18n/language.ts';
import {
  runbookExampleAdd,
  runbookExampleCopy,
  runbookExampleShort,
  runbookExampleSkill,
  runbookOn,
  runbookOnAndOff,
  runbookViewNote,
} from '../i18n/messages.ts';

export const RUNBOOK_VIEW_NOTE = runbookViewNote;

/** What a person could ask of the steerwright about runbooks. */
export const RUNBOOK_EXAMPLES = [
  runbookExampleSkill,
  runbookExampleShort,
  runbookExampleCopy,
  runbookExampleAdd,
] as const;

/** How many runbooks are on and off. One that can't be used is neither. */
export function runbooksSummary(
  runbooks: readonly { readonly enabled: boolean; readonly error?: unknown }[],
): string {
  const usable = runbooks.filter((runbook) => !runbook.error);
  const on = usable.filter((runbook) => runbook.enabled).length;
  const off = usable.length - on;
  return off === 0
    ? runbookOn({ on: formatNumber(on) })
    : runbookOnAndOff({ on: formatNumber(on), off: formatNumber(off) });
}
