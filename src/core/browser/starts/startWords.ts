import { browserCommand } from '../../../shared/browser/browserCommand.ts';
import type { FailedPageStart } from './pageStarts.ts';

/** What crewmates are told of how their pages are served. */
export const startWords = {
  /** The page is served by this computer, and nobody could serve it again. */
  missing: (): string =>
    `Your browser's page is served by a program of this computer, and no start is kept for it: once that program has ended, the captain finds nothing there. ${browserCommand('open <address> --start "<command>" --within <seconds>')} keeps one.`,
  /** The address needs no program of this computer. */
  notServedHere: (url: string): string =>
    `${url} is not served by this computer, so no start can serve it. Open it without --start.`,
  failed: (command: string, outcome: FailedPageStart): string =>
    `The start \`${command}\` ${howItFailed(outcome)}. What it wrote is in ${outcome.log}.`,
  /** Another task's program has the port. */
  othersPort: (site: string): string =>
    `A program of another task answers at ${site}, so what it shows is not your work. Serve your page on a port of its own.`,
};

function howItFailed(outcome: FailedPageStart): string {
  if ('ranOut' in outcome) return 'did not answer within its time and was ended';
  return outcome.exit === null
    ? 'could not be run'
    : `ended with exit code ${outcome.exit} before it answered`;
}
