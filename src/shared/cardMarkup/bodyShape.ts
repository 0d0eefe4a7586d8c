export interface BodyShape {
  /** The body brings a look of its own. */
  readonly styled: boolean;
  /** The body runs something that can be played with, not only the script of a figure. */
  readonly playable: boolean;
}

const TAG = /<(\/?)(figure|style|canvas|script)(?=[\s/>])/gi;

export function bodyShape(body: string): BodyShape {
  let styled = false;
  let figures = 0;
  for (const [, slash, name] of body.matchAll(TAG)) {
    const tag = name?.toLowerCase();
    const opens = slash === '';
    if (tag === 'figure') figures = Math.max(0, figures + (opens ? 1 : -1));
    else if (tag === 'style') styled = true;
    else if (opens && (tag === 'canvas' || figures === 0)) return { styled, playable: true };
  }
  return { styled, playable: false };
}
