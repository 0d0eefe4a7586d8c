// Waits for decision models.

import {
  decisionUseCardReader,
  decisionUseComputer,
  decisionUseEventScreen,
  decisionUseKind,
  decisionUseReplyChecks,
  decisionUseSavedReset,
  decisionUseTags,
} from '../i18n/messages.ts';
import type { DecisionsSettings, DecisionUses } from '../records/decisions.ts';

/** The approval screen that outside models were first let in by, and today's, which says more. */
export const DECISION_FIRST_APPROVAL_VERSION = 1;
export const DECISION_APPROVAL_VERSION = 2;

interface DecisionUseDeclaration {
  readonly id: string;
  readonly name: () => string;
  readonly kind: 'always-on' | 'switchable';
  readonly onByDefault: boolean;
  /** The first approval screen that told of the use: an outside model gets it only with that approval or a later one. */
  readonly approval: number;
}

/** What the app asks a decision model about. */
export const DECISION_USES = [
  { id: 'kind', name: decisionUseKind, kind: 'always-on', onByDefault: true, approval: 1 },
  { id: 'reply-checks', name: decisionUseReplyChecks, kind: 'switchable', onByDefault: true, approval: 2 },
  { id: 'computer', name: decisionUseComputer, kind: 'switchable', onByDefault: true, approval: 1 },
  { id: 'tags', name: decisionUseTags, kind: 'switchable', onByDefault: false, approval: 1 },
  { id: 'saved-reset', name: decisionUseSavedReset, kind: 'switchable', onByDefault: false, approval: 1 },
  { id: 'card-reader', name: decisionUseCardReader, kind: 'switchable', onByDefault: false, approval: 1 },
  { id: 'event-screen', name: decisionUseEventScreen, kind: 'switchable', onByDefault: false, approval: 1 },
] as const satisfies readonly DecisionUseDeclaration[];
export type DecisionUseId = (typeof DECISION_USES)[number]['id'];

export interface DecisionUseView {
  readonly id: DecisionUseId;
  readonly name: string;
  readonly on: boolean;
  readonly kind: 'always-on' | 'switchable';
  /** Turning it on takes an approval that the person has not given yet. */
  readonly needsApproval: boolean;
}

export function decisionUse(id: string): (typeof DECISION_USES)[number] | undefined {
  return DECISION_USES.find((use) => use.id === id);
}

/**
 * Whether a use is on. One that is on only by default stays off while an outside model answers without the approval
 * that tells of it: nobody said yes to sending that.
 */
export function decisionUseSwitchedOn(
  id: string,
  settings: DecisionsSettings,
  switches: DecisionUses,
): boolean {
  const use = decisionUse(id);
  if (use === undefined) return false;
  if (use.kind === 'always-on') return true;
  return switches[id]?.on ?? (use.onByDefault && !needsApproval(use, settings));
}

/** Every use as Settings lists it. */
export function decisionUsesView(
  settings: DecisionsSettings,
  switches: DecisionUses,
): readonly DecisionUseView[] {
  return DECISION_USES.map((use) => ({
    id: use.id,
    name: use.name(),
    on: decisionUseSwitchedOn(use.id, settings, switches),
    kind: use.kind,
    needsApproval: needsApproval(use, settings),
  }));
}

function needsApproval(use: DecisionUseDeclaration, { answerer, egress }: DecisionsSettings): boolean {
  if (answerer.kind === 'adapted') return false;
  const outside = egress[answerer.kind === 'native' ? answerer.id : 'openrouter'];
  return (outside?.enabled ? (outside.consentedVersion ?? 0) : 0) < use.approval;
}
