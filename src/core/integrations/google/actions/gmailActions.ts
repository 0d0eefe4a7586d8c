/*
 * Defines the mail actions that an agent can call, each built by googleAction from an input
 * schema, the Google tools it needs and a run that asks them through the desk. Gmail's answers
 * pass through the schemas at the top, which fill many absent fields with empty values, and brief
 * or whole then cuts a message down to what the agent reads. Label ids turn into names through the
 * map of labelsOf, which is fetched anew in each run that needs it. A GoogleRefusal thrown in a
 * run comes back as a refused answer, while other errors pass on to the caller.
 */
import { z } from 'zod';
import { wordsOfPage } from '../../../common/pageWords.ts';
import { SAVED_MAX_BYTES } from '../../savedFile.ts';
import { type GoogleDesk, GoogleRefusal, googleAction } from '../googleAction.ts';
import { GOOGLE_TOOLS } from '../googleTools.ts';

/**
 * Stands in for an absent list alone: a null still fails the schema, since a zod default replaces
 * undefined and nothing else.
 */
const texts = z.array(z.string()).default([]);

/**
 * Just the id must be there, and the partId of each attachment, because save_attachment finds its
 * file by it. Keys that are not named here are dropped.
 */
const messageSchema = z.object({
  id: z.string(),
  threadId: z.string().optional(),
  sender: z.string().default(''),
  toRecipients: texts,
  ccRecipients: texts,
  subject: z.string().default(''),
  date: z.string().default(''),
  labelIds: texts,
  snippet: z.string().default(''),
  plaintextBody: z.string().optional(),
  htmlBody: z.string().optional(),
  attachments: z
    .array(
      z.object({
        filename: z.string().default(''),
        mimeType: z.string().default(''),
        partId: z.string(),
        size: z.number().optional(),
      }),
    )
    .default([]),
});
type GmailMessage = z.infer<typeof messageSchema>;

/**
 * The omitted counts stay unknown here, so that one of an odd shape can't fail a whole search.
 * omittedOf sorts them out later.
 */
const foundSchema = z.object({
  threads: z.array(z.object({ id: z.string(), messages: z.array(messageSchema).default([]) })).default([]),
  nextPageToken: z.string().optional(),
  omittedContent: z.object({ omittedReasonCounts: z.array(z.unknown()).default([]) }).optional(),
});
const labelsSchema = z.object({
  labels: z.array(z.object({ id: z.string(), name: z.string() })).default([]),
});
/**
 * Loose, so whatever else Google tells about the sent mail or the draft reaches the agent beside
 * the id.
 */
const sentSchema = z.looseObject({ id: z.string() });

/**
 * The number is plain text, while the checks compare with SAVED_MAX_BYTES, so the two have to
 * change together.
 */
const TOO_LARGE = 'The attachment is past the 25 MB that can be saved, so nothing was saved.';

/** A line break would begin another header of the mail. */
const header = z.string().regex(/^[^\r\n]*$/, 'must be one line');
/**
 * Shared by drafting and sending, and handed to the tool as it is, so a renamed field changes what
 * Google is sent. The subject may be empty and the body may have line breaks.
 */
const letter = z.strictObject({
  to: z.array(header.min(1)).min(1).describe('The addresses that it goes to.'),
  subject: header,
  body: z.string(),
});

/**
 * The first tool of each action decides its service, and a single tool that changes something
 * makes the whole action count as a change.
 */
