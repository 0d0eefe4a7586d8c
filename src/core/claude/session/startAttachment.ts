import type { ZwUsage } from '../../../shared/records/usage.ts';
import type { SessionClock } from '../../clock/sessionClock.ts';
import { makeOwnerOnlyFolder } from '../../common/ownerOnlyFile.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import type { CrewmateSpec, SeatSpec, ThinkingLevel } from '../../session/contract.ts';
import type { ClaudeAccessSettings } from '../access/accessSettings.ts';
import type { ClientConversation, ClientInput, RefuseCall } from '../client/launch.ts';
import type { ClaudeCallCost } from '../costs/callCost.ts';
import { ClaudeCallUsage } from '../costs/callUsage.ts';
import type { CostSubscription } from '../costs/costReports.ts';
import { MessageQueue } from '../messageQueue.ts';
import type { ClaudeSessionRecord } from '../record/sessionRecord.ts';
import { Attachment } from './attachment.ts';
import type { ClientLauncher } from './launcher.ts';
import { rollingLaunch } from './rollingLaunch.ts';

/** What every client of one session is started from. */
export interface AttachmentSource {
  readonly spec: SeatSpec | CrewmateSpec;
  readonly launcher: ClientLauncher;
  /** The person's settings as they were when the session opened. */
  readonly access: ClaudeAccessSettings;
  readonly plugins: () => Promise<readonly string[]>;
  readonly refuseCall?: RefuseCall | undefined;
  /** Has a client report its costs to the app; nothing when it isn't to. */
  readonly reportCosts: (
    sessionId: string,
    onCost: (cost: ClaudeCallCost) => void,
  ) => Promise<CostSubscription | undefined>;
  readonly log: (line: string) => void;
  readonly clock: SessionClock;
}

export interface AttachmentRequest {
  readonly record: ClaudeSessionRecord;
  readonly conversation: ClientConversation;
  readonly instructions: string;
  readonly level: ThinkingLevel;
  readonly servedModel: string | undefined;
  readonly afterCalls: () => Promise<boolean>;
  readonly letGo: (withdrawn: AbortSignal) => void;
  readonly onLease: () => void;
  /** Hears what was spent ahead of the turn's end. */
  readonly onCharge: (usage: ZwUsage) => void;
  readonly signal: AbortSignal;
}

/** Starts a client that begins the conversation or goes on with it, as soon as it may. */
export async function startAttachment(
  source: AttachmentSource,
  request: AttachmentRequest,
): Promise<Attachment> {
  const { spec, launcher, access, plugins, refuseCall, log } = source;
  const { record, conversation, level, instructions, afterCalls, letGo, onLease, signal } = request;
  const { sessionId, totals = {} } = record;
  const isResumed = 'resume' in conversation;
  if (record.isBegun && !isResumed) {
    log(`the client has no transcript for session ${sessionId}; starting fresh`);
  }
  // The seat works in it, and a reset takes it away.
  makeOwnerOnlyFolder(spec.sessionsDir);
  const input = new MessageQueue<ClientInput>();
  const charges = new ClaudeCallUsage(request.onCharge);
  const reports = await source.reportCosts(sessionId, (cost) => charges.report(cost));
  const { over, ...launch } = rollingLaunch(spec, level);
  try {
    const client = await launcher.attach(
      {
        ...launch,
        over: (env: ChildEnvironment) => ({ ...over(env), ...reports?.env }),
        conversation,
        instructions,
        access: reports ? withoutReporting(access) : access,
        plugins: await plugins(),
        refuseCall,
        afterCalls,
        input,
      },
      { owner: spec.owner, letGo, onLease },
      signal,
    );
    void client.exited.then(() => reports?.end());
    const reading = {
      asked: spec.model?.id,
      served: request.servedModel,
      now: () => source.clock.now(),
      totals: isResumed ? totals : undefined,
    };
    return new Attachment({
      client,
      input,
      record,
      instructions,
      effort: launch.effort,
      charges,
      now: source.clock.now(),
      reading,
    });
  } catch (error) {
    reports?.end();
    throw error;
  }
}

/** The company's authorization isn't for the app's own receiver. */
function withoutReporting({ settings, env }: ClaudeAccessSettings): ClaudeAccessSettings {
  const { otelHeadersHelper: _, ...kept } = settings;
  return { settings: kept, env };
}
