/*
 * Gives each Google tool a key of the app's own, such as `searchMail`, and pairs it with the
 * service and the name to ask for there, `search_threads`. `as const` keeps each service and name
 * as a literal type, and `satisfies` checks the entries against `GoogleTool` without widening them
 * to it. So `changes` is in the type only of entries that set it, and code that reads it from just
 * any entry must take that as a `GoogleTool`.
 */
import type { GoogleService } from '../../../shared/integrations/googleClient.ts';

/** A tool of a service's own server. */
export interface GoogleTool {
  /**
   * Needed beside `name`, which doesn't say whose server to ask.
   */
  readonly service: GoogleService;
  /**
   * As the server spells it, which can differ from the key: `getFile` asks for
   * `get_file_metadata`.
   */
  readonly name: string;
  /** It changes something in the account. */
  readonly changes?: true;
}

/** Every tool that the app asks for, by what it does. Where Google names one anew, it changes here alone. */
export const GOOGLE_TOOLS = {
  listLabels: { service: 'gmail', name: 'list_labels' },
  searchMail: { service: 'gmail', name: 'search_threads' },
  getMessage: { service: 'gmail', name: 'get_message' },
  getThread: { service: 'gmail', name: 'get_thread' },
  downloadAttachment: { service: 'gmail', name: 'download_attachment' },
  labelMessage: { service: 'gmail', name: 'update_message_labels', changes: true },
  createDraft: { service: 'gmail', name: 'create_draft', changes: true },
  sendMessage: { service: 'gmail', name: 'send_message', changes: true },

  listCalendars: { service: 'calendar', name: 'list_calendars' },
  listEvents: { service: 'calendar', name: 'list_events' },
  suggestTime: { service: 'calendar', name: 'suggest_time' },
  createEvent: { service: 'calendar', name: 'create_event', changes: true },
  updateEvent: { service: 'calendar', name: 'update_event', changes: true },

  searchFiles: { service: 'drive', name: 'search_files' },
  getFile: { service: 'drive', name: 'get_file_metadata' },
  readFile: { service: 'drive', name: 'read_file_content' },
  downloadFile: { service: 'drive', name: 'download_file_content' },
  createFile: { service: 'drive', name: 'create_file', changes: true },

  readDoc: { service: 'docs', name: 'read_doc' },
  appendText: { service: 'docs', name: 'append_text', changes: true },
  replaceText: { service: 'docs', name: 'replace_text', changes: true },

  getSpreadsheet: { service: 'sheets', name: 'get_spreadsheet' },
  getValues: { service: 'sheets', name: 'get_values' },
  appendValues: { service: 'sheets', name: 'append_values', changes: true },
} as const satisfies Readonly<Record<string, GoogleTool>>;
