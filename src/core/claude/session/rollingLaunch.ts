import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ChildEnvironment, withTaskShell } from '../../hostEnv.ts';
import { compactionNow } from '../../session/compaction.ts';
import type { CrewmateSpec, SeatSpec, ServedInstructions, ThinkingLevel } from '../../session/contract.ts';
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

/** The one file of a working copy that speaks to every agent. */
const PROJECT_INSTRUCTIONS = 'AGENTS.md';

export function effortOf(level: ThinkingLevel): ClientEffort {
  return level === 'off' ? 'low' : level;
}

/** What the session serves as its system text: its role's, what its owner serves with it, and the working copy's. */
export function instructionsOf(
  spec: SeatSpec | CrewmateSpec,
  served: ServedInstructions | undefined,
): string {
  const own = [spec.instructions.base, served?.text ?? ''];
  return [...own, spec.role === 'crewmate' ? projectInstructions(spec.cwd) : ''].filter(Boolean).join('\n\n');
}

/** Whatever a seat's or a crewmate's client is started with, besides its conversation and its input. */
export function rollingLaunch(
  spec: SeatSpec | CrewmateSpec,
  level: ThinkingLevel,
): Pick<SessionLaunch, 'cwd' | 'model' | 'coding' | 'effort' | 'thinking' | 'tools' | 'settings' | 'over'> {
  return {
    cwd: spec.cwd,
    model: spec.model?.id,
    coding: spec.role === 'crewmate',
    effort: effortOf(level),
    thinking: level !== 'off',
    tools: spec.tools,
    settings: settingsOf(spec),
    over: (env) => withTaskShell(ownsCompaction(spec) ? withoutSwitches(env) : env, spec.shell),
  };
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

function projectInstructions(cwd: string): string {
  const path = join(cwd, PROJECT_INSTRUCTIONS);
  return existsSync(path) ? `# ${path}\n\n${readFileSync(path, 'utf8').trim()}` : '';
}
