import type { LiveValidation, ValidationPermission } from '../../../shared/records/liveValidation.ts';
import { isEffect, permissionsUnderPlan, plannedChecks, sameCheck } from './checkApprovals.ts';

/** What the captain clicked on a card. */
export interface ValidationClick {
  readonly card: string;
  readonly offer?: string | undefined;
  readonly action: string;
  /** The ids of the requests whose rows are ticked; absent on a card without a checklist. */
  readonly ticked?: readonly string[] | undefined;
}

/** The plan has moved on from what the card asked about. */
export class StaleValidationDecisionError extends Error {
  override readonly name = 'StaleValidationDecisionError';

  constructor(requests: readonly string[]) {
    super(
      `The plan has changed since this card asked about ${requests.join(', ')}, so nothing was approved. Its crewmate asks again where it still needs your yes.`,
    );
  }
}

/** The record with what the click approves; a click that answers no request of it changes nothing. */
export function decideValidation(
  record: LiveValidation,
  click: ValidationClick & { readonly label: string; readonly head: string; readonly at: number },
): LiveValidation {
  const state = { ...record, permissions: [...permissionsUnderPlan(record)] };
  const asked = askedBy(state, click).filter(({ request }) => click.ticked?.includes(request.id) ?? true);
  if (asked.length === 0) return record;
  const answered = asked.filter((permission) => isStillPlanned(state, permission));
  if (answered.length === 0) throw new StaleValidationDecisionError(asked.map(({ request }) => request.id));
  const { head, at, label } = click;
  const permissions = state.permissions.map((permission) => {
    if (!answered.includes(permission) || permission.decision === undefined) return permission;
    const decision = { ...permission.decision, label };
    return { ...permission, decision, state: 'approved' as const, head, at };
  });
  return { ...state, permissions, stateRevision: record.stateRevision + 1 };
}

/** Whether the click says yes to a checklist of several gaps without any of its rows. */
export function checklistApprovesNothing(record: LiveValidation, click: ValidationClick): boolean {
  const { ticked } = click;
  const gaps = askedBy(record, click).filter(({ request }) => request.kind === 'gap');
  return ticked !== undefined && gaps.length > 1 && !gaps.some(({ request }) => ticked.includes(request.id));
}

function askedBy(
  { permissions }: LiveValidation,
  { card, offer, action }: ValidationClick,
): readonly ValidationPermission[] {
  return permissions.filter(
    ({ state, decision }) =>
      state === 'requested' &&
      decision?.card === card &&
      decision.offer === offer &&
      decision.action === action,
  );
}

function isStillPlanned(state: LiveValidation, permission: ValidationPermission): boolean {
  const { request } = permission;
  if (request.kind === 'gap') return state.scenarios.some(({ id }) => id === request.scenario);
  const checks = plannedChecks(state);
  return !isEffect(permission) || (checks?.some((check) => sameCheck(check, request.check)) ?? true);
}
