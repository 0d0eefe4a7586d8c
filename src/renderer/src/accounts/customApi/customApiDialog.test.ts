import { after, test } from 'node:test';
import { CALM, PageStage } from '../../../../../test/standins/page.ts';

let letGo = () => {};
const stage = new PageStage(CALM, {
  'amx:cards:list': () => [],
  'amx:accounts:list': () => [],
  'amx:accounts:providers': () => [],
  'amx:accounts:custom:list': () => [],
  'amx:accounts:custom:file': () => ({ path: null, isUnreadable: false, connections: [] }),
  'amx:accounts:custom:prepare': async () => {
    await new Promise<void>((resolve) => {
      // Kept outside, so that the test decides when the answer comes.
      letGo = resolve;
    });
    return { addresses: [], needs: [], failure: 'unreachable' };
  },
});
after(() => stage.close());

test('what is being checked and saved is what stands in the form', async () => {
  const { window, person, until } = await stage.open('window');
  window.push('amx:event', { type: 'settings_shown', section: 'subscriptions' });
  const open = `[...document.querySelectorAll('.subscriptions-add button')].at(-1)`;
  await until(open);
  await person.read(`${open}.click()`);
  await until(`document.querySelector('.custom-api')`);
  // The value is set through the prototype's setter, because React tracks values set on the
  // element itself and would take the input event for no change.
  const write = (field: string, words: string) =>
    person.read(`(() => {
      const field = document.querySelector('.custom-api ${field}');
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, ${JSON.stringify(words)});
      field.dispatchEvent(new Event('input', { bubbles: true }));
    })()`);
  await write('input', 'Harbour');
  await write('[placeholder^=https]', 'http://127.0.0.1:9/v1');
  await person.read(`[...document.querySelectorAll('.custom-api-row-buttons button')].at(-1).click()`);
  await until(`document.querySelector('.custom-api-models input')`);
  await write('.custom-api-models input', 'm1');
  await person.read(`document.querySelector('.custom-api [type=submit]').click()`);
  await until(`document.querySelector('.custom-api').ariaBusy === 'true'`);
  // This typing must be dropped: the name falls back to what was there at the press.
  await write('input', 'Typed meanwhile');
  await until(`document.querySelector('.custom-api input').value === 'Harbour'`);
  letGo();
  await until(`document.querySelector('.custom-api').ariaBusy === 'false'`);
  // The failure has ended the work, so the same field takes text again.
  await write('input', 'Quay');
  await until(`document.querySelector('.custom-api input').value === 'Quay'`);
});
