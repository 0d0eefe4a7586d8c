import {
  decisionUseCardReader,
  decisionUseCardReaderLine,
  decisionUseComputer,
  decisionUseComputerLine,
  decisionUseEventScreen,
  decisionUseEventScreenLine,
  decisionUseKind,
  decisionUseKindLine,
  decisionUseReplyChecks,
  decisionUseReplyChecksLine,
  decisionUseSavedReset,
  decisionUseSavedResetChoice,
  decisionUseSavedResetCost,
  decisionUseSavedResetLine,
  decisionUseSavedResetShared,
  decisionUseTags,
  decisionUseTagsChoice,
  decisionUseTagsCost,
  decisionUseTagsLine,
  decisionUseTagsShared,
} from '../i18n/messages.ts';
import { type DecisionsSettings, type DecisionUses, egressOf } from '../records/decisions.ts';
import type { DecisionUseView, Disclosure } from '../records/decisionsView.ts';

/** The approval screen that outside models were first let in by, and today's, which says more. */
export const DECISION_FIRST_APPROVAL_VERSION = 1;
export const DECISION_APPROVAL_VERSION = 2;

interface DecisionUseDeclaration {
  readonly id: string;
  readonly name: () => string;
  /** What it does, in a sentence. */
  readonly line: () => string;
  readonly kind: 'always-on' | 'switchable';
  readonly onByDefault: boolean;
  /** The first approval screen that told of the use: an outside model gets it only with that approval or a later one. */
  readonly approval: number;
  readonly disclosure?: () => Disclosure;
  /** Nobody asks under it yet, so Settings doesn't offer it. */
  readonly unasked?: true;
}

const tagsDisclosure = () => ({
  shared: decisionUseTagsShared(),
  cost: decisionUseTagsCost(),
  choice: decisionUseTagsChoice(),
});
const savedResetDisclosure = () => ({
  shared: decisionUseSavedResetShared(),
  cost: decisionUseSavedResetCost(),
  choice: decisionUseSavedResetChoice(),
});

/** What the app asks a decision model about. */
export const DECISION_USES = [
  {
    id: 'kind',
    name: decisionUseKind,
    line: decisionUseKindLine,
    kind: 'always-on',
    onByDefault: true,
    approval: 1,
  },
  {
    ...{
      id: 'reply-checks',
      name: decisionUseReplyChecks,
      line: decisionUseReplyChecksLine,
      kind: 'switchable',
      onByDefault: true,
    },
    approval: 2,
  },
  {
    ...{
      id: 'computer',
      name: decisionUseComputer,
      line: decisionUseComputerLine,
      kind: 'switchable',
      onByDefault: true,
    },
    ...{ approval: 1, unasked: true },
  },
  {
    ...{
      id: 'tags',
      name: decisionUseTags,
      line: decisionUseTagsLine,
      kind: 'switchable',
      onByDefault: false,
      approval: 1,
    },
    disclosure: tagsDisclosure,
  },
  {
    ...{
      id: 'saved-reset',
      name: decisionUseSavedReset,
      line: decisionUseSavedResetLine,
      kind: 'switchable',
      onByDefault: false,
    },
    ...{ approval: 1, disclosure: savedResetDisclosure },
  },
  {
    ...{
      id: 'card-reader',
      name: decisionUseCardReader,
      line: decisionUseCardReaderLine,
      kind: 'switchable',
      onByDefault: false,
    },
    ...{ approval: 1, unasked: true },
  },
  {
    ...{
      id: 'event-screen',
      name: decisionUseEventScreen,
      line: decisionUseEventScreenLine,
      kind: 'switchable',
      onByDefault: false,
    },
    approval: 1,
  },
] as const satisfies readonly DecisionUseDeclaration[];
export type DecisionUseId = (typeof DECISION_USES)[number]['id'];

export function decisionUse(id: string): DecisionUseDeclaration | undefined {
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
  const uses: readonly DecisionUseDeclaration[] = DECISION_USES;
  return uses.flatMap((use) =>
    use.unasked
      ? []
      : {
          id: use.id,
          name: use.name(),
          line: use.line(),
          on: decisionUseSwitchedOn(use.id, settings, switches),
          kind: use.kind,
          needsApproval: needsApproval(use, settings),
          ...(use.disclosure && { disclosure: use.disclosure() }),
        },
  );
}

/**
 * Whether the outside model that answers may not be asked under a use yet. One that may not be reached at all answers
 * nothing: the person's own models do.
 */
export function needsApproval(
  { approval }: Pick<DecisionUseDeclaration, 'approval'>,
  settings: DecisionsSettings,
): boolean {
  const consented = consentedVersion(settings);
  return consented > 0 && consented < approval;
}

/** The approval that the person gave for the outside model that answers; none when it may not be reached. */
export function consentedVersion({ answerer, egress }: DecisionsSettings): number {
  const outside = egress[egressOf(answerer) ?? ''];
  return outside?.enabled ? (outside.consentedVersion ?? 0) : 0;
}
