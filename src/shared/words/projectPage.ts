import { projectPageOpens } from '../i18n/messages.ts';

/** What a card's button for a page of its project does, said after the page's path. */
export const PAGE_ATTACHMENT_WORDS = projectPageOpens;
