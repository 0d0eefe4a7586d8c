import type { MergeWays } from '../../shared/forge/forgeKinds.ts';

/** A set of rules that applies to a project's default branch. */
export interface ForgeRuleset {
  readonly id: number;
  readonly name: string;
  /** "never": this sign-in can't skip it. */
  readonly bypass: string;
  readonly rules: readonly ForgeRule[];
}

export interface ForgeRule {
  readonly type: string;
  readonly parameters?: Readonly<Record<string, unknown>> | undefined;
}

/** What is left of the merges that a project's settings allow, under the rules that this sign-in can't skip. */
export function waysUnderRules(ways: MergeWays, rulesets: readonly ForgeRuleset[]): MergeWays {
  return rulesets
    .filter(({ bypass }) => bypass === 'never')
    .flatMap(({ rules }) => rules)
    .reduce((left, rule) => {
      const allowed = waysOf(rule);
      return {
        squash: left.squash && allowed.includes('squash'),
        rebase: left.rebase && allowed.includes('rebase'),
        merge: left.merge && allowed.includes('merge'),
      };
    }, ways);
}

const ALL: readonly unknown[] = ['squash', 'rebase', 'merge'];

function waysOf({ type, parameters = {} }: ForgeRule): readonly unknown[] {
  if (type === 'required_linear_history') return ['squash', 'rebase'];
  if (type === 'merge_queue') {
    const { merge_method: method } = parameters;
    return typeof method === 'string' ? [method.toLowerCase()] : ALL;
  }
  const { allowed_merge_methods: methods } = parameters;
  return type === 'pull_request' && Array.isArray(methods) ? methods : ALL;
}
