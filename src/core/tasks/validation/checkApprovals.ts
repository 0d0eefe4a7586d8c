import type {
  LiveValidation,
  ValidationCheck,
  ValidationPermission,
} from '../../../shared/records/liveValidation.ts';
import type { CaptainAllowance } from '../../../shared/records/taskDelivery.ts';

export type EffectPermission = ValidationPermission & {
  readonly request: { readonly kind: 'effect' };
};

/** The captain approves a check in its exact words. */
export function sameCheck(one: ValidationCheck, other: ValidationCheck): boolean {
  return (['id', 'words', 'resources', 'cost', 'account'] as const).every(
    (field) => (one[field] ?? '') === (other[field] ?? ''),
  );
}

/** The checks of the current plan; nothing where it says nothing of them. */
export function plannedChecks({
  plans,
}: Pick<LiveValidation, 'plans'>): readonly ValidationCheck[] | undefined {
  return plans.at(-1)?.checks;
}

/**
 * The permissions as they stand under the current plan: an approval ends with the words that it was given for, and counts
 * again as soon as a plan puts them back.
 */
export function permissionsUnderPlan(
  state: Pick<LiveValidation, 'permissions' | 'plans'>,
): readonly ValidationPermission[] {
  const checks = plannedChecks(state);
  if (checks === undefined) return state.permissions;
  return state.permissions.map((permission) => {
    if (!isEffect(permission) || permission.state === 'requested') return permission;
    const { check } = permission.request;
    const isInForce = checks.some((planned) => sameCheck(planned, check));
    return { ...permission, state: isInForce ? 'approved' : 'expired' };
  });
}

/** The approvals that a run of the current plan rests on. Throws where one of them doesn't hold. */
export function approvalsForRun(
  state: Pick<LiveValidation, 'permissions' | 'plans'>,
  allowances: readonly CaptainAllowance[],
  isComplete: boolean,
): readonly string[] {
  const effects = state.permissions.filter(isEffect);
  const checks = plannedChecks(state) ?? latestChecks(effects);
  return checks.flatMap((check) => {
    const own = effects.filter(({ request }) => request.check.id === check.id);
    const approved = own.findLast(
      ({ state: standing, request }) => standing === 'approved' && sameCheck(request.check, check),
    );
    if (approved) {
      requireAllowance(approved, allowances);
      return [approved.request.id];
    }
    if (own.some(({ state: standing }) => standing === 'expired')) {
      throw new Error(
        `Run refused: the captain's approval of check ${check.id} expired, since the plan words it anew. Put back the approved words, or ask for the new ones.`,
      );
    }
    if (!isComplete) return [];
    throw new Error(`Run refused: check ${check.id} needs the captain's approval, which it does not have.`);
  });
}

/** Throws unless the captain approved an effect, named by its request or its check, in the words of the current plan. */
export function requireApprovedEffect(
  state: Pick<LiveValidation, 'permissions' | 'plans'> | undefined,
  name: string,
  allowances: readonly CaptainAllowance[],
): void {
  const approved = (state ? permissionsUnderPlan(state) : [])
    .filter(isEffect)
    .findLast(
      ({ state: standing, request }) =>
        standing === 'approved' && [request.id, request.check.id].includes(name),
    );
  if (approved === undefined) {
    throw new Error(
      `The captain has not approved ${name} in the words of the current plan; nothing was sent.`,
    );
  }
  requireAllowance(approved, allowances);
}

export function standingAllowance(
  allowances: readonly CaptainAllowance[],
  card: string,
): CaptainAllowance | undefined {
  return allowances.findLast((allowance) => allowance.card === card);
}

export function isEffect(permission: ValidationPermission): permission is EffectPermission {
  return permission.request.kind === 'effect';
}

/** A yes that was taken back, or given anew since, approves nothing that rested on the earlier one. */
export function isStillGiven(
  { request, allowanceSnapshot: kept }: ValidationPermission,
  allowances: readonly CaptainAllowance[],
): boolean {
  if (request.kind !== 'effect' || request.allowance === undefined) return true;
  const now = standingAllowance(allowances, request.allowance);
  return now !== undefined && now.at === kept?.at && now.revision === kept.revision;
}

function requireAllowance(permission: EffectPermission, allowances: readonly CaptainAllowance[]): void {
  const { request } = permission;
  if (isStillGiven(permission, allowances)) return;
  throw new Error(
    `Refused: the captain took back the yes that check ${request.check.id} rested on. Ask on a card: this check needs your approval.`,
  );
}

/** The newest words of each check that was asked about. */
function latestChecks(effects: readonly EffectPermission[]): readonly ValidationCheck[] {
  return [...new Map(effects.map(({ request }) => [request.check.id, request.check])).values()];
}
