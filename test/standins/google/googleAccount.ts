/**
 * Keeps one person's mail, calendar events, files and sheet rows in memory. The tools in
 * googleTools.ts work on these same arrays, so whatever a test adds, through receive or directly,
 * is there for the next tool call. Mails stand in order of receipt, and the search relies on that
 * to list the newest first.
 */
export interface Mail {
  readonly id: string;
  readonly threadId: string;
  readonly sender: string;
  readonly toRecipients: readonly string[];
  readonly ccRecipients: readonly string[];
  readonly subject: string;
  /** As its sender says it. */
  readonly date: string;
  readonly arrivedAt: number;
  /**
   * Not readonly, because update_message_labels swaps in a new array on the stored mail.
   */
  labelIds: readonly string[];
  readonly snippet: string;
  readonly plaintextBody: string;
  readonly htmlBody?: string;
  readonly attachments: readonly {
    readonly partId: string;
    readonly filename: string;
    readonly mimeType: string;
    readonly bytes: Uint8Array;
  }[];
}

export interface CalendarEvent {
  readonly id: string;
  summary?: string;
  updated: string;
  start?: object;
  end?: object;
}

export interface StoredFile {
  readonly id: string;
  readonly title: string;
  readonly mimeType: string;
  readonly text: string;
  /** Where it differs from the text's. */
  readonly size?: number;
}

/** What one person has at Google. */
export class GoogleAccount {
  readonly address = 'captain@example.com';
  readonly labels = new Map([
    ['INBOX', 'INBOX'],
    ['Label_7', 'Harbour'],
  ]);
  readonly mails: Mail[] = [];
  readonly events: CalendarEvent[] = [];
  readonly files: StoredFile[] = [];
  readonly rows: unknown[][] = [['Ship', 'Berth']];

  /**
   * The given fields are spread last and win over the defaults, id and threadId included. Passing
   * an earlier mail's threadId puts both in one conversation.
   */
  receive(mail: Partial<Mail> & Pick<Mail, 'subject'>, at: number): Mail {
    const id = `mail-${this.mails.length + 1}`;
    const received: Mail = {
      ...{
        id,
        threadId: id,
        sender: 'Ada <ada@example.com>',
        toRecipients: [this.address],
        ccRecipients: [],
      },
      ...{
        date: new Date(at).toISOString(),
        arrivedAt: at,
        labelIds: ['INBOX'],
        snippet: '',
        plaintextBody: '',
        attachments: [],
      },
      ...mail,
    };
    this.mails.push(received);
    return received;
  }
}
