/*
 * Defines the Drive actions that search for files, read a file's text and save a file into the
 * task's folder. Searching and saving share `fileSchema`, the part of Google's file record that is
 * used here. Saving runs in a fixed order: it asks for the record, settles the format, checks the
 * size, downloads, and checks the size again. Input that can't be met ends in a `GoogleRefusal`
 * whose words tell the caller what to do or what is possible.
 */
import { z } from 'zod';
import { cutText } from '../../../../shared/common/cutText.ts';
import { SAVED_MAX_BYTES } from '../../savedFile.ts';
import { GoogleRefusal, googleAction, googleFilePage } from '../googleAction.ts';
import { GOOGLE_TOOLS } from '../googleTools.ts';

/**
 * Only id, title and type must be there. `fileSize` is coerced, so `"2048"` becomes the number
 * 2048 and can be compared with the limit.
 */
const fileSchema = z.object({
  id: z.string(),
  title: z.string(),
  mimeType: z.string(),
  owner: z.string().optional(),
  modifiedTime: z.string().optional(),
  fileSize: z.coerce.number().optional(),
  viewUrl: z.string().optional(),
  sharedDriveId: z.string().optional(),
});
type DriveFile = z.infer<typeof fileSchema>;

/** The most of a file's text that is read. */
const READ_CHARS = 100_000;

const GOOGLE_TYPE = 'application/vnd.google-apps.';
/**
 * The keys serve twice: as the words that `as` may name and as the ending of the saved file's
 * name. The values are what Google is asked to export.
 */
const TYPES = {
  pdf: 'application/pdf',
  docx: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  xlsx: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  pptx: 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  csv: 'text/csv',
  png: 'image/png',
} as const;
type Format = keyof typeof TYPES;

/** What Google's own types are saved as, the usual one first. */
const EXPORTS: Readonly<Record<string, readonly [Format, ...Format[]]>> = {
  document: ['pdf', 'docx'],
  spreadsheet: ['xlsx', 'pdf', 'csv'],
  presentation: ['pdf', 'pptx'],
  drawing: ['png', 'pdf'],
};

export const DRIVE_ACTIONS = [
  googleAction({
    name: 'search_files',
    description: 'Finds files by a part of their name. next_page brings more of the same search.',
    input: z.strictObject({
      name: z.string().min(1),
      max: z.int().min(1).max(50).default(20),
      page: z.string().min(1).optional().describe('next_page of the same search.'),
    }),
    tools: [GOOGLE_TOOLS.searchFiles],
    async run({ name, max, page }, desk) {
      // A quote or backslash in the name gets a backslash before it, so `Ada's` is sent as
      // `Ada\'s`. Without that the quote would end the text inside the query.
      const query = `title contains '${name.replace(/['\\]/g, '\\$&')}' and trashed = false`;
      const { files, nextPageToken } = await desk.ask(
        GOOGLE_TOOLS.searchFiles,
        {
          query,
          pageSize: max,
          excludeContentSnippets: true,
          ...(page !== undefined && { pageToken: page }),
        },
        z.object({ files: z.array(fileSchema).default([]), nextPageToken: z.string().optional() }),
      );
      // `next_page` is there only when Google tells of more, so its absence means that the search
      // is at its end.
      return { files: files.map(listed), ...(nextPageToken && { next_page: nextPageToken }) };
    },
  }),
  googleAction({
    name: 'read_file',
    description: `Reads a file's text, at most its first ${READ_CHARS} characters.`,
    input: z.strictObject({ id: z.string().min(1) }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.readFile],
    async run({ id }, desk) {
      const { fileContent: text } = await desk.ask(
        GOOGLE_TOOLS.readFile,
        { fileId: id },
        z.object({ fileContent: z.string() }),
      );
      // `characters` is added only to a cut text and gives the full length: a file of 250,000
      // characters comes back shortened with `characters: 250000`.
      return text.length <= READ_CHARS
        ? { text }
        : { text: cutText(text, READ_CHARS), characters: text.length };
    },
  }),
  googleAction({
    name: 'save_file',
    description:
      "Saves a file into the task's folder of handed-over files. A Google file is exported: `as` names the format.",
    input: z.strictObject({ id: z.string().min(1), as: z.string().min(1).optional() }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.downloadFile, GOOGLE_TOOLS.getFile],
    async run({ id, as }, desk) {
      const file = await desk.ask(GOOGLE_TOOLS.getFile, { fileId: id }, fileSchema);
      // Settled before the download, so a format that can't be had is refused without fetching the
      // content.
      const format = formatOf(file, id, as);
      // A record without a size counts as 0 and passes here; such a file is judged by its bytes
      // after the download.
      if ((file.fileSize ?? 0) > SAVED_MAX_BYTES) throw tooLarge(id, file.fileSize ?? 0);
      // The export type is sent only for Google's own files; others are downloaded in the type
      // they have.
      const { content } = await desk.ask(
        GOOGLE_TOOLS.downloadFile,
        { fileId: id, ...(format && { exportMimeType: TYPES[format] }) },
        z.object({ content: z.string() }),
      );
      const bytes = Buffer.from(content, 'base64');
      // Measured after decoding, because base64 takes four characters for three bytes. An export
      // can also have another size than its record told.
      if (bytes.length > SAVED_MAX_BYTES) throw tooLarge(id, bytes.length);
      // An exported doc named `Plan` is saved as `Plan.pdf`; another file keeps its title
      // unchanged.
      return { path: await desk.save(format ? `${file.title}.${format}` : file.title, bytes) };
    },
  }),
];

