import { CLOSE_CARD_TOOL } from './cardClose.ts';
import { EMIT_CARD_TOOL } from './cardEmit.ts';
import {
  CHECK_CHANGE_TOOL,
  OPEN_CHANGE_TOOL,
  PREPARE_CHANGE_TOOL,
  SHOW_MERGE_CARD_TOOL,
} from './changeTools.ts';
import { GITHUB_READ_TOOL, GITHUB_WRITE_TOOL, WEB_READ_TOOL } from './codeHostTools.ts';
import type { CrewmateTool } from './crewmateTool.ts';
import { DECLARE_RUNNING_TOOL } from './declareRunning.ts';
import { CALL_INTEGRATION_TOOL, INTEGRATIONS_TOOL } from './integrationTools.ts';
import { READ_KNOWLEDGE_TOOL, RECORD_KNOWLEDGE_TOOL } from './knowledgeTools.ts';
import { PLACE_PANEL_TOOL } from './placePanel.ts';
import {
  FILE_FOLLOWUP_TOOL,
  KEEP_BUILD_ROW_TOOL,
  NOTE_PROGRESS_TOOL,
  REPLY_TOOL,
  REPORT_TOOL,
} from './reportTools.ts';
import { START_PROGRAM_TOOL } from './startProgram.ts';
import { TASKS_QUERY_TOOL } from './tasksQuery.ts';
import { DOWNLOAD_ARTIFACT_TOOL, READ_WORKFLOW_TOOL } from './workflowTools.ts';

/** Every tool of a crewmate, in the order in which both runtimes serve those that its delegate can answer. */
export const CREWMATE_TOOLS: readonly CrewmateTool[] = [
  EMIT_CARD_TOOL,
  CLOSE_CARD_TOOL,
  REPLY_TOOL,
  REPORT_TOOL,
  NOTE_PROGRESS_TOOL,
  FILE_FOLLOWUP_TOOL,
  KEEP_BUILD_ROW_TOOL,
  TASKS_QUERY_TOOL,
  CHECK_CHANGE_TOOL,
  PREPARE_CHANGE_TOOL,
  OPEN_CHANGE_TOOL,
  SHOW_MERGE_CARD_TOOL,
  GITHUB_READ_TOOL,
  GITHUB_WRITE_TOOL,
  WEB_READ_TOOL,
  INTEGRATIONS_TOOL,
  CALL_INTEGRATION_TOOL,
  READ_WORKFLOW_TOOL,
  DOWNLOAD_ARTIFACT_TOOL,
  READ_KNOWLEDGE_TOOL,
  RECORD_KNOWLEDGE_TOOL,
  START_PROGRAM_TOOL,
  DECLARE_RUNNING_TOOL,
  PLACE_PANEL_TOOL,
];
