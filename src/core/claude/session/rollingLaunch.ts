import { type ChildEnvironment, withTaskShell } from '../../processes/hostEnv.ts';
import { compactionNow } from '../../session/compaction.ts';
import type { CrewmateSpec, SeatSpec, ServedInstructions, ThinkingLevel } from '../../session/contract.ts';
import { systemText } from '../../session/systemText.ts';
import { projectInstructions } from '../../session/workingCopy.ts';
import type { ClientEffort, ClientSettings } from '../client/launch.ts';
import type { SessionLaunch } from './launcher.ts';

/** The client shortens a conversation this many tokens before its window is full. */
const CLIENT_RESERVE_TOKENS = 21_192;

/** Variables by which a client would shorten conversations at other points than its settings say. */
const COMPACTION_SWITCHES: ReadonlySet<string> = new Set([
  'DISABLE_AUTO_COMPACT',
  'DISABLE_COMPACT',
  'CLAUDE_CODE_AUTO_COMPACT_WINDOW',
  'CLAUDE_AUTOCOMPACT_PCT_OVERRIDE',
  'CLAUDE_CODE_BLOCKING_LIMIT_OVERRIDE',
]);

export function effortOf(level: ThinkingLevel): ClientEffort {
  return level === 'off' ? 'low' : level;
}

/** The session's own text, and for a crewmate what its working copy tells every agent. */
export function instructionsOf(
  spec: SeatSpec | CrewmateSpec,
  served: ServedInstructions | undefined,
): string {
  const own = systemText(spec, served);
  const project = isCoding(spec) ? projectInstructions(spec.cwd) : undefined;
  return project === undefined ? own : `${own}\n\n# ${project.path}\n\n${project.content.trim()}`;
}

/** Whatever a seat's or a crewmate's client is started with, besides its conversation and its input. */
export function rollingLaunch(
  spec: SeatSpec | CrewmateSpec,
  level: ThinkingLevel,
): Pick<
  SessionLaunch,
  'owner' | 'cwd' | 'model' | 'coding' | 'effort' | 'thinking' | 'tools' | 'settings' | 'over'
> {
  return {
    owner: spec.owner,
    cwd: spec.cwd,
    model: spec.model?.id,
    coding: isCoding(spec),
    effort: effortOf(level),
    thinking: level !== 'off',
    tools: spec.tools,
    settings: settingsOf(spec),
    over: (env) => withTaskShell(ownsCompaction(spec) ? withoutSwitches(env) : env, spec.shell),
  };
}

function isCoding(spec: SeatSpec | CrewmateSpec): spec is CrewmateSpec {
  return spec.role === 'crewmate' && !spec.apart;
}

function settingsOf(spec: SeatSpec | CrewmateSpec): ClientSettings {
  const { maxContextTokens } = compactionNow(spec);
  return {
    autoMemoryEnabled: false,
    ...(spec.role === 'crewmate' ? { attribution: { commit: '', pr: '' } } : {}),
    ...(ownsCompaction(spec) ? { autoCompactEnabled: true } : {}),
    ...(maxContextTokens === undefined
      ? {}
      : { autoCompactWindow: maxContextTokens + CLIENT_RESERVE_TOKENS }),
  };
}

/** A crewmate's client keeps the person's own choice unless the spec brings a rule. */
function ownsCompaction(spec: SeatSpec | CrewmateSpec): boolean {
  return spec.role === 'seat' || spec.compaction !== undefined;
}

function withoutSwitches(env: ChildEnvironment): ChildEnvironment {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !COMPACTION_SWITCHES.has(name)));
}
