/*
 * Lets an agent look at a spreadsheet's tabs, read a range and add rows. Each run renames its
 * input to the fields that the Google tool takes and serves the tool's answer whole.
 */
import { z } from 'zod';
import { googleAction, googleFilePage } from '../googleAction.ts';
import { GOOGLE_TOOLS } from '../googleTools.ts';

const id = z.string().min(1);
const range = z.string().min(1).describe('In A1 form, such as Sheet1!A1:C20.');
/**
 * Types are kept, so in the row ['Argo', 7] the 7 goes out as a number. A null is refused.
 */
const cell = z.union([z.string(), z.number(), z.boolean()]);
/**
 * Asks no more of an answer than that it is an object, and keeps all its keys.
 */
const answered = z.looseObject({});

export const SHEETS_ACTIONS = [
  googleAction({
    name: 'read_spreadsheet',
    description: "Reads a spreadsheet's title and its tabs with their sizes.",
    input: z.strictObject({ id }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.getSpreadsheet],
    run: ({ id: spreadsheetId }, desk) => desk.ask(GOOGLE_TOOLS.getSpreadsheet, { spreadsheetId }, answered),
  }),
  googleAction({
    name: 'read_values',
    description: 'Reads the values of a range. Empty cells and rows at its end are left out.',
    input: z.strictObject({ id, range }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.getValues],
    run: ({ id: spreadsheetId, range: read }, desk) =>
      desk.ask(GOOGLE_TOOLS.getValues, { spreadsheetId, range: read }, answered),
  }),
  googleAction({
    name: 'append_rows',
    description: 'Adds rows below the last filled row at or under the top of a range.',
    input: z.strictObject({ id, range, rows: z.array(z.array(cell)).min(1) }),
    page: googleFilePage,
    tools: [GOOGLE_TOOLS.appendValues],
    // Rows may differ in length, and one may even be empty, but there must be at least one.
    run: ({ id: spreadsheetId, range: below, rows: values }, desk) =>
      desk.ask(GOOGLE_TOOLS.appendValues, { spreadsheetId, range: below, values }, answered),
  }),
];
