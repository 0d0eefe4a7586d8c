import type { ControlProfile } from '../session/contract.ts';

/** What the in-process backend can do: one value for its factory and for each session. */
export const PI_CONTROL_PROFILE: ControlProfile = {
  steer: 'native',
  interruptGranularity: 'turn',
  quotaEvents: false,
  backgroundWork: 'host',
  failureSignals: 'text',
};
