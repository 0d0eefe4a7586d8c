export interface StartOfList {
  /** How many items of the list are there from end to end. */
  readonly wholeItems: number;
}

/**
 * Reads the beginning of a JSON text that was cut off. A page of a list is an array, or an object whose first value that
 * holds others is one; anything else is no list.
 */
export function startOfList(text: string): StartOfList | undefined {
  const opening =
    /^\s*(?:\{(?:\s*"(?:[^"\\]|\\.)*"\s*:\s*(?:"(?:[^"\\]|\\.)*"|[^\s"[\]{},]+)\s*,)*\s*"(?:[^"\\]|\\.)*"\s*:\s*)?\[/.exec(
      text,
    );
  return opening === null ? undefined : { wholeItems: wholeItemsFrom(text, opening[0].length) };
}

function wholeItemsFrom(text: string, start: number): number {
  let depth = 0;
  let whole = 0;
  let isInString = false;
  for (let index = start; index < text.length; index += 1) {
    const char = text[index];
    if (isInString) {
      if (char === '\\') index += 1;
      else if (char === '"') isInString = false;
    } else if (char === '"') isInString = true;
    else if (char === '{' || char === '[') depth += 1;
    else if (char === '}' || char === ']') depth -= 1;
    else if (char === ',' && depth === 0) whole += 1;
    if (depth < 0) return whole + 1;
  }
  return whole;
}
