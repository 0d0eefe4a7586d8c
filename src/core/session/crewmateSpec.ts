import { givenFields } from '../../shared/common/givenFields.ts';
import type { SaidCrewmate } from '../../shared/records/saidCrewmate.ts';
import type { SummaryPoint } from '../../shared/records/summaryPoint.ts';
import { serveAnswerFiles } from '../tools/answerFiles.ts';
import { compactionRule } from './compaction.ts';
import type { CrewmateSpec } from './contract.ts';

/** What the computer that holds a crewmate's conversation adds to what is said of it. */
export interface CrewmateHere
  extends Pick<CrewmateSpec, 'binding' | 'cwd' | 'commands' | 'sessionsDir' | 'skills' | 'plugins' | 'tools'>,
    Required<Pick<CrewmateSpec, 'shell'>> {
  /** What its instructions end with, such as the person's own; empty when there is nothing. */
  readonly instructions: string;
  /** The folder for answers that are too long for a model. */
  readonly answersDir: string;
  /** The captain's choice as it is at each prompt, where that is known here. */
  readonly summaryPoint?: () => SummaryPoint;
}

/** What a crewmate's conversation is opened with, from both halves. */
export function crewmateSpecOf(owner: string, said: SaidCrewmate, here: CrewmateHere): CrewmateSpec {
  const { model, thinking, speed, apart, summaryPoint } = said;
  const { binding, cwd, shell, commands, sessionsDir, skills, plugins } = here;
  const tools = here.tools.filter(({ name }) => said.tools.includes(name));
  return {
    ...{ role: 'crewmate', owner, binding, model, cwd, shell, commands, sessionsDir },
    ...(thinking && { thinking: givenFields(thinking) }),
    ...(speed && { speed }),
    instructions: { base: [said.instructions, here.instructions].filter(Boolean).join('\n\n') },
    // One that is apart can't open files, so the owners of its reads refuse what is too long.
    ...(apart ? { apart, tools } : { tools: serveAnswerFiles(tools, here.answersDir) }),
    ...(skills && { skills }),
    ...(plugins && { plugins }),
    compaction: () => compactionRule(here.summaryPoint?.() ?? summaryPoint),
  };
}
