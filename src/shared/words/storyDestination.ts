// Waits for the story of a change.

/** Where a change's story is published: at a code host, or on a branch of the project's own remote. */
export type StoryDestination =
  | { readonly kind: 'branch'; readonly origin: string }
  | {
      readonly kind?: 'hosted';
      readonly host: string;
      readonly fullName: string;
      readonly format: string;
      /** Who can see the project. */
      readonly visibility?: 'public' | 'private';
      /** The story describes its pictures and recordings, which stay on the card. */
      readonly media?: 'card-only';
    };

/** A Git address as the code hosts' reader tells it. */
export interface OriginPlace {
  readonly host?: string | null | undefined;
  readonly owner?: string | null | undefined;
  readonly name?: string | null | undefined;
}

/** Whether a story that was to be published there belongs to the project at this Git address. */
export function storyAtOrigin(
  destination: StoryDestination,
  origin: string | null | undefined,
  forgeOf: (origin: string) => OriginPlace,
): boolean {
  if (!origin) return false;
  if (destination.kind === 'branch') return destination.origin === origin;
  const { host, owner, name } = forgeOf(origin);
  if (host !== destination.host || !owner || !name) return false;
  const named = `${owner}/${name}`;
  return destination.format === 'github'
    ? named.toLowerCase() === destination.fullName.toLowerCase()
    : named === destination.fullName;
}
