import type { CardAction } from '../../shared/cards/actions.ts';
import type {
  Card,
  CardPicture,
  CardWidth,
  LiveAttachment,
  RiskDeclaration,
} from '../../shared/cards/card.ts';
import type { TaskPlan } from '../../shared/records/task.ts';
import type { ReportFacts } from '../../shared/records/taskReport.ts';
import type { MediaProbe } from '../media/mediaProbe.ts';
import type { CardRefusalReason } from './cardRefusedError.ts';
import type { CrewCall } from './crewCall.ts';
import type { AskedIntegrationCall } from './integrationTools.ts';
import type { AskedKnowledge } from './knowledgeTools.ts';
import type { TaskQuery, TaskQueryResult } from './tasksQuery.ts';

export type EmittedAction = CardAction;

/** A card as an agent's tool hands it to the app, parsed and trimmed. */
export interface EmittedCardInput {
  readonly title: string;
  /** Empty when the card draws its body from a saved story. */
  readonly body: string;
  readonly actions: readonly EmittedAction[];
  readonly id?: string;
  readonly width?: Exclude<CardWidth, 'regular'>;
  readonly holdsPlace?: true;
  readonly presentationRevision?: number;
  readonly sinceSeen?: string;
  readonly riskDeclaration?: RiskDeclaration;
  readonly taskId?: string;
  readonly reviewTaskId?: string;
  readonly relatedTaskIds?: readonly string[];
  readonly answering?: true;
  /** The action whose yes outlasts the card, and what that covers. */
  readonly allows?: Card['allows'];
  /** The request of the change's live validation that it asks, and the action that approves it. */
  readonly validationDecision?: Card['validationDecision'];
  readonly attachment?: LiveAttachment;
  /** What a crewmate's card asks of its task's browser. */
  readonly browser?: CardBrowserAsk;
  /** What the body shows, by the names of the app's own copies. */
  readonly pictures?: readonly CardPicture[];
  /** The revision that the author read. */
  readonly expectedRevision?: string;
}

/** A card hands the task's browser to the captain, shows it, or opens a page of the project there. */
export type CardBrowserAsk =
  | {
      readonly handoff: {
        readonly site?: string;
        /** What the crewmate will do once it has the browser back. */
        readonly after?: string;
        /** The captain is to sign in. */
        readonly signIn?: true;
      };
      readonly button?: never;
      readonly page?: never;
    }
  | { readonly button: string; readonly handoff?: never; readonly page?: never }
  /** The file's path within the project. */
  | { readonly page: string; readonly handoff?: never; readonly button?: never };

/** What a crewmate's card tool asks of the task's browser before the card goes up. */
export interface CardsBrowser {
  /** Whether the project has that page. */
  readonly hasPage: (path: string) => Promise<boolean>;
  /** The kept sign-in that the browser was given for a site didn't work. Answers why nothing was marked. */
  readonly signInFailed: (site: string | undefined) => string | undefined;
  /** Says so where nobody could serve the page again that the browser shows. */
  readonly missingStart: () => string | undefined;
}

/** What the model sent, handed on as it is. */
type WholeInput = Readonly<Record<string, unknown>>;

/** A program to start, or the key of one whose bound is to rise. Its owner says what is missing. */
export interface StartProgramInput {
  readonly title?: string;
  readonly goal?: string;
  readonly script?: string;
  readonly args?: unknown;
  readonly bound?: number;
  readonly program?: string;
}

/** What a report declares beside its words. */
export interface ReportDeclaration
  extends Pick<ReportFacts, 'checkBack' | 'recoveryWays' | 'result' | 'workWait'> {
  readonly finished?: boolean;
  /** The work goes on only with the captain. */
  readonly wait?: { readonly reason: string; readonly cardId?: string };
  readonly needsSteerwright?: string;
  readonly responses?: readonly {
    readonly requestId: string;
    readonly responseId: string;
    readonly status: string;
  }[];
  /** One addition to the record of the change's live validation. */
  readonly validation?: Readonly<Record<string, unknown>>;
}

/**
 * The callbacks through which a crewmate's tools reach the app, and the facts that they read. A tool is served
 * only when the members that it needs are there. What callbacks are asked and answer is plain data, since either side can be on
 * another computer.
 */
