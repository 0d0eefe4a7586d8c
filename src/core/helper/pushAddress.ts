import { parseUrl } from '../../shared/common/parseUrl.ts';
import { hostOfAddress } from '../../shared/forge/forgeOf.ts';

const SHORT_SSH = /^[^@/\s:]+@[^:/\s]+:/;

/** Refuses a fork's push address that leads to another host than the project's own, or that carries a sign-in. */
export function requireOwnHost(origin: string, pushOrigin: string): void {
  if (!staysThere(origin, pushOrigin)) {
    throw new Error("The fork's push address must stay on the project's own host.");
  }
}

function staysThere(origin: string, pushOrigin: string): boolean {
  const host = hostOfAddress(pushOrigin);
  if (host === undefined || host !== hostOfAddress(origin)) return false;
  const push = parseUrl(pushOrigin);
  if (push === undefined || !['https:', 'ssh:'].includes(push.protocol)) return SHORT_SSH.test(pushOrigin);
  if (push.password !== '') return false;
  if (push.protocol === 'ssh:') return true;
  const project = parseUrl(origin);
  return push.username === '' && (project?.protocol !== 'https:' || project.port === push.port);
}
