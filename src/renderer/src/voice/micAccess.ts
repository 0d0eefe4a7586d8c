/** Whether the system lets the app hear the microphone, read without asking the person. */
export type MicAccess = Awaited<ReturnType<typeof ambrovex.voice.micAccess>>['access'];
/** What stands under the message about it. */
export type MicLine = 'off' | 'managed';

export async function readMicAccess(): Promise<MicAccess> {
  try {
    return (await ambrovex.voice.micAccess()).access;
  } catch {
    return 'unknown';
  }
}

/** No line where the microphone may be heard, or the system has yet to ask. */
export function settledMicLine(access: MicAccess): MicLine | undefined {
  if (access === 'denied') return 'off';
  return access === 'restricted' ? 'managed' : undefined;
}