/**
 * Gives the fields the names that callers see, and leaves out those that Google didn't send.
 */
function listed({ id, title, mimeType, owner, modifiedTime, fileSize, viewUrl, sharedDriveId }: DriveFile) {
  return {
    ...{ id, name: title, type: mimeType },
    ...(owner !== undefined && { owner }),
    ...(modifiedTime !== undefined && { modified: modifiedTime }),
    ...(fileSize !== undefined && { size: fileSize }),
    ...(viewUrl !== undefined && { link: viewUrl }),
    ...(sharedDriveId !== undefined && { shared_drive: sharedDriveId }),
  };
}

/** What a file is exported as; nothing for one that is saved as it is. */
function formatOf({ mimeType }: DriveFile, id: string, as: string | undefined): Format | undefined {
  if (!mimeType.startsWith(GOOGLE_TYPE)) {
    if (as === undefined) return undefined;
    throw new GoogleRefusal(
      `File ${id} is no Google file, so it is saved as it is. Leave \`as\` out.`,
      'invalid',
    );
  }
  // What follows the prefix is the kind: `application/vnd.google-apps.document` gives `document`.
  const type = mimeType.slice(GOOGLE_TYPE.length);
  // The type comes from outside, and a plain lookup of a word such as `constructor` would find
  // what every object inherits. `Object.hasOwn` accepts only the entries written in `EXPORTS`.
  const formats = Object.hasOwn(EXPORTS, type) ? EXPORTS[type] : undefined;
  if (formats === undefined)
    throw new GoogleRefusal(`${id} is a Google ${type}, which can't be saved.`, 'invalid');
  // The order in `EXPORTS` matters here: a spreadsheet without `as` becomes `xlsx`, its first
  // entry.
  if (as === undefined) return formats[0];
  const format = formats.find((one) => one === as);
  if (format) return format;
  // Joins the formats into words for the message, so a document gives `pdf or docx`.
  const others = new Intl.ListFormat('en', { type: 'disjunction' }).format(formats);
  throw new GoogleRefusal(`File ${id} exports as ${others}, not ${as}.`, 'invalid');
}

/**
 * Returns the refusal and leaves the throwing to the caller, which lets both size checks use it.
 */
function tooLarge(id: string, bytes: number): GoogleRefusal {
  // Rounded up, so that a file one byte past 25 MB is told as 26 MB and not as 25. The limit in
  // the message is written out and has to follow `SAVED_MAX_BYTES`.
  const size = Math.ceil(bytes / (1024 * 1024));
  return new GoogleRefusal(
    `File ${id} is ${size} MB, past the 25 MB save_file saves, so nothing was saved. Ask the captain to download it from Drive.`,
  );
}
