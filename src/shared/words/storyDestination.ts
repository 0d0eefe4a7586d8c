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
