/*
 * Defines the actions that make a doc, add text at its end and replace text in it. Each passes its
 * checked input to one Google tool under that tool's field names and returns the answer as it
 * came.
 */
import { z } from 'zod';
import { googleAction, googleFilePage } from '../googleAction.ts';
import { GOOGLE_TOOLS } from '../googleTools.ts';

/** The most characters that one action writes: as many as `read_file` hands back. */
const DOC_WRITE_CHARS = 100_000;

const id = z.string().min(1);
/**
 * At least one character is needed, so `replace_in_doc` can't be used to delete what it finds.
 */
const text = z.string().min(1).max(DOC_WRITE_CHARS);
/**
 * Asks only for an object and keeps its fields, so the caller sees the tool's whole answer.
 */
const answered = z.looseObject({});

export const DOCS_ACTIONS = [
  googleAction({
    name: 'create_doc',
    description: 'Makes a new doc. Its text is markdown, whose headings and bold words become formatting.',
    input: z.strictObject({ title: z.string().min(1), text }),
    tools: [GOOGLE_TOOLS.createFile],
    // The type tells Google that the text is markdown; `add_to_doc` sends no type, as its text is
    // plain.
    run: ({ title, text: textContent }, desk) =>
      desk.ask(GOOGLE_TOOLS.createFile, { title, mimeType: 'text/markdown', textContent }, answered),
  }),
  googleAction({
    name: 'add_to_doc',
    description: 'Adds plain text at the end of a doc.',
    input: z.strictObject({ id, text }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.appendText],
    run: ({ id: documentId, text: added }, desk) =>
      desk.ask(GOOGLE_TOOLS.appendText, { documentId, text: added }, answered),
  }),
  googleAction({
    name: 'replace_in_doc',
    description: 'Replaces a text wherever it stands in a doc.',
    input: z.strictObject({ id, find: z.string().min(1), text }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.replaceText],
    run: ({ id: documentId, find, text: replacement }, desk) =>
      desk.ask(GOOGLE_TOOLS.replaceText, { documentId, find, replacement }, answered),
  }),
];
