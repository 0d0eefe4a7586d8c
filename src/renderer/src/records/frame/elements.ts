export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  marks: Readonly<Record<string, string>> = {},
  ...children: readonly Node[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(marks)) made.setAttribute(name, value);
  made.append(...children);
  return made;
}

/** Words that are the same are left alone: the person may have marked them, and keys in them are links. */
export function say(where: HTMLElement, words: string): void {
  if (where.textContent !== words) where.textContent = words;
}
