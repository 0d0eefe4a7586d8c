import { type ChildProcess, spawn } from 'node:child_process';
import type { SpawnedProcess, SpawnOptions } from '@anthropic-ai/claude-agent-sdk';
import { compareSemver } from '../../../shared/common/semver.ts';
import { orAborted } from '../../common/orAborted.ts';
import { atUtilityQos } from '../../common/utilityPriority.ts';
import type { ChildEnvironment } from '../../processes/hostEnv.ts';
import type { ClaudeAccessSettings } from '../access/accessSettings.ts';
import { CLAUDE_MODELS, type ClaudeModel, canonicalClaudeModelId, claudeModelName } from '../models.ts';

/** How long the client may take to list its models. */
export const MODEL_CATALOG_LIMIT_MS = 30_000;

/** One row of the client's list. */
export interface ClaudeModelRow {
  /** What the client takes as the model's name, which can be a short one of its own. */
  readonly value: string;
  readonly resolvedModel?: string;
  readonly displayName: string;
}

export interface ModelCatalogRead {
  readonly executable: string;
  readonly env: ChildEnvironment;
  readonly access?: ClaudeAccessSettings;
  readonly cwd?: string;
  readonly signal?: AbortSignal;
}

/** The list that the installed client gives at its start; no conversation begins, and the client ends with it. */
export async function readClaudeModelCatalog(read: ModelCatalogRead): Promise<readonly ClaudeModelRow[]> {
  const { query } = await import('@anthropic-ai/claude-agent-sdk');
  const limit = AbortSignal.timeout(MODEL_CATALOG_LIMIT_MS);
  const signal = read.signal ? AbortSignal.any([read.signal, limit]) : limit;
  signal.throwIfAborted();
  const { access = { settings: {}, env: {} } } = read;
  const client = query({
    prompt: nothingToSay(),
    options: {
      pathToClaudeCodeExecutable: read.executable,
      env: { ...read.env, ...access.env },
      ...(read.cwd === undefined ? {} : { cwd: read.cwd }),
      settingSources: [],
      settings: access.settings,
      settingsDelivery: 'argv',
      strictMcpConfig: true,
      persistSession: false,
      spawnClaudeCodeProcess: spawnInBackground,
    },
  });
  try {
    const models = await orAborted(client.supportedModels(), signal);
    return models.map(({ value, resolvedModel, displayName }) => ({
      value,
      displayName,
      ...(resolvedModel === undefined ? {} : { resolvedModel }),
    }));
  } finally {
    client.close();
  }
}

/** The first client that lists every model of the catalog which its account may use. */
const LISTS_NEWEST_SINCE = '2.1.293';
const NEWEST_HAIKU = 'claude-haiku-5-5';

/** Whether a list lacks the newest models only because its client is too old to name them. */
export function claudeCatalogIsOutdated(
  rows: readonly ClaudeModelRow[],
  version: string | undefined,
): boolean {
  const age = version === undefined ? null : compareSemver(version, LISTS_NEWEST_SINCE);
  return age !== null && age < 0 && !rows.some((row) => idOf(row) === NEWEST_HAIKU);
}

/** Whether the rows are the short names that every client offers, and so tell nothing of the account. */
export function claudeCatalogIsBuiltInPicker(rows: readonly ClaudeModelRow[]): boolean {
  return rows.every((row) => !namesModel(idOf(row)));
}

/** Each model that the rows name once, by its full name. */
export function claudeServedModels(rows: readonly ClaudeModelRow[]): readonly ClaudeModel[] {
  const ids = new Set(rows.map(idOf).filter(namesModel));
  return [...ids].map((id) => ({ id, name: claudeModelName(id) ?? nameFromId(id) }));
}

function idOf({ value, resolvedModel }: ClaudeModelRow): string {
  return canonicalClaudeModelId(resolvedModel ?? value);
}

function namesModel(id: string): boolean {
  return id.startsWith('claude-') || CLAUDE_MODELS.some((model) => model.id === id);
}

/** "claude-heron-6-1" as "Claude Heron 6.1". */
function nameFromId(id: string): string {
  const words = id.split('-').map((word) => word.charAt(0).toUpperCase() + word.slice(1));
  return words.join(' ').replace(/(?<=\d) (?=\d)/g, '.');
}

async function* nothingToSay(): AsyncGenerator<never> {
  await new Promise(() => {});
}

/** Behind what the person works with, and with no error output that nobody reads. */
function spawnInBackground({ command, args, cwd, env, signal }: SpawnOptions): SpawnedProcess {
  const launch = atUtilityQos(command, args);
  const child: ChildProcess = spawn(launch.program, launch.args, {
    cwd,
    env,
    signal,
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  const { stdin, stdout } = child;
  if (stdin === null || stdout === null) throw new Error('The client has no input or output.');
  return Object.assign(child, { stdin, stdout });
}
