/*
 * Defines what each Google service's tools accept and answer, working directly on one account's
 * arrays. Each tool parses its input strictly before its handler runs, and a handler reports
 * failure by throwing, which googleStandIn.ts turns into an error result. Some tools change the
 * account, such as labelling a mail or appending rows, and later reads show it; others, such as
 * sending or creating, answer with fixed ids and store nothing. The helpers at the end look items
 * up by id and shape mails and files for the answers.
 */
import { z } from 'zod';
import type { GoogleService } from '../../../src/shared/integrations/googleClient.ts';
import type { GoogleAccount, Mail, StoredFile } from './googleAccount.ts';

interface Tool {
  readonly name: string;
  readonly input: z.ZodObject;
  /**
   * Takes unchecked input: the parse happens inside, so a caller may pass whatever arrived.
   */
  readonly run: (input: Record<string, unknown>) => Record<string, unknown>;
}

/** Like Google's, they refuse fields that they don't know. */
function tool<Shape extends z.ZodRawShape>(
  name: string,
  shape: Shape,
  run: (input: z.output<z.ZodObject<Shape>>) => Record<string, unknown>,
): Tool {
  // The same schema is shown to clients and used in run, so the advertised fields and the accepted
  // ones can't drift apart.
  const input = z.strictObject(shape);
  return { name, input, run: (given) => run(input.parse(given) as z.output<z.ZodObject<Shape>>) };
}

const text = z.string();
const size = z.number().optional();
/**
 * Exactly one of the two keys: an object with both fails each strict branch.
 */
const moment = z.union([z.strictObject({ date: text }), z.strictObject({ dateTime: text })]);

