const EVERY_ID = /(?<![\w-])[cf]-[a-z0-9]{6}(?![\w-])/g;

/** What may be ids of concepts and findings in a text, in its order, and where each stands. */
export function knowledgeIdsIn(text: string): readonly { readonly id: string; readonly at: number }[] {
  return [...text.matchAll(EVERY_ID)].map(({ 0: id, index }) => ({ id, at: index }));
}
