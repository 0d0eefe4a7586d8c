// Waits for batches, whose changes have no pull request of their own.

/** Where a change's story is published: at a code host, or on a branch of the project's own remote. */
export type StoryDestination = { readonly kind: 'branch'; readonly origin: string } | HostedDestination;

export interface HostedDestination {
  readonly kind?: 'hosted';
  readonly host: string;
  readonly fullName: string;
  readonly format: string;
  /** Who can see the project; an internal one whoever is signed in to its server. */
  readonly visibility?: 'public' | 'internal' | 'private';
  /** The story describes its pictures and recordings, which stay on the card. */
  readonly media?: 'card-only';
  /** What the host said of the project that keeps the story's media, and of the sign-in's part in it. */
  readonly uploads?: StoryUploads;
}

export interface StoryUploads {
  readonly projectId: number;
  /** Access levels, by the sign-in's own membership and through groups. */
  readonly roles: { readonly project: number; readonly group: number };
}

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