export interface CrewmateToolDelegate {
  /** Answers the card's id, or throws the app's refusal. */
  readonly onCard?: (card: EmittedCardInput, call: CrewCall) => Promise<string>;
  readonly onCloseCard?: (
    end: { cardId: string; reason?: string | undefined },
    call: CrewCall,
  ) => Promise<string>;
  /** Misses, such as an unknown card, are answered in words and never thrown. */
  readonly onReply?: (
    reply: { cardId: string; words: string; answersMessage?: number | undefined },
    call: CrewCall,
  ) => Promise<string>;
  readonly onCardRefused?: (
    refused: { title: string; reason: CardRefusalReason; why: string },
    call: CrewCall,
  ) => void;
  readonly onReport?: (
    report: {
      text: string;
      summary?: string | undefined;
      declaration?: ReportDeclaration | undefined;
      /** Only where it is taken. */
      files?: readonly string[] | undefined;
    },
    call: CrewCall,
  ) => Promise<string>;
  /** Files may go with a report, which is refused where they can't be kept. */
  readonly takesFiles?: true;
  /** Validation runs can be recorded, so a report may carry one. */
  readonly keepsValidation?: true;
  readonly onProgress?: (
    note: { text: string; plan?: TaskPlan['items'] | undefined },
    call: CrewCall,
  ) => Promise<string>;
  readonly onFollowup?: (
    task: { title: string; goal: string; why: string; blocksMe: boolean },
    call: CrewCall,
  ) => Promise<string>;
  /** For work that reads what strangers wrote, in place of follow-ups. */
  readonly onBuildRow?: (
    row: { issue: number; title: string; goal: string; why: string; start: 'plan' | 'reproduce' },
    call: CrewCall,
  ) => Promise<string>;
  /** Without a declaration, only reads the checks. */
  readonly onCheckChange?: (declaration: WholeInput | undefined, call: CrewCall) => Promise<string>;
  /** Saves the story of the change, and names its revision. */
  readonly onPrepareChange?: (story: WholeInput, call: CrewCall) => Promise<string>;
  readonly onOpenChange?: (
    change: {
      title: string;
      body?: string | undefined;
      presentation?: number | undefined;
      branch?: string | undefined;
      around?: { from: string; to: string } | undefined;
      retryOpening?: boolean | undefined;
      retryUploads?: readonly string[] | undefined;
    },
    call: CrewCall,
  ) => Promise<string>;
  readonly onShowMergeCard?: (
    card: {
      id: string;
      story?: WholeInput | undefined;
      reply?: string | undefined;
      answersMessage?: number | undefined;
    },
    call: CrewCall,
  ) => Promise<string>;
  readonly onReadWorkflow?: (
    request: { runId: number; jobId?: number | undefined; limit?: number | undefined },
    call: CrewCall,
  ) => Promise<string>;
  readonly onDownloadArtifact?: (
    request: {
      runId: number;
      artifactId: number;
      list?: boolean | undefined;
      files?: readonly string[] | undefined;
      file?: string | undefined;
    },
    call: CrewCall,
  ) => Promise<string>;
  readonly onQueryTasks?: (query: TaskQuery, call: CrewCall) => Promise<TaskQueryResult>;
  readonly onGithubRead?: (
    request: { path: string; method?: string | undefined },
    call: CrewCall,
  ) => Promise<string>;
  readonly onGithubWrite?: (
    request: {
      method: string;
      path: string;
      body?: string | undefined;
      /** A release's, in place of a body. */
      file?: string | undefined;
      /** The yes of the captain's that covers the write. */
      allowance?: string | undefined;
      /** The approved effect of a validation that the write carries out. */
      validationEffect?: string | undefined;
    },
    call: CrewCall,
  ) => Promise<string>;
  /** For work that reads what strangers wrote. */
  readonly onWebRead?: (
    request: { url: string; part?: number | undefined },
    call: CrewCall,
  ) => Promise<string>;
  /** For work that reads what strangers wrote: what is connected, or by its name one with all that it can do. */
  readonly onIntegrations?: (name: string | undefined, call: CrewCall) => Promise<string>;
  readonly onIntegrationCall?: (asked: AskedIntegrationCall, call: CrewCall) => Promise<string>;
  /** For work on the captain's own panels. Without an id, all that the crewmate changed. */
  readonly onPlacePanel?: (panelId: string | undefined, call: CrewCall) => Promise<string>;
  /** What the crewmate set up on its computer: how it stops with the task or, for a job that stays, is looked after. */
  readonly onDeclareRunning?: (
    running: { readonly label: string } & (
      | { readonly stop: string }
      | { readonly check: string; readonly remove: string }
    ),
    call: CrewCall,
  ) => Promise<string>;
  readonly onStartProgram?: (program: StartProgramInput, call: CrewCall) => Promise<string>;
  /** Reads or writes what outlives tasks. What doesn't fit is answered in words and never thrown. */
  readonly onKnowledge?: (asked: AskedKnowledge, call: CrewCall) => Promise<string>;

  readonly taskId?: string;
  /** The folder that its files are named in; throws in words where that can't be read. */
  readonly workingCopy?: () => string;
  readonly picturesDir?: string;
  /** Plays a recording before a card shows it; absent where nothing can. */
  readonly mediaProbe?: MediaProbe | undefined;
  readonly cardBodiesDir?: string;
  readonly contributionNotes?: boolean;
  /** The task's browser, where it has one. */
  readonly browser?: CardsBrowser;
}
