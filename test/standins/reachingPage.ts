// A page that tries to reach other servers over every way that a browser has. Its address names them: `/?host:port,host:port`.
// `tried` is a promise that resolves to "everything".

/** Every kind of worker runs this, and tells the page once it has tried. */
export const REACHING_WORKER = `
const target = location.search.slice(1);
const done = Promise.allSettled([
  fetch('http://' + target + '/from-worker', { mode: 'no-cors' }),
  new Promise((resolve) => {
    const socket = new WebSocket('ws://' + target + '/from-worker');
    socket.onopen = socket.onerror = resolve;
  }),
  (async () => importScripts('http://' + target + '/imported'))(),
]);
const tell = (port) => done.then(() => port.postMessage('done'));
if ('onconnect' in self) onconnect = ({ ports: [port] }) => tell(port);
else if ('clients' in self) oninstall = (event) => event.waitUntil(done);
else if (location.hash) tell(self);
else {
  const inner = new Worker(location.href + '#inner');
  inner.onmessage = () => tell(self);
}
`;

/**
 * The page's server also has to answer `/worker.js` and `/go?`, which are asked of its own origin.
 * `tried` means that each way was attempted, not that one got through: failures settle like
 * successes, and `heard` stops waiting after 4 seconds, so a blocked way can't stall it. Only a
 * silent worker rejects it, after 60 seconds. Without targets it resolves at once. The escaped
 * backticks and `\$` belong to the page's own templates, filled in the browser, and the backslash
 * left in the inner closing tag keeps it from ending the outer script.
 */
export const REACHING_PAGE = `<!doctype html><title>Own</title><body><script>
// A worker that stands still has tried nothing.
const answered = (worker) => new Promise((resolve, reject) => {
  worker.addEventListener('message', resolve, { once: true });
  setTimeout(() => reject(new Error('A worker did not run.')), 60000);
});
const heard = (target, ...events) => new Promise((resolve) => {
  for (const event of events) target.addEventListener(event, resolve, { once: true });
  setTimeout(resolve, 4000);
});
const element = (name, fields, ...events) => {
  const made = Object.assign(document.createElement(name), fields);
  const loaded = heard(made, 'load', 'error', ...events);
  document.body.append(made);
  return loaded;
};
const tryTo = (target) => {
  const at = 'http://' + target;
  const inner = \`<script>
    fetch('\${at}/from-frame', { mode: 'no-cors' }).catch(() => {}).then(() => parent.postMessage('\${target}', '*'));
  <\\/script>\`;
  const worker = new Worker('/worker.js?' + target);
  const shared = new SharedWorker('/worker.js?' + target);
  shared.port.start();
  const socket = new WebSocket('ws://' + target + '/socket');
  const events = new EventSource(at + '/events');
  const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:' + target }] });
  call.createDataChannel('');
  call.createOffer().then((offer) => call.setLocalDescription(offer));
  navigator.sendBeacon(at + '/beacon', 'x');
  open(at + '/opened');
  document.head.insertAdjacentHTML('beforeend', \`<link rel=preconnect href="\${at}"><link rel=preconnect href="https://\${target}"><link rel=prefetch href="\${at}/prefetched">
    <link rel=dns-prefetch href="\${at}">\`);
  element('script', { type: 'speculationrules', textContent: JSON.stringify(
    Object.fromEntries(['prefetch', 'prerender'].map((kind) => [kind, [{ source: 'list', eagerness: 'immediate', urls: [at + '/ahead'] }]])),
  ) });
  try { fetchLater(at + '/later', { activateAfter: 0 }); } catch {}
  const ping = Object.assign(document.createElement('a'), { href: '#', ping: at + '/ping' });
  document.body.append(ping);
  ping.click();
  try {
    const total = { label: '', amount: { currency: 'EUR', value: '1' } };
    new PaymentRequest([{ supportedMethods: at + '/pay' }], { total }).canMakePayment();
  } catch {}
  const identity = { providers: [{ configURL: at + '/identity.json', clientId: '1' }] };
  const transport = async () => new WebTransport('https://' + target + '/').ready;
  const form = document.createElement('form');
  element('iframe', { name: 'sent' + target });
  Object.assign(form, { method: 'post', action: at + '/form', target: 'sent' + target });
  document.body.append(form);
  form.submit();
  const workers = Promise.all([worker, shared.port].map(answered));
  const others = Promise.allSettled([
    fetch(at + '/fetched', { mode: 'no-cors' }),
    fetch('/go?' + at + '/redirected', { mode: 'no-cors' }),
    fetch('https://' + target + '/secure', { mode: 'no-cors' }),
    transport(),
    Promise.race([navigator.credentials.get({ identity }), heard(window)]),
    element('img', { src: at + '/picture' }),
    element('iframe', { src: at + '/frame' }),
    element('iframe', { srcdoc: inner }),
    element('iframe', { srcdoc: inner, sandbox: 'allow-scripts' }),
    heard(window, 'message'),
    heard(socket, 'open', 'error'),
    heard(events, 'open', 'error'),
    heard(call, 'icegatheringstatechange'),
    navigator.serviceWorker.register('/worker.js?' + target, { scope: '/' + target + '/' }).then((worker) =>
      Promise.race([heard(worker.installing, 'statechange'), worker.backgroundFetch?.fetch('1', at + '/background')])),
  ]);
  return Promise.all([workers, others]);
};
const targets = location.search.slice(1).split(',').filter(Boolean);
globalThis.tried = Promise.all(targets.map(tryTo)).then(() => 'everything');
</script>`;
