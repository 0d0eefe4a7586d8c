import { CLAUDE_PROVIDER_ID } from '../../shared/providers.ts';
import type { ModelRef, ThinkingLevel } from '../session/contract.ts';

export interface ClaudeModel {
  readonly id: string;
  readonly name: string;
}

/** The Claude models that the app knows, newest of each family first. */
export const CLAUDE_MODELS: readonly ClaudeModel[] = [
  { id: 'claude-fable-5-2', name: 'Claude Fable 5.2' },
  { id: 'claude-fable-5', name: 'Claude Fable 5' },
  { id: 'claude-opus-5-5', name: 'Claude Opus 5.5' },
  { id: 'claude-opus-5', name: 'Claude Opus 5' },
  { id: 'claude-opus-4-8', name: 'Claude Opus 4.8' },
  { id: 'claude-sonnet-5-5', name: 'Claude Sonnet 5.5' },
  { id: 'claude-haiku-5-5', name: 'Claude Haiku 5.5' },
  { id: 'claude-haiku-4-5', name: 'Claude Haiku 4.5' },
];

/** A model as sessions name it. */
export function claudeModelRef(id: string): ModelRef {
  return { provider: CLAUDE_PROVIDER_ID, id };
}

/** The catalog's name of a model, or nothing for one that it doesn't name. */
export function claudeModelName(id: string): string | undefined {
  const canonical = canonicalClaudeModelId(id);
  return CLAUDE_MODELS.find((model) => model.id === canonical)?.name;
}

/** Without the marks that the client sets on a name: a context size in brackets, and a snapshot's date. */
export function canonicalClaudeModelId(id: string): string {
  return id.replace(/\[[^\]]*\]$/, '').replace(/-20\d{6}$/, '');
}

/** The reasoning levels that the client offers for a model; Haiku 4.5 and older models reason at none. */
export function claudeReasoningCapabilities(id: string): readonly ThinkingLevel[] {
  const generation = /^claude-([a-z]+)-(\d+)(?:-(\d+))?$/.exec(canonicalClaudeModelId(id));
  if (generation === null) return [];
  const [, family, major = '0'] = generation;
  if (family === 'haiku' && Number(major) < 5) return [];
  return ['low', 'medium', 'high', 'xhigh'];
}
