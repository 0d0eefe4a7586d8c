import { errorWords } from '../../../shared/common/errorWords.ts';
import { CheckedFetchError } from '../../common/checkedFetch.ts';
import { mcpLibrary } from '../signIn/mcpLibrary.ts';

interface McpFailure {
  /** The request had left, and nobody says that it was refused: it may have taken effect. */
  readonly mayHaveRun?: boolean;
  /** What the server answered in place of a result. */
  readonly status?: number;
  readonly body?: string;
}

/** Why a server gave no answer. */
export class McpError extends Error {
  override readonly name = 'McpError';
  /** `era`: it ended, or said nothing of use, when it was asked for its revision. */
  readonly kind: 'unreachable' | 'refused' | 'sign-in' | 'era';
  readonly mayHaveRun: boolean;
  readonly status: number | undefined;
  readonly body: string;

  constructor(
    kind: McpError['kind'],
    message: string,
    { mayHaveRun = false, status, body = '' }: McpFailure = {},
  ) {
    super(message);
    this.kind = kind;
    this.mayHaveRun = mayHaveRun;
    this.status = status;
    this.body = body;
  }
}

/** Reads what a client or its transport failed with. What isn't known for a refusal may have run. */
export async function mcpFailure(error: unknown): Promise<McpError> {
  const { InsufficientScopeError, ProtocolError, SdkError, SdkErrorCode, SdkHttpError, UnauthorizedError } =
    await mcpLibrary();
  if (error instanceof McpError) return error;
  if (error instanceof CheckedFetchError) {
    const mayHaveRun = error.failure === 'dropped';
    return new McpError('unreachable', WORDS[error.failure], { mayHaveRun });
  }
  if (error instanceof UnauthorizedError) return new McpError('sign-in', WANTS_SIGN_IN, { status: 401 });
  if (error instanceof InsufficientScopeError) {
    return new McpError('refused', 'The sign-in does not allow this.', { status: 403 });
  }
  // The server's own words.
  if (error instanceof ProtocolError) return new McpError('refused', error.message);
  if (error instanceof SdkHttpError) {
    const { status, text } = error.data;
    const answered = { status, body: typeof text === 'string' ? text : '' };
    if (status === 401) return new McpError('sign-in', WANTS_SIGN_IN, answered);
    // What stands in front of a server says so of one that is late.
    return new McpError('refused', `The server answered with status ${status}.`, {
      ...answered,
      mayHaveRun: status >= 500,
    });
  }
  if (error instanceof SdkError) {
    if (error.cause instanceof CheckedFetchError) return mcpFailure(error.cause);
    if (error.code === SdkErrorCode.EraNegotiationFailed) return new McpError('era', error.message);
    const never: readonly string[] = [
      SdkErrorCode.NotConnected,
      SdkErrorCode.CapabilityNotSupported,
      SdkErrorCode.MethodNotSupportedByProtocolVersion,
    ];
    return new McpError('unreachable', error.message, { mayHaveRun: !never.includes(error.code) });
  }
  return new McpError('unreachable', errorWords(error), { mayHaveRun: true });
}

const WANTS_SIGN_IN = 'The server asks for a sign-in.';

const WORDS: Readonly<Record<CheckedFetchError['failure'], string>> = {
  address: 'The address leads where this connection may not go.',
  unreachable: 'The server could not be reached.',
  redirected: 'The server sends its visitors on to another address, which is not followed.',
  dropped: 'The line to the server broke before its answer came.',
};