export const GMAIL_ACTIONS = [
  googleAction({
    name: 'search_mail',
    description:
      "Finds messages, newest first: who wrote them, when, and how they begin. Terms are Gmail's own, such as from:anna is:unread newer_than:7d.",
    input: z.strictObject({ terms: z.string().min(1), max: z.int().min(1).max(50).default(20) }),
    tools: [GOOGLE_TOOLS.searchMail, GOOGLE_TOOLS.listLabels],
    async run({ terms, max }, desk) {
      const [{ messages, omitted }, labels] = await Promise.all([
        findMail(desk, { query: terms, pageSize: max }),
        labelsOf(desk),
      ]);
      // A conversation brings its other messages along, so more than max can arrive: with max 1
      // and one thread of three, the slice below keeps that thread's newest. The omitted key is
      // left out when there is nothing to tell.
      const counts = omittedOf(omitted);
      return {
        messages: messages.slice(0, max).map((message) => brief(message, labels)),
        ...(counts.length > 0 && { omitted: counts }),
      };
    },
  }),
  googleAction({
    name: 'read_message',
    description: 'Reads a whole message by its id, or a whole conversation by its thread, oldest first.',
    input: z.union([
      z.strictObject({ id: z.string().min(1) }),
      z.strictObject({ thread: z.string().min(1) }),
    ]),
    page: messagePage,
    tools: [GOOGLE_TOOLS.getMessage, GOOGLE_TOOLS.getThread, GOOGLE_TOOLS.listLabels],
    async run(input, desk) {
      // Not awaited yet, so that the labels are fetched while the message is.
      const labels = labelsOf(desk);
      const [read, names] = await Promise.all([
        'id' in input
          ? desk.ask(GOOGLE_TOOLS.getMessage, { messageId: input.id }, messageSchema)
          : desk.ask(
              GOOGLE_TOOLS.getThread,
              { threadId: input.thread },
              z.object({ messages: z.array(messageSchema) }),
            ),
        labels,
      ]);
      // messageSchema drops keys that it doesn't name, so a single message can't carry messages,
      // and the key tells the two answers apart.
      if (!('messages' in read)) return whole(read, names);
      const messages: object[] = [];
      // One after another, which keeps the order of the conversation and turns one page into words
      // at a time.
      for (const message of read.messages) messages.push(await whole(message, names));
      return { messages };
    },
  }),
  googleAction({
    name: 'label_message',
    description: 'Puts labels on a message, by the names that the lists show.',
    input: z.strictObject({ id: z.string().min(1), add: z.array(z.string().min(1)).min(1) }),
    page: messagePage,
    tools: [GOOGLE_TOOLS.labelMessage, GOOGLE_TOOLS.listLabels],
    async run({ id, add }, desk) {
      const names = await labelsOf(desk);
      // Turned round to go from name to id. Names must match to the letter, and of two labels with
      // one name the later wins.
      const ids = new Map([...names].map(([label, name]) => [name, label]));
      // Every name is looked up before Gmail is asked, so one unknown name leaves the message
      // without any of the new labels.
      const addLabelIds = add.map((name) => {
        const label = ids.get(name);
        if (label !== undefined) return label;
        throw new GoogleRefusal(
          `Gmail has no label ${JSON.stringify(name)}. It has: ${[...ids.keys()].join(', ')}.`,
        );
      });
      const { labelIds } = await desk.ask(
        GOOGLE_TOOLS.labelMessage,
        { messageId: id, addLabelIds },
        z.object({ labelIds: texts }),
      );
      return { id, labels: labelIds.map((label) => names.get(label) ?? label) };
    },
  }),
  googleAction({
    name: 'save_attachment',
    description:
      "Saves an attachment into the task's folder of handed-over files. Reading its message tells its part.",
    input: z.strictObject({ id: z.string().min(1), part: z.string().min(1) }),
    page: messagePage,
    tools: [GOOGLE_TOOLS.downloadAttachment, GOOGLE_TOOLS.getMessage],
    async run({ id, part }, desk) {
      // The message is read first because it holds the file name and the size, which the download
      // isn't asked for.
      const { attachments } = await desk.ask(GOOGLE_TOOLS.getMessage, { messageId: id }, messageSchema);
      const attachment = attachments.find(({ partId }) => partId === part);
      if (!attachment) throw new GoogleRefusal(`Message ${id} has no attachment with the part ${part}.`);
      // Spares the download when Gmail tells the size. An absent size counts as 0 and passes,
      // which is why the bytes are measured again below.
      if ((attachment.size ?? 0) > SAVED_MAX_BYTES) throw new GoogleRefusal(TOO_LARGE);
      const { content } = await desk.ask(
        GOOGLE_TOOLS.downloadAttachment,
        { messageId: id, partId: part },
        z.object({ content: z.string() }),
      );
      // Node's base64 decoding takes the URL-safe alphabet as well, so either form of content
      // works.
      const bytes = Buffer.from(content, 'base64');
      if (bytes.length > SAVED_MAX_BYTES) throw new GoogleRefusal(TOO_LARGE);
      return { path: await desk.save(attachment.filename, bytes) };
    },
  }),
  googleAction({
    name: 'draft_message',
    description: 'Writes a draft, which nobody gets until the captain sends it.',
    input: letter,
    tools: [GOOGLE_TOOLS.createDraft],
    run: (draft, desk) => desk.ask(GOOGLE_TOOLS.createDraft, draft, sentSchema),
  }),
  googleAction({
    name: 'send_message',
    description: "Sends a mail from the captain's own address.",
    input: letter,
    tools: [GOOGLE_TOOLS.sendMessage],
    run: (message, desk) => desk.ask(GOOGLE_TOOLS.sendMessage, message, sentSchema),
  }),
];

