import {
  type AllowanceLeft,
  allowanceSpent,
  bandOf,
  compareBandRank,
  SPEND_BANDS,
} from '../../shared/allowance/bands.ts';
import { newestOfEachLine } from '../../shared/modelListing.ts';
import { offeringKey, type QuotaModel, servedModelKey, servedModelOf } from '../../shared/modelNames.ts';
import { isRetiredProvider } from '../../shared/providers.ts';
import type { Slot } from '../../shared/records/modelSlotsView.ts';
import type { CatalogModelView } from '../../shared/records/quota.ts';
import type { ModelRef } from '../session/contract.ts';
import { capabilityMiss, type TurnCapabilityLookup, type TurnNeeds } from './capabilityMiss.ts';
import { compareNames, firstBy, mostBy, narrow, type Rule } from './narrowing.ts';

export const DEFAULT_LEVEL: Slot = 'medium';

export interface RouteInput {
  /** What is left for each model whose allowance is read, in the naming of readings. */
  readonly catalog: readonly CatalogModelView[];
  /** The models that can be served now. */
  readonly available: readonly ModelRef[];
  /** One row for each level that a model stands at. Without any record, every model stands at the default level. */
  readonly slotted?: readonly (ModelRef & { readonly slot: Slot })[] | undefined;
  /** Available models of providers that the catalog doesn't know. */
  readonly unowned?: readonly ModelRef[];
  /** The models that go first, in the naming of readings. */
  readonly pins: readonly QuotaModel[];
  /** The level that the work was judged to need. */
  readonly bucket?: Slot | undefined;
  readonly needs?: TurnNeeds | undefined;
  readonly capabilityFor?: TurnCapabilityLookup | undefined;
}

/** What became of one model that was looked at. */
export interface RoutingCandidateFact extends ModelRef {
  readonly status: string;
  /** The account that it was ranked by, and what that one has left. */
  readonly accountId?: string;
  readonly percentRemaining?: number;
}

export interface RouteDecision {
  /** The level that was asked for, and the one that the choice was found at. */
  readonly bucket: Slot;
  readonly servedBucket: Slot;
  readonly choice?: ModelRef;
  /** How full the allowance of the choice is, from 0; for comparing routes over different computers. */
  readonly band?: number;
  readonly reasons: readonly string[];
  readonly candidates: readonly RoutingCandidateFact[];
  /** Models are known, and none of them can serve. */
  readonly unserveable?: true;
}

/** The mark of a model that stands at no level. */
export const NOT_IN_A_SLOT = 'not in a slot';

/** Where else to look when no model of a level can serve, the nearest first. Nothing climbs to premium by itself. */
const NEXT_LEVELS: Readonly<Record<Slot, readonly Slot[]>> = {
  low: ['medium', 'high'],
  medium: ['high', 'low'],
  high: ['medium', 'low'],
  premium: ['high', 'medium', 'low'],
};

interface Candidate extends AllowanceLeft, Pick<CatalogModelView, 'spendPriority' | 'runway' | 'accountId'> {
  readonly ref: ModelRef;
  readonly id: string;
  readonly key: string;
  readonly isPinned: boolean;
}

