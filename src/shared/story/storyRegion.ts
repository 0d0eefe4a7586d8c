/** What stands around the saved story in a change's description, so that it is found again among other words. */
export function presentationRegionMarkers(id: string): { readonly start: string; readonly end: string } {
  return { start: `<!-- ambrovex-story:${id}:start -->`, end: `<!-- ambrovex-story:${id}:end -->` };
}

export function storyRegion(id: string, markdown: string): string {
  const { start, end } = presentationRegionMarkers(id);
  return `${start}\n${markdown}\n${end}`;
}

/** Whether a description shows exactly this region. Hosts may keep other line ends than they were sent. */
export function holdsRegion(description: string, region: string): boolean {
  return plainLines(description).includes(plainLines(region));
}

/** The words before and behind the story in a description; nothing where no story of that id stands in it. */
export function wordsAroundStory(
  description: string,
  id: string,
): { readonly before: string; readonly after: string } | undefined {
  const text = plainLines(description);
  const { start, end } = presentationRegionMarkers(id);
  const from = text.indexOf(start);
  const to = from < 0 ? -1 : text.indexOf(end, from);
  return to < 0 ? undefined : { before: text.slice(0, from), after: text.slice(to + end.length) };
}

/** Hosts may also trim what stands at a description's ends. */
export function sameDescription(one: string, other: string): boolean {
  return plainLines(one).trim() === plainLines(other).trim();
}

function plainLines(text: string): string {
  return text.replaceAll('\r\n', '\n');
}
