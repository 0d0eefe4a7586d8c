/** The command through which a task's shell reaches what the captain connected. */
export const INTEGRATIONS_COMMAND = 'ambrovex-integrations-axi';
