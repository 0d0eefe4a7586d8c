import { join } from 'node:path';
import type { ResourceLoader, Skill } from '@earendil-works/pi-coding-agent';
import type { CrewmateSpec } from '../session/contract.ts';
import { stageSkills } from '../session/projectSkills.ts';
import { type ProjectInstructions, projectInstructions } from '../session/workingCopy.ts';
import { runtimeLibrary } from './runtimeLibrary.ts';

export interface SessionResources extends ResourceLoader {
  /** The text that the system prompt opens with from the next request on. */
  instructions: string;
}

/**
 * What a crewmate's session is given: its instructions, its working copy's own instructions and skills, and the skills
 * that its owner adds; `reload` reads all but the first afresh. Nothing else that the runtime would find on this computer
 * reaches it.
 */
export async function createCrewmateResourceLoader(
  instructions: string,
  { cwd, sessionsDir, skills: added = () => [] }: Pick<CrewmateSpec, 'cwd' | 'sessionsDir' | 'skills'>,
): Promise<SessionResources> {
  const { agent } = await runtimeLibrary();
  const resources = await createFixedResources(instructions);
  let agentsFiles: ProjectInstructions[] = [];
  let skills: ReturnType<ResourceLoader['getSkills']> = { skills: [], diagnostics: [] };
  const loader: SessionResources = {
    ...resources,
    getAgentsFiles: () => ({ agentsFiles }),
    getSkills: () => skills,
    getSystemPrompt: () => loader.instructions,
    reload: async () => {
      const instructions = projectInstructions(cwd);
      agentsFiles = instructions ? [instructions] : [];
      const staged = join(sessionsDir, 'project-skills');
      await stageSkills(cwd, staged);
      skills = firstOfEachName([
        agent.loadSkillsFromDir({ dir: staged, source: 'project' }),
        ...added().map((dir) => agent.loadSkillsFromDir({ dir, source: 'user' })),
      ]);
    },
  };
  await loader.reload();
  return loader;
}

/** Instructions and nothing else. */
export async function createFixedResources(instructions: string): Promise<SessionResources> {
  const { agent } = await runtimeLibrary();
  const extensions = { extensions: [], errors: [], runtime: agent.createExtensionRuntime() };
  const resources: SessionResources = {
    instructions,
    getExtensions: () => extensions,
    getSkills: () => ({ skills: [], diagnostics: [] }),
    getPrompts: () => ({ prompts: [], diagnostics: [] }),
    getThemes: () => ({ themes: [], diagnostics: [] }),
    getAgentsFiles: () => ({ agentsFiles: [] }),
    getSystemPrompt: () => resources.instructions,
    getSystemPromptSource: () => undefined,
    getAppendSystemPrompt: () => [],
    getAppendSystemPromptSources: () => [],
    extendResources: () => {},
    reload: async () => {},
  };
  return resources;
}

type LoadedSkills = ReturnType<ResourceLoader['getSkills']>;

/** A name already held is never replaced; the one that loses is told beside the skills that did load. */
function firstOfEachName(ranked: readonly LoadedSkills[]): LoadedSkills {
  const held = new Map<string, Skill>();
  const diagnostics = ranked.flatMap((rank) => rank.diagnostics);
  for (const skill of ranked.flatMap((rank) => rank.skills)) {
    const winner = held.get(skill.name);
    if (winner === undefined) held.set(skill.name, skill);
    else diagnostics.push(collision(winner, skill));
  }
  return { skills: [...held.values()], diagnostics };
}

function collision(winner: Skill, loser: Skill): LoadedSkills['diagnostics'][number] {
  return {
    type: 'collision',
    message: `name "${winner.name}" collision`,
    path: loser.filePath,
    collision: {
      resourceType: 'skill',
      name: winner.name,
      winnerPath: winner.filePath,
      loserPath: loser.filePath,
    },
  };
}
