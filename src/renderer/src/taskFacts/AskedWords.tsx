import { useState } from 'react';
import { recordAskedAll, recordAskedLess, steerwrightPictureOnly } from '../../../shared/i18n/messages.ts';
import { Button } from '../design/index.ts';
import { LinkedWords } from './TaskLinks.tsx';
import './AskedWords.css';

/** A longer message is folded to one line until the captain opens it. */
const FOLDED_FROM_CHARS = 160;

/** A message of the captain's, as they wrote it. */
export function AskedWords({ text }: { readonly text: string }) {
  const [isOpen, setOpen] = useState(false);
  const words = text.trim();
  const isLong = words.length >= FOLDED_FROM_CHARS || words.includes('\n');
  const isFolded = isLong && !isOpen;
  return (
    <div className="asked-words" data-folded={isFolded || undefined}>
      <p dir="auto">
        {words === '' ? steerwrightPictureOnly() : <LinkedWords text={isFolded ? inOneLine(words) : words} />}
      </p>
      {isLong && (
        <Button variant="ghost" size="sm" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen ? recordAskedLess() : recordAskedAll()}
        </Button>
      )}
    </div>
  );
}

function inOneLine(words: string): string {
  return words.replace(/\s+/g, ' ');
}