/** Picks the model for a level of work, and says why. It reads and writes nothing. */
export function route(input: RouteInput): RouteDecision {
  const { bucket = DEFAULT_LEVEL, catalog, needs, capabilityFor } = input;
  const from = input.bucket === undefined ? 'default' : "the steerwright's judgment";
  const reasons = [`bucket ${bucket} (${from})`];
  const marks = new Map<string, RoutingCandidateFact>();
  const field = fieldOf(input);
  const levelsOf = placements(input);
  const mark = ({ ref, key, accountId, effectivePercentRemaining: left }: Candidate, status: string) =>
    marks.set(key, {
      ...ref,
      status,
      ...(accountId !== undefined && { accountId }),
      ...(left !== undefined && { percentRemaining: left }),
    });
  const placed = field.filter((one) => {
    if (levelsOf(one.key).length > 0) return true;
    reasons.push(`skipped ${one.key}: ${NOT_IN_A_SLOT}`);
    mark(one, `skipped: ${NOT_IN_A_SLOT}`);
    return false;
  });
  for (const level of [bucket, ...NEXT_LEVELS[bucket]]) {
    const able = placed.filter((one) => {
      if (!levelsOf(one.key).includes(level)) return false;
      if (allowanceSpent(one)) {
        mark(one, `skipped: exhausted at ${level}`);
        return false;
      }
      const miss = capabilityMiss({ ref: one.ref, needs, capabilityFor });
      if (miss !== undefined) {
        if (!reasons.includes(miss)) reasons.push(miss);
        mark(one, 'skipped: cannot serve this turn');
        return false;
      }
      mark(one, `eligible at ${level}`);
      return true;
    });
    const found = narrow(able, RANKING);
    if (found === undefined) continue;
    const { winner, by } = found;
    if (level !== bucket) reasons.push(`no model for ${bucket} can serve now, fell back to ${level}`);
    reasons.push(`picked ${winner.key}: ${decisive(winner, by)}`);
    return {
      bucket,
      servedBucket: level,
      choice: winner.ref,
      band: SPEND_BANDS.indexOf(bandOf(winner)),
      reasons,
      candidates: [...marks.values()],
    };
  }
  reasons.push('no model can serve this now, deferring to the runtime default');
  return {
    bucket,
    servedBucket: bucket,
    reasons,
    candidates: [...marks.values()],
    ...(catalog.length > 0 && { unserveable: true }),
  };
}

type RankingRule = 'pin' | 'band' | 'priority' | 'lasting' | 'recency' | 'headroom' | 'name';

/** `compareBandRank` weighs three facts at once; given one of them at a time, the reason can name the one that decided. */
const RANKING: readonly Rule<Candidate, RankingRule>[] = [
  { name: 'pin', best: mostBy(({ isPinned }) => Number(isPinned)) },
  {
    name: 'band',
    best: firstBy((one, other) => compareBandRank({ band: bandOf(one) }, { band: bandOf(other) })),
  },
  {
    name: 'priority',
    best: firstBy((one, other) =>
      compareBandRank(
        { band: 'room', spendPriority: one.spendPriority },
        { band: 'room', spendPriority: other.spendPriority },
      ),
    ),
  },
  {
    name: 'lasting',
    best: firstBy((one, other) =>
      compareBandRank(
        { band: 'room', runway: one.runway?.status },
        { band: 'room', runway: other.runway?.status },
      ),
    ),
  },
  { name: 'recency', best: newestOfEachLine },
  { name: 'headroom', best: mostBy(({ effectivePercentRemaining: left = -1 }) => left) },
  { name: 'name', best: firstBy((one, other) => compareNames(one.key, other.key)) },
];

function decisive(winner: Candidate, by: readonly RankingRule[]): string {
  const { effectivePercentRemaining: left, spendPriority } = winner;
  switch (by.at(-1)) {
    case 'pin':
      return 'pinned';
    case 'band':
      return `spend band ${bandOf(winner)}`;
    case 'priority':
      return `spend priority ${spendPriority?.toFixed(2)}`;
    case 'lasting':
      return 'lasts until its reset';
    case 'recency':
      return 'same-line recency';
    case 'headroom':
      return `runway order (${left}% left)`;
    case 'name':
      return 'equal to the others, first by name';
    default:
      return 'only candidate';
  }
}

/** The models that can be chosen at all: each available one that the catalog lists, and those it can't know. */
function fieldOf({ catalog, available, unowned = [], pins }: RouteInput): readonly Candidate[] {
  const there = new Set(available.filter(({ provider }) => !isRetiredProvider(provider)).map(offeringKey));
  const pinned = new Set(pins.map(servedModelKey));
  const listed = catalog.map((row) => ({ ...row, ref: refOf(servedModelOf(row)) }));
  const field = new Map<string, Candidate>();
  for (const { ref, ...left } of [...listed, ...unowned.map((model) => ({ ref: refOf(model) }))]) {
    const key = offeringKey(ref);
    if (there.has(key) && !field.has(key)) {
      field.set(key, { ...left, ref, id: ref.id, key, isPinned: pinned.has(key) });
    }
  }
  return [...field.values()];
}

function refOf({ provider, id }: ModelRef): ModelRef {
  return { provider, id };
}

function placements({ slotted }: RouteInput): (key: string) => readonly Slot[] {
  if (slotted === undefined) return () => [DEFAULT_LEVEL];
  const levels = Map.groupBy(slotted, offeringKey);
  return (key) => levels.get(key)?.map(({ slot }) => slot) ?? [];
}
