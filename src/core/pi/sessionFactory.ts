import { randomUUID } from 'node:crypto';
import type { Api, Model, ModelThinkingLevel } from '@earendil-works/pi-ai';
import type { AgentSession, ModelRuntime } from '@earendil-works/pi-coding-agent';
import { isCustomApiProvider } from '../../shared/providers.ts';
import type {
  CrewmateSpec,
  ModelSession,
  SeatSpec,
  SessionFactory,
  SessionSpec,
} from '../session/contract.ts';
import { systemText } from '../session/systemText.ts';
import type { BoundTool } from '../tools/boundTool.ts';
import { PI_CONTROL_PROFILE } from './controlProfile.ts';
import { tokenCounter } from './conversationSize.ts';
import { atSpeed } from './crewSpeed.ts';
import { customPictureContext } from './customApi/pictureContext.ts';
import { createFileTools } from './fileTools.ts';
import { ModelCalls } from './modelCalls.ts';
import { PiQuestionSession } from './questionSession.ts';
import { openRecord } from './record.ts';
import { createCrewmateResourceLoader, createFixedResources, type SessionResources } from './resources.ts';
import { PiRollingSession, type RollingSessionParts } from './rollingSession.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';
import { createShellTool, piToolsOf } from './tools.ts';

export interface PiSessionDeps {
  /** The folder that the runtime keeps as its own, apart from the app's records. */
  readonly agentDir: string;
  readonly now?: () => number;
}

/** The runtime's own coding tools, over files as `createFileTools` opens them. Its shell knows no jobs, and its search tools would fetch programs. */
const BUILT_IN_TOOLS = ['read', 'edit', 'write'] as const;

/** Sessions that run in this process. The runtime itself is loaded by the first of them. */
export function createPiSessionFactory(deps: PiSessionDeps): SessionFactory {
  return {
    backend: 'pi',
    controlProfile: PI_CONTROL_PROFILE,
    open: (spec) => open(deps, spec),
  };
}

/** Whatever cannot be served is refused before anything is made. */
async function open(deps: PiSessionDeps, spec: SessionSpec): Promise<ModelSession> {
  const { binding, thinking } = spec;
  if (binding.backend !== 'pi') {
    throw new Error(`The in-process runtime cannot serve a ${binding.backend} binding`);
  }
  const { agent, ai } = await runtimeLibrary();
  const { runtime } = binding;
  if (!(runtime instanceof agent.ModelRuntime)) throw new Error('The binding carries no model runtime');
  const model = modelOf(spec, runtime);
  const count = await tokenCounter();
  const calls = new ModelCalls(atSpeed(runtime, spec.speed), count, deps.now ?? Date.now);
  const level = ai.clampThinkingLevel(model, thinking?.quick ? 'off' : (thinking?.level ?? 'off'));
  if (spec.role !== 'question') return openRolling(deps, spec, model, level, { calls, count });
  const reasoning = level === 'off' ? undefined : level;
  return new PiQuestionSession({ spec, sessionId: randomUUID(), model, calls, reasoning });
}

/** The definition of the spec's model, its answers no longer than the spec allows. */
export function modelOf(spec: SessionSpec, runtime: ModelRuntime): Model<Api> {
  if (spec.model === undefined) throw new Error('A Pi session needs a model.');
  const { provider, id } = spec.model;
  const model = runtime.getModel(provider, id);
  if (model === undefined) throw new Error(`Unknown model ${provider}/${id}`);
  const cap = spec.bounds?.request?.maxOutputTokens ?? model.maxTokens;
  return cap < model.maxTokens ? { ...model, maxTokens: cap } : model;
}

async function openRolling(
  { agentDir }: PiSessionDeps,
  spec: SeatSpec | CrewmateSpec,
  model: Model<Api>,
  thinkingLevel: ModelThinkingLevel,
  { calls, count }: Pick<RollingSessionParts, 'calls' | 'count'>,
): Promise<ModelSession> {
  const { agent, ai } = await runtimeLibrary();
  const { builtIn, own } = toolsOf(spec);
  const resources =
    spec.role === 'crewmate' && !spec.apart
      ? await createCrewmateResourceLoader(systemText(spec), spec)
      : await createFixedResources(systemText(spec));
  const { session } = await agent.createAgentSession({
    cwd: spec.cwd,
    agentDir,
    modelRuntime: calls.runtime,
    model,
    thinkingLevel,
    tools: [...builtIn, ...own.map((tool) => tool.name)],
    customTools: [...(builtIn.length > 0 ? await createFileTools(spec.cwd) : []), ...piToolsOf(own)],
    resourceLoader: resources,
    sessionManager: await openRecord(spec),
    settingsManager: agent.SettingsManager.inMemory({
      steeringMode: 'all',
      // A refusal is told at once, with the time at which the allowance returns.
      retry: { enabled: false, provider: { maxRetries: 0 } },
      // It would spend the person's allowance between the turns.
      cacheWarming: 'off',
    }),
  });
  if (isCustomApiProvider(model.provider)) noteLostPictures(session);
  if (spec.role === 'seat') await serveInstructionsAlone(session, resources);
  return new PiRollingSession({
    spec,
    session,
    calls,
    resources,
    count,
    overflows: (answer) => ai.isContextOverflow(answer),
    resized: async ({ mimeType, data }) => {
      const image = await agent.resizeImage(Buffer.from(data, 'base64'), mimeType);
      return { type: 'image', mimeType: image?.mimeType ?? mimeType, data: image?.data ?? data };
    },
  });
}

interface SessionTools {
  readonly builtIn: readonly string[];
  readonly own: readonly BoundTool[];
}

/** A crewmate's shell is the host's own. */
function toolsOf(spec: SeatSpec | CrewmateSpec): SessionTools {
  if (spec.role === 'seat' || spec.apart) return { builtIn: [], own: spec.tools };
  const { commands, owner: ownerId, cwd, shell, tools } = spec;
  const bash = createShellTool({ commands, ownerId, cwd, ...(shell && { shell }) });
  return { builtIn: BUILT_IN_TOOLS, own: [...tools, bash] };
}

function noteLostPictures({ agent, sessionManager }: AgentSession): void {
  const { transformContext } = agent;
  const noted = customPictureContext(sessionManager);
  agent.transformContext = async (messages, signal) =>
    noted((await transformContext?.(messages, signal)) ?? messages);
}

/** The runtime adds facts of its own to a system prompt. The seat's is served exactly as it is fingerprinted. */
async function serveInstructionsAlone({ agent }: AgentSession, resources: SessionResources): Promise<void> {
  const { ai } = await runtimeLibrary();
  const { transformContext } = agent;
  agent.transformContext = async (messages, signal) => {
    const transformed = (await transformContext?.(messages, signal)) ?? messages;
    const { toolsAdded, timestamp = 0 } = ai.getCurrentSystemMessage(transformed) ?? {};
    const prompt = { role: 'system' as const, content: resources.instructions, timestamp };
    return [
      { ...prompt, ...(toolsAdded && { toolsAdded }) },
      ...transformed.filter((message) => message.role !== 'system'),
    ];
  };
}
