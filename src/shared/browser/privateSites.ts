const NAME = /^\.?[^\s./:@?#[\]*]+(?:\.[^\s./:@?#[\]*]+)+$/;

/** The entry that a written name stands for: "*.Corp.example" is ".corp.example". */
export function privateSiteOf(text: string): string {
  return text.trim().toLowerCase().replace(/^\*\./, '.');
}

/** Why an entry of the private sites names no site: a site has a name of two or more parts, and no address. */
export function whyNoSite(site: string): 'one-part' | 'address' | undefined {
  // The end of an address is no domain either.
  if (/(?:^|\.)\d+$|^\[?[\da-f]*:[\da-f:.]*\]?$/.test(site)) return 'address';
  return NAME.test(site) ? undefined : 'one-part';
}
