/** What an agent's write on a card came to. A refusal wrote nothing; its words are for the agent's model. */
export type CardMutation =
  | { readonly effect: 'reply-only'; readonly messageId: number; readonly repeated?: true }
  | { readonly effect: 'revised'; readonly revision?: string | undefined; readonly repeated?: true }
  | { readonly effect: 'refused'; readonly refusal: string; readonly revision?: string | undefined };

/** What a write that was made came to. */
export type DoneMutation = Exclude<CardMutation, { readonly effect: 'refused' }>;

export function refused(refusal: string, revision?: string): CardMutation {
  return { effect: 'refused', refusal, ...(revision !== undefined && { revision }) };
}
