/** The motion beside an answer's words. It interrupts them no more than a gesture does. */
export const EMOTE_TOOL_NAME = 'emote';

/** What a turn may not do that only owes the answer to a message. */
export const ANSWER_ONLY_REFUSED_TOOLS: ReadonlySet<string> = new Set([
  'spawn_crewmate',
  'start_program',
  'steer_crewmate',
  'interrupt_crewmate',
  'settle_task',
  'create_task',
  'update_task',
  'move_task',
  'link_tasks',
  'schedule_prompt',
  'cancel_schedule',
  'remember',
  'forget',
  'record_knowledge',
  'keep_correction',
  'app_change',
  'personalize',
  'install_plugin',
  'flag_missed_escalation',
  'flag_duplicate',
]);

/** They change nothing, so they act for nobody's message. */
export const LOOKING_TOOLS: ReadonlySet<string> = new Set([
  'app_state',
  'crew_status',
  'locate_project',
  'supervision_log',
  'tasks',
]);

/** They file work, which can be that of an automation's run. */
export const FILING_TOOLS: ReadonlySet<string> = new Set(['spawn_crewmate', 'start_program', 'create_task']);