/** A message or a conversation, as the captain's browser shows it. */
function messagePage({ id, thread = id }: Readonly<Record<string, unknown>>): string | undefined {
  // Without a thread the message's own id takes its place, as for label_message. Encoding keeps an
  // id with a slash or a # from changing the address.
  return typeof thread === 'string'
    ? `https://mail.google.com/mail/#all/${encodeURIComponent(thread)}`
    : undefined;
}

/** The newest first. Gmail brings whole conversations, each with its oldest message first. */
export async function findMail(
  desk: Pick<GoogleDesk, 'ask'>,
  search: { readonly query: string; readonly pageSize: number; readonly pageToken?: string | undefined },
) {
  const { threads, nextPageToken, omittedContent } = await desk.ask(
    GOOGLE_TOOLS.searchMail,
    search,
    foundSchema,
  );
  // Threads keep Gmail's order and each is turned round: [a1, a2] and [b1] become a2, a1, b1. A
  // message without a threadId takes that of the conversation it came in.
  const messages = threads.flatMap(({ id, messages: found }) =>
    found.toReversed().map((message) => ({ ...message, threadId: message.threadId ?? id })),
  );
  return { messages, next: nextPageToken, omitted: omittedContent?.omittedReasonCounts ?? [] };
}

/** The names of the account's labels, by their ids. */
async function labelsOf(desk: GoogleDesk): Promise<ReadonlyMap<string, string>> {
  const { labels } = await desk.ask(GOOGLE_TOOLS.listLabels, {}, labelsSchema);
  return new Map(labels.map(({ id, name }) => [id, name]));
}

/** A message in a list, which never holds its text. */
function brief(message: GmailMessage, labels: ReadonlyMap<string, string>) {
  // A label that the account's list doesn't name is shown by its id.
  const { id, threadId, sender, toRecipients, subject, date, labelIds, snippet } = message;
  return {
    ...{ id, thread: threadId, from: sender, to: toRecipients, subject, date },
    labels: labelIds.map((label) => labels.get(label) ?? label),
    snippet,
  };
}

/**
 * Builds on brief, so a field added there shows up in lists too. The part of each attachment is
 * what save_attachment takes.
 */
async function whole(message: GmailMessage, labels: ReadonlyMap<string, string>) {
  const { ccRecipients, attachments } = message;
  return {
    ...brief(message, labels),
    cc: ccRecipients,
    text: await textOf(message),
    attachments: attachments.map(({ filename, mimeType, partId }) => ({
      ...{ name: filename, type: mimeType, part: partId },
    })),
  };
}

/** Many mails are pages alone. */
async function textOf({ plaintextBody, htmlBody }: GmailMessage): Promise<string> {
  // An empty plain text counts as none when there is a page: '' with an htmlBody goes on to the
  // page, and '' without one stays ''.
  if (plaintextBody || !htmlBody) return plaintextBody ?? '';
  // A page that can't be turned into words becomes a sentence, so one bad message doesn't fail the
  // reading of its whole conversation.
  return wordsOfPage(htmlBody, 'https://mail.google.com/').catch(
    () => "(The text of this message can't be read.)",
  );
}

/** How much Gmail held back, and why. */
function omittedOf(counts: readonly unknown[]) {
  const countSchema = z.object({ reason: z.string(), count: z.number() });
  // A count that doesn't fit has no data and adds nothing: of { reason: 'SPAM', count: 1 } and
  // 'x', the first alone is left.
  return counts.flatMap((one) => countSchema.safeParse(one).data ?? []);
}
