import type { ControlProfile } from '../session/contract.ts';

/** What the Claude backend can do: one value for its factory and for each session. */
export const CLAUDE_CONTROL_PROFILE: ControlProfile = {
  steer: 'native',
  interruptGranularity: 'turn',
  quotaEvents: true,
  backgroundWork: 'client',
  failureSignals: 'typed',
};
