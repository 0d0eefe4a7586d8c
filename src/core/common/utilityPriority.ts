export interface Launch {
  readonly program: string;
  readonly args: readonly string[];
}

/** The launch that runs a program behind what the person works with; only macOS has such a class of service. */
export function atUtilityQos(
  program: string,
  args: readonly string[],
  platform: NodeJS.Platform = process.platform,
): Launch {
  if (platform !== 'darwin') return { program, args };
  return { program: '/usr/sbin/taskpolicy', args: ['-c', 'utility', program, ...args] };
}
