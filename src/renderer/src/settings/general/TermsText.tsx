/** Terms as they are published: headings, paragraphs, and the bold words that begin one. Nothing else in them is markup. */
export function TermsText({ text }: { readonly text: string }) {
  return text
    .split(/\n\s*\n/)
    .map((block) => block.trim())
    .filter((block) => block !== '')
    .map((block, place) => {
      // Two paragraphs can say the same, and none moves.
      const key = `${place}`;
      const heading = /^(##?)\s+(.*)$/s.exec(block);
      if (heading) {
        const words = joined(heading[2] ?? '');
        return heading[1] === '#' ? <h3 key={key}>{words}</h3> : <h4 key={key}>{words}</h4>;
      }
      const [, bold, rest = block] = /^\*\*(.+?)\*\*(.*)$/s.exec(block) ?? [];
      return (
        <p key={key}>
          {bold !== undefined && <strong>{joined(bold)}</strong>}
          {joined(rest).replaceAll('*', '')}
        </p>
      );
    });
}

function joined(lines: string): string {
  return lines.replace(/\s*\n\s*/g, ' ');
}
