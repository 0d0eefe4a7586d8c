/*
 * Defines the two actions on the list of private sites that task browsers may open: one offers a
 * card for adding a site, the other takes a site off. Both bring the name into one form with
 * privateSiteOf before they look for it in the list. Whether a line is left is told by the length
 * of the list before and after.
 */
import { z } from 'zod';
import { privateSiteOf, whyNoSite } from '../browser/privateSites.ts';
import {
  designCancel,
  taskBrowserSiteAddress,
  taskBrowserSiteAllow,
  taskBrowserSiteAsk,
  taskBrowserSiteLine,
  taskBrowserSiteListed,
  taskBrowserSiteParts,
  taskBrowserSiteUnlisted,
} from '../i18n/messages.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const site = z.strictObject({
  site: z.string().min(1).describe('A name such as "wiki.example"; ".corp.example" is all names under that.'),
});

export const privateSiteActions = {
  'private-site-allow': actionLine({
    area: 'integrations',
    tier: 'hands',
    line: 'Offers to let task browsers open a site over plain http and in the private network. Only the captain’s own click does it.',
    change: 'amx:browser:private-site-allow',
    current: 'amx:browser:private-sites',
    value: site,
    toRequest: ({ site: named }) => [privateSiteOf(named)],
    readValue: ({ sites }) => sites,
    done: ({ site: named }) => `let task browsers reach ${named}`,
    // A site that was listed already leaves the length as it was, and so no line.
    trailOf: ([named], { sites }, before) =>
      sites.length === before.sites.length ? undefined : { site: privateSiteOf(named) },
    // Throws in place of a card where the name can't be a site or is listed already. The card
    // changes nothing itself: it carries the entry along in arrival.
    offer({ site: named }, { sites }) {
      const entry = privateSiteOf(named);
      const problem = whyNoSite(entry);
      if (problem === 'one-part') throw new Error(taskBrowserSiteParts());
      if (problem === 'address') throw new Error(taskBrowserSiteAddress());
      if (sites.includes(entry)) throw new Error(taskBrowserSiteListed({ site: entry }));
      return {
        cardId: 'app-private-site-allow',
        title: taskBrowserSiteAsk({ site: entry }),
        paragraphs: [taskBrowserSiteLine()],
        label: taskBrowserSiteAllow(),
        decline: designCancel(),
        arrival: { section: 'integrations', privateSite: entry },
      };
    },
  }),

  'private-site-remove': actionLine({
    area: 'integrations',
    tier: 'own-words',
    line: 'Takes a site off the private sites that task browsers may open.',
    change: 'amx:browser:private-site-remove',
    current: 'amx:browser:private-sites',
    value: site,
    toRequest({ site: named }, { sites }) {
      const entry = privateSiteOf(named);
      // Refused before any request is made, and judged by the entry's common form, not by the
      // spelling given.
      if (!sites.includes(entry)) throw new Error(taskBrowserSiteUnlisted({ site: entry }));
      return [entry];
    },
    readValue: ({ sites }) => sites,
    done: ({ site: named }) => `task browsers no longer reach ${named}`,
    trailOf: ([named], { sites }, before) =>
      sites.length === before.sites.length ? undefined : { site: privateSiteOf(named) },
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
