/** The next page's path; one outside the API has none. */
export function nextPagePath(link: string | null, apiBase: string): string | null {
  const address = /<([^<>]*)>\s*;[^,]*\brel="next"/.exec(link ?? '')?.[1];
  const next = address === undefined ? null : URL.parse(address);
  const base = new URL(apiBase);
  const basePath = base.pathname.replace(/\/$/, '');
  if (next?.origin !== base.origin || !next.pathname.startsWith(`${basePath}/`)) return null;
  const path = next.pathname.slice(basePath.length);
  return path.toLowerCase() === '/graphql' ? null : path + next.search;
}
