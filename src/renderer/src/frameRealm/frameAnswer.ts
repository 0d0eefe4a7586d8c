import type { FrameErrorCode } from './messages.ts';

/** What a document's request comes to. */
export type FrameAnswer =
  | { readonly ok: true; readonly result?: unknown }
  | { readonly ok: false; readonly error: { readonly code: FrameErrorCode; readonly message: string } };

export function refusal(code: FrameErrorCode, message: string): FrameAnswer {
  return { ok: false, error: { code, message } };
}

/** The answer with a result, or without one where there is none. */
export function answerWith(result: unknown): FrameAnswer {
  return result === undefined ? { ok: true } : { ok: true, result };
}
