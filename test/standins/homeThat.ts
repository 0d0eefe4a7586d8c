import type { Shell } from '../../src/main/shell.ts';
import type { CoreInvokeChannel, InvokeResponse } from '../../src/shared/ipc.ts';

/** A home for the program's own parts, which answers as the test says. */
export function homeThat(
  answer: (channel: string, args: readonly unknown[]) => unknown,
): Pick<Shell, 'dispatch'> {
  function dispatch<Channel extends CoreInvokeChannel>(
    channel: Channel,
    args: readonly unknown[],
  ): Promise<InvokeResponse<Channel>>;
  async function dispatch(channel: string, args: readonly unknown[]): Promise<unknown> {
    return answer(channel, args);
  }
  return { dispatch };
}
