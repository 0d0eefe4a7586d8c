/** Who sent a crewmate a line, or stopped its turn. */
export type CrewSender = 'captain' | 'steerwright' | 'app';

export interface CrewPicture {
  readonly mimeType: string;
  /** Its bytes in base64. */
  readonly data: string;
}

/** What came of a call, as much as is shown under it. */
export interface CrewCallResult {
  /** By this the whole of it is read. */
  readonly ref: string;
  readonly lines: number;
  /** Its first words. */
  readonly preview: string;
  readonly error: boolean;
  readonly pictures: number;
}

/** What a call of one of the app's own tools did. */
export interface CrewBlock {
  readonly block: 'plan' | 'progress' | 'report' | 'card' | 'pull-request';
  readonly title?: string;
  readonly text?: string;
  readonly items?: readonly { readonly label: string; readonly state: string }[];
  readonly cardId?: string;
}

/** One line of a crewmate's conversation, as its tab shows it. */
export type CrewLine = { readonly id: string; readonly at?: number } & (
  | { readonly kind: 'brief' | 'said'; readonly text: string }
  | {
      readonly kind: 'sent';
      readonly from: CrewSender;
      /** The sender's own words. */
      readonly text: string;
      /** The crewmate of an open task hasn't read it yet. */
      readonly queued: boolean;
    }
  | {
      readonly kind: 'tool';
      readonly name: string;
      /** What it was called for, such as a command or a file. */
      readonly target: string;
      /** What the crewmate wrote about it. */
      readonly reading: string;
      /** Null while it runs. A call that was cut off has an empty result, and failed. */
      readonly result: CrewCallResult | null;
    }
  | ({ readonly kind: 'block' } & CrewBlock)
  | { readonly kind: 'stopped'; readonly by: CrewSender }
  | { readonly kind: 'failed'; readonly text: string }
  | { readonly kind: 'shortened' }
);

export interface CrewTranscript {
  /** The oldest first. */
  readonly lines: readonly CrewLine[];
}

/** The whole of what a call did. */
export interface CrewCallWhole {
  readonly target: string;
  readonly text: string;
  readonly pictures: readonly CrewPicture[];
  /** The places that an edit changed. */
  readonly changes: readonly { readonly removed: string; readonly added: string }[];
}

/** What a crewmate is writing now. */
export interface CrewLive {
  readonly taskId: string;
  readonly text: string;
  /** The asker's own mark, handed back. */
  readonly since: number | null;
}
