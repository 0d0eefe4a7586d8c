import { formatList } from '../i18n/language.ts';
import {
  feedAsksFirst,
  feedDeliveryBatched,
  feedDeliveryLocal,
  feedDeliveryPull,
  feedMergesOnItsOwn,
} from '../i18n/messages.ts';
import type { RepoPolicyPatch } from '../records/taskPolicies.ts';
import type { Delivery } from '../records/workShape.ts';
import { RIGOR_WORDS } from './taskPolicies.ts';

const DELIVERY_WORDS = {
  'direct-pr': feedDeliveryPull,
  'queue-pr': feedDeliveryBatched,
  'local-only': feedDeliveryLocal,
} as const satisfies Readonly<Record<Delivery, () => string>>;

/** What a change of a project's policies comes to, in the words with which whoever made it reports it. */
export function repoPolicyOutcome({ delivery, autonomy, rigor }: RepoPolicyPatch): string {
  return formatList([
    ...(delivery === undefined ? [] : [DELIVERY_WORDS[delivery]()]),
    ...(autonomy === undefined ? [] : [autonomy ? feedMergesOnItsOwn() : feedAsksFirst()]),
    ...(rigor === undefined ? [] : [RIGOR_WORDS[rigor]()]),
  ]);
}
