/**
 * Runs in each document before its own scripts. The browser denies whatever a page asks of a person without telling anybody,
 * and lets a request for a passkey wait for ever: here it is asked first, and the page's own function runs after the answer.
 * `binding` is the way out, which the page never gets to see; the answer is an event of the ask's own name.
 */
export const askScript = (binding: string): string => `(() => {
  const ask = globalThis[${JSON.stringify(binding)}];
  delete globalThis[${JSON.stringify(binding)}];
  const { apply } = Reflect;
  const { parse, stringify } = JSON;
  const { addEventListener, Promise, Proxy, DOMException, Object } = globalThis;
  let asks = 0;
  const put = (kind) => new Promise((resolve) => {
    asks += 1;
    const id = ${JSON.stringify(binding)} + asks;
    for (const answer of ['yes', 'no'])
      apply(addEventListener, globalThis, [id + answer, () => resolve(answer === 'yes'), { once: true }]);
    ask(stringify({ id, kind, origin: globalThis.origin }));
  });
  const first = (holder, name, kindsOf, isRefused = false) => {
    const own = holder && Object.getOwnPropertyDescriptor(holder, name);
    if (!own?.value) return;
    const asked = async (target, self, given, kinds) => {
      for (const kind of kinds) await put(kind);
      if (isRefused) throw new DOMException('The operation either timed out or was not allowed.', 'NotAllowedError');
      return apply(target, self, given);
    };
    const value = new Proxy(own.value, {
      apply(target, self, given) {
        const kinds = kindsOf(given[0]);
        return kinds.length > 0 ? asked(target, self, given, kinds) : apply(target, self, given);
      },
    });
    Object.defineProperty(holder, name, { ...own, value });
  };
  const of = (name) => globalThis[name]?.prototype;
  const passkey = (options) => options?.publicKey && options.mediation !== 'conditional' ? ['passkey'] : [];
  first(of('MediaDevices'), 'getUserMedia', (wanted) => [
    ...(wanted?.video ? ['camera'] : []),
    ...(wanted?.audio ? ['microphone'] : []),
  ]);
  first(of('Geolocation'), 'getCurrentPosition', () => ['location']);
  first(globalThis.Notification, 'requestPermission', () => ['notifications']);
  first(of('Clipboard'), 'read', () => ['clipboard']);
  first(of('Clipboard'), 'readText', () => ['clipboard']);
  first(of('Navigator'), 'requestMIDIAccess', () => ['platform']);
  first(of('CredentialsContainer'), 'get', passkey, true);
  first(of('CredentialsContainer'), 'create', passkey, true);
})()`;
