import { cutText, excerpt } from '../../../shared/common/cutText.ts';
import type {
  CrewBlock,
  CrewCallResult,
  CrewCallWhole,
  CrewPicture,
} from '../../../shared/records/crewTranscript.ts';
import { redactObserveText } from '../../common/redactObserveText.ts';
import type { ToolCall, ToolResult } from '../../session/records/completedCalls.ts';
import { blocksOf, recordOf, type SessionEntry } from '../../session/records/sessionFile.ts';
import type { CalledTool } from './keptSessions.ts';
import { textOf } from './sessionStory.ts';

const TARGET_LIMIT = 300;
const PREVIEW_LIMIT = 300;
/** How much of a long text is looked through for secrets before its beginning is shown. */
const LOOKED_THROUGH = 16 * 1_024;

/** What names the thing that a call is about, in either runtime's tools. */
const TARGETS = ['command', 'file_path', 'path', 'pattern', 'query', 'url', 'title'] as const;

/** The answer that names the card ends with its id in brackets. */
const SHOWN_CARD = /\(([^()\s]+)\)[^()]*$/;

export interface ShownCall {
  readonly name: string;
  readonly target: string;
  readonly reading: string;
}

export function shownCall({ tool, input }: ToolCall): ShownCall {
  const args = recordOf(input) ?? {};
  return {
    name: tool,
    target: beginningOf(targetIn(args), TARGET_LIMIT),
    reading: redactObserveText(wordsIn(args.description)),
  };
}

function targetIn(args: SessionEntry): string {
  const named = TARGETS.map((field) => args[field]).find((value) => typeof value === 'string');
  return wordsIn(named ?? Object.values(args).find((value) => typeof value === 'string'));
}

/** A call in one line: what the crewmate wrote about it, else its name and what it was called for. */
export function actionWords(call: ToolCall): string {
  const { name, target, reading } = shownCall(call);
  return reading || `${name} ${target}`.trim();
}

export function shownResult(ref: string, { content, failed }: ToolResult): CrewCallResult {
  const text = textOf(content).trimEnd();
  return {
    ref,
    lines: text === '' ? 0 : text.split('\n').length,
    preview: beginningOf(text, PREVIEW_LIMIT),
    error: failed,
    pictures: picturesOf(content).length,
  };
}

/** The beginning of a text that may hold a secret: nothing is left of one that the cut goes through. */
function beginningOf(text: string, limit: number): string {
  return excerpt(redactObserveText(cutText(text, LOOKED_THROUGH)), limit);
}

/** What is shown under a call that ended without a result, with its turn or with the app. */
export function cutOffResult(ref: string): CrewCallResult {
  return { ref, lines: 0, preview: '', error: true, pictures: 0 };
}

export function wholeCall({ call: { input }, result }: CalledTool): CrewCallWhole {
  const args = recordOf(input) ?? {};
  return {
    target: redactObserveText(targetIn(args)),
    text: redactObserveText(textOf(result?.content)),
    pictures: picturesOf(result?.content),
    changes: changesIn(args),
  };
}

/** What a call of one of the app's own tools did, once it was accepted; nothing for any other call. */
export function blockOf({ tool, input }: ToolCall, result: ToolResult): CrewBlock | undefined {
  if (result.failed) return undefined;
  const args = recordOf(input) ?? {};
  const text = redactObserveText(wordsIn(args.text));
  const title = redactObserveText(wordsIn(args.title));
  switch (tool) {
    case 'note_progress':
      return Array.isArray(args.plan)
        ? { block: 'plan', text, items: args.plan.map(planItem) }
        : { block: 'progress', text };
    case 'report':
      return { block: 'report', text };
    case 'emit_card': {
      const cardId = SHOWN_CARD.exec(textOf(result.content))?.[1];
      return { block: 'card', title, ...(cardId !== undefined && { cardId }) };
    }
    case 'open_change':
      return { block: 'pull-request', title, text: redactObserveText(textOf(result.content)) };
    default:
      return undefined;
  }
}

function planItem(item: unknown): { readonly label: string; readonly state: string } {
  const { label, state } = recordOf(item) ?? {};
  return { label: redactObserveText(wordsIn(label)), state: wordsIn(state) };
}

function picturesOf(content: unknown): readonly CrewPicture[] {
  return blocksOf({ message: { content } }).flatMap(({ type, data, mimeType }) =>
    type === 'image' && typeof data === 'string' && typeof mimeType === 'string' ? { data, mimeType } : [],
  );
}

/** The runtimes name an edit's words differently, and one call may make several. */
function changesIn(args: SessionEntry): CrewCallWhole['changes'] {
  const edits = Array.isArray(args.edits) ? args.edits : [args];
  return edits.flatMap((edit: unknown) => {
    const { old_string, oldText = old_string, new_string, newText = new_string } = recordOf(edit) ?? {};
    if (typeof oldText !== 'string' || typeof newText !== 'string') return [];
    return { removed: redactObserveText(oldText), added: redactObserveText(newText) };
  });
}

function wordsIn(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