/** Every service's tools over one person's account. */
export function googleTools(account: GoogleAccount): Readonly<Record<GoogleService, readonly Tool[]>> {
  // These are the account's own collections, not copies, so a push here or in a test is seen on
  // both sides.
  const { mails, labels, events, files, rows } = account;
  const mailOf = (id: string) => found(mails, id, 'message');
  const fileOf = (id: string) => found(files, id, 'file');
  const letter = { to: z.array(text), subject: text, body: text };
  return {
    gmail: [
      tool('list_labels', {}, () => ({ labels: [...labels].map(([id, name]) => ({ id, name })) })),
      tool(
        'search_threads',
        { query: text, pageSize: size, pageToken: text.optional() },
        ({ query, pageSize = 20 }) => {
          // The query counts in seconds and arrivedAt in milliseconds: after:1000 becomes 1000000.
          // Without the term the bound is 0.
          const after = Number(/after:(\d+)/.exec(query)?.[1] ?? 0) * 1000;
          // What is left must occur in the subject as it stands, case included: "in:inbox
          // after:1000 Berth" looks for "Berth". If nothing is left, every subject fits.
          const words = query.replace(/\b(?:in|after):\S+/g, '').trim();
          const hits = mails.filter(
            ({ arrivedAt, subject }) => arrivedAt >= after && subject.includes(words),
          );
          // A conversation comes whole, whichever of its messages fits.
          const ids = [...new Set(hits.reverse().map(({ threadId }) => threadId))];
          return {
            threads: ids.slice(0, pageSize).map((id) => ({
              id,
              messages: mails.filter(({ threadId }) => threadId === id).map(listed),
            })),
            omittedContent: { omittedReasonCounts: [{ reason: 'SPAM', count: 1 }, { reason: 'odd' }] },
          };
        },
      ),
      tool('get_message', { messageId: text }, ({ messageId }) => whole(mailOf(messageId))),
      tool('get_thread', { threadId: text }, ({ threadId }) => {
        // An unknown thread gives an empty list and a count of 0, where get_message throws for an
        // unknown id.
        const messages = mails.filter((mail) => mail.threadId === threadId).map(whole);
        return { messages, messageCount: messages.length };
      }),
      tool('download_attachment', { messageId: text, partId: text }, ({ messageId, partId }) => {
        // An unknown message throws, but an unknown part yields empty content.
        const part = mailOf(messageId).attachments.find((one) => one.partId === partId);
        return { content: Buffer.from(part?.bytes ?? []).toString('base64') };
      }),
      tool(
        'update_message_labels',
        { messageId: text, addLabelIds: z.array(text) },
        ({ messageId, addLabelIds }) => {
          const mail = mailOf(messageId);
          // The Set drops labels the mail already has: INBOX plus INBOX and Label_7 gives INBOX,
          // Label_7. The stored mail itself changes, so later reads carry the new labels.
          mail.labelIds = [...new Set([...mail.labelIds, ...addLabelIds])];
          return { labelIds: mail.labelIds };
        },
      ),
      tool('create_draft', letter, () => ({ id: 'draft-1' })),
      tool('send_message', letter, ({ to }) => {
        // The schema lets an empty list through, so this case is refused here.
        if (to.length === 0) throw new Error('Recipient address required');
        return { id: 'sent-1', threadId: 'sent-1', viewUrl: 'https://mail.google.com/mail/#sent/sent-1' };
      }),
    ],
    calendar: [
      tool('list_calendars', {}, () => ({ calendars: [{ id: 'primary', summary: 'Captain' }] })),
      tool(
        'list_events',
        {
          ...{ calendarId: text, pageSize: size, pageToken: text.optional() },
          ...{ startTime: text.optional(), endTime: text.optional(), updatedMin: text.optional() },
        },
        ({ updatedMin = '' }) => ({ events: events.filter(({ updated }) => updated >= updatedMin) }),
      ),
      tool(
        'suggest_time',
        { startTime: text, endTime: text, durationMinutes: z.number(), attendeeEmails: z.array(text) },
        ({ startTime }) => ({ times: [startTime] }),
      ),
      tool('create_event', { calendarId: text, summary: text, start: moment, end: moment }, (event) => ({
        id: 'event-1',
        ...event,
      })),
      tool(
        'update_event',
        { calendarId: text, eventId: text, start: moment.optional(), end: moment.optional() },
        (event) => event,
      ),
    ],
    drive: [
      tool(
        'search_files',
        {
          query: text.optional(),
          pageSize: size,
          pageToken: text.optional(),
          excludeContentSnippets: z.boolean(),
        },
        ({ pageSize = 20, pageToken = '1' }) => {
          // Page tokens are page numbers counted from 1. With 45 files and a page size of 20,
          // token 2 starts at index 20 and leads on to token 3, which starts at 40 and is the
          // last, as 45 is not above 60.
          const from = (Number(pageToken) - 1) * pageSize;
          const hasMore = files.length > from + pageSize;
          // Spreading false adds nothing, so the last page has no nextPageToken key at all.
          return {
            files: files.slice(from, from + pageSize).map(metadata),
            ...(hasMore && { nextPageToken: String(Number(pageToken) + 1) }),
          };
        },
      ),
      tool('get_file_metadata', { fileId: text }, ({ fileId }) => metadata(fileOf(fileId))),
      tool('read_file_content', { fileId: text }, ({ fileId }) => ({ fileContent: fileOf(fileId).text })),
      tool('download_file_content', { fileId: text, exportMimeType: text.optional() }, ({ fileId }) => ({
        content: Buffer.from(fileOf(fileId).text).toString('base64'),
      })),
      tool('create_file', { title: text, mimeType: text, textContent: text }, ({ title }) => ({
        id: 'doc-1',
        title,
      })),
    ],
    docs: [
      tool('read_doc', { documentId: text }, ({ documentId }) => ({ text: fileOf(documentId).text })),
      tool('append_text', { documentId: text, text }, ({ documentId }) => ({ documentId })),
      tool('replace_text', { documentId: text, find: text, replacement: text }, ({ documentId }) => ({
        documentId,
      })),
    ],
    sheets: [
      tool(
        'get_spreadsheet',
        { spreadsheetId: text, fields: z.array(text).optional() },
        ({ spreadsheetId }) => ({
          title: fileOf(spreadsheetId).title,
          sheets: [{ sheetId: 0, title: 'Sheet1', rows: 1000, columns: 26 }],
        }),
      ),
      tool('get_values', { spreadsheetId: text, range: text }, ({ range }) => {
        // Accepts forms such as A1, A1:B2 and Sheet1!A1:B2. A sheet name with spaces or quotes is
        // refused. The range is only checked and echoed: the answer holds all rows.
        if (!/^[\w!]+(?::\w+)?$/.test(range)) throw new Error(`Unable to parse range: ${range}`);
        return { range, values: rows };
      }),
      tool(
        'append_values',
        { spreadsheetId: text, range: text, values: z.array(z.array(z.unknown())) },
        ({ values }) => {
          // Pushes into the account's rows, so the next get_values returns them after the heading
          // row.
          rows.push(...values);
          return { tableRange: 'Sheet1!A1:B1', updatedRange: 'Sheet1!A2:B2', updatedRows: values.length };
        },
      ),
    ],
  };
}

/**
 * The error text carries the kind and the id, and reaches the client as the tool's answer.
 */
function found<Item extends { readonly id: string }>(items: readonly Item[], id: string, what: string): Item {
  const item = items.find((one) => one.id === id);
  if (item === undefined) throw new Error(`Requested ${what} was not found: ${id}`);
  return item;
}

/** A conversation in a list comes without its messages' text. */
function listed({ plaintextBody: _, attachments: __, ccRecipients: ___, arrivedAt: ____, ...mail }: Mail) {
  return mail;
}

/**
 * Swaps each attachment's bytes for their count. The content itself comes only through
 * download_attachment.
 */
function whole({ attachments, arrivedAt: _, ...mail }: Mail) {
  return {
    ...mail,
    attachments: attachments.map(({ bytes, ...attachment }) => ({ ...attachment, size: bytes.length })),
  };
}

/**
 * A stored size wins, even 0. Otherwise the text's length is used, which counts UTF-16 units and
 * not encoded bytes. content is bound first, so the default can read it.
 */
function metadata({ id, title, mimeType, text: content, size: bytes = content.length }: StoredFile) {
  return { id, title, mimeType, fileSize: String(bytes), viewUrl: `https://drive.google.com/open?id=${id}` };
}
