export interface ParsedUrl {
  /** With its colon, in lower case. */
  readonly protocol: string;
  readonly hostname: string;
  readonly port: string;
  readonly pathname: string;
  readonly search: string;
  readonly hash: string;
  readonly username: string;
  readonly password: string;
  readonly origin: string;
  readonly href: string;
}

/** Node.js, pages and workers all have it; only the types of this folder don't. */
declare const URL: { parse(address: string, base?: string): ParsedUrl | null };

/** The address as whatever opens it will read it; nothing when it is none. */
export function parseUrl(address: string, base?: string): ParsedUrl | undefined {
  return URL.parse(address, base) ?? undefined;
}
