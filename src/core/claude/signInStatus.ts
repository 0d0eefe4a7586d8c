import { z } from 'zod';
import type { AccountStatus } from '../../shared/records/account.ts';

/** Asks the client whose login it has; asked, it also renews an access that has expired. */
export const CLAUDE_AUTH_STATUS_ARGS = ['auth', 'status', '--json'] as const;

const text = z.string().min(1).optional().catch(undefined);
const statusSchema = z.object({ loggedIn: z.boolean(), email: text, subscriptionType: text });

/** Plans as the person knows them; any other word passes as it is. */
const PLANS: Readonly<Record<string, string>> = {
  enterprise: 'Enterprise',
  free: 'Free',
  max: 'Max',
  pro: 'Pro',
  team: 'Team',
};

/** What the client says of its login; nothing when its words don't tell, which is no sign-out. */
export function parseStatus(output: string): AccountStatus | undefined {
  let answer: unknown;
  try {
    answer = JSON.parse(output);
  } catch {
    return undefined;
  }
  const { data } = statusSchema.safeParse(answer);
  if (data === undefined) return undefined;
  if (!data.loggedIn) return { connected: false };
  const { email: label, subscriptionType: plan } = data;
  const named = plan !== undefined && Object.hasOwn(PLANS, plan) ? PLANS[plan] : plan;
  return { connected: true, authType: 'oauth', identity: { label, plan: named } };
}
