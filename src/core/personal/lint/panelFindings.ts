/** One source of a panel. In a batch of several panels its path begins with the panel's folder. */
export interface PanelSourceFile {
  readonly path: string;
  readonly text: string;
}

/** What is refused can't work, or breaks a rule that all panels keep; a warning is about the look. */
export type PanelRule =
  | 'emoji'
  | 'external-address'
  | 'host-bridge'
  | 'undeclared-integration'
  | 'raw-color'
  | 'raw-font-size'
  | 'radius-scale'
  | 'raw-shadow'
  | 'two-accents'
  | 'list-without-empty';

export interface PanelFinding {
  readonly severity: 'refuse' | 'warn';
  readonly path: string;
  /** The first is 1. */
  readonly line: number;
  readonly rule: PanelRule;
  readonly words: string;
}

/** A finding whose file is known to who asked. */
export type Found = Omit<PanelFinding, 'path'>;

/** Each match with the line on which it begins, in a text whose own first line is `firstLine`. */
export function* matchesByLine(
  text: string,
  pattern: RegExp,
  firstLine = 1,
): Generator<readonly [match: RegExpExecArray, line: number]> {
  let [line, counted] = [firstLine, 0];
  for (const match of text.matchAll(pattern)) {
    for (; counted < match.index; counted++) if (text[counted] === '\n') line++;
    yield [match, line];
  }
}
