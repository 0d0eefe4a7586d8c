import { z } from 'zod';
import { LIVE_ATTACHMENT_LABEL_MAX } from '../../shared/cards/limits.ts';
import { givenFields } from '../../shared/common/givenFields.ts';
import { cardRefused } from './cardFields.ts';
import type { CardBrowserAsk, CrewmateToolDelegate } from './crewmateToolDelegate.ts';
import { optionalText } from './fields.ts';

/** What the card of a crewmate may do with its task's browser. */
export const browserFields = {
  browser_handoff: z
    .object({
      site: optionalText.describe('Where the captain has something to do; your page by default.'),
      after: optionalText.describe('What you will do once you have the browser back.'),
      browser_sign_in: z.boolean().optional().describe('True where they sign in, which they may keep.'),
      saved_failed: z
        .boolean()
        .optional()
        .describe('True when a kept sign-in that you were given did not sign your page in.'),
    })
    .optional()
    .describe(
      'Pauses your browser and hands it to the captain, who signs in, pays or looks for themselves. The default action takes it.',
    ),
  browser_button: z
    .string()
    .trim()
    .min(1)
    .max(LIVE_ATTACHMENT_LABEL_MAX)
    .optional()
    .describe("The words of a button that shows the captain your browser's page."),
  browser_page: optionalText.describe(
    "An HTML file of your project, by its path in there, which a button opens in your task's browser.",
  ),
};

type BrowserFields = z.output<z.ZodObject<typeof browserFields>>;

/** What the fields ask; nothing where they are left out. Throws where they ask for what can't be. */
export async function askedOfBrowser(
  { browser_handoff: handoff, browser_button: button, browser_page: page }: BrowserFields,
  { browser }: CrewmateToolDelegate,
): Promise<CardBrowserAsk | undefined> {
  if ([handoff, button, page].filter((asked) => asked !== undefined).length > 1) {
    throw cardRefused('give one of browser_handoff, browser_button and browser_page.');
  }
  if (page !== undefined) {
    if (!(await browser?.hasPage(page)))
      throw cardRefused(`browser_page ${page} is no HTML file in your project.`);
    return { page };
  }
  if (button !== undefined) return { button };
  if (!handoff) return undefined;
  const { site, after, browser_sign_in: signIn } = handoff;
  return { handoff: { ...givenFields({ site, after }), ...(signIn && { signIn }) } };
}

/** What the crewmate should know of the browser behind its card. A kept sign-in that failed is marked before anything is asked. */
export function browserNotes(
  { browser_handoff: handoff, browser_button: button }: BrowserFields,
  { browser }: CrewmateToolDelegate,
): readonly string[] {
  const notes = [
    handoff?.saved_failed && browser?.signInFailed(handoff.site),
    button !== undefined && browser?.missingStart(),
  ];
  return notes.flatMap((note) => note || []);
}
