import assert from 'node:assert/strict';
import { test } from 'node:test';
import { standInHome } from '../../../../test/standins/standInHome.ts';
import { clipText, isAudioSilent, isLikelyHallucination } from './clip.ts';
import { dictationKey } from './dictationKey.ts';
import { clearLiveVoiceLevel, readLiveVoiceLevel, setLiveVoiceLevel } from './liveVoiceLevel.ts';
import { settledMicLine } from './micAccess.ts';

// One clock runs through the whole test, so each press also depends on the times and the state
// that the steps before it left behind.
test('held, the key hears until it is let go; pressed twice, until it is pressed again', () => {
  const acts: string[] = [];
  let time = 0;
  let hears = true;
  const act = (name: string) => () => void acts.push(name);
  const hear = dictationKey(
    () => 'ControlRight',
    {
      ...{ begin: act('begin'), goOn: act('goOn'), finish: act('finish'), cancel: act('cancel') },
      hears: () => hears,
    },
    () => time,
  );
  // `after` is the time since the previous event, not since the start. A null code stands for some
  // key other than the dictation key.
  const key = (down: boolean, after: number, code: string | null = 'ControlRight') => {
    time += after;
    hear({ code, down });
  };
  // Empties the list as it reads it, so each assertion sees only the acts since the last one.
  const taken = () => acts.splice(0).join(' ');
  key(true, 0);
  key(false, 500);
  assert.equal(taken(), 'begin finish');
  key(true, 1_000);
  key(false, 300);
  assert.equal(taken(), 'begin cancel', 'one short press does nothing');
  // The two short presses are measured from release to release: the first ended at 1,800 and this
  // one ends at 2,000. The 200 ms between them are under the limit of 450, so the dictation goes
  // on.
  key(true, 100);
  key(false, 100);
  assert.equal(taken(), 'begin goOn');
  key(true, 0, null);
  assert.equal(taken(), '', 'whoever speaks freely can type');
  key(true, 5_000);
  key(false, 10);
  assert.equal(taken(), 'finish');
  key(true, 1_000);
  key(true, 10, null);
  // The other key has already put the reader to rest, so this late release adds no second act,
  // although the key was down for 910 ms.
  key(false, 900);
  assert.equal(taken(), 'begin cancel', 'with another key it is a shortcut');
  key(true, 1_000, 'AltRight');
  key(false, 900, 'AltRight');
  assert.equal(taken(), '');
  for (const after of [1_000, 100]) {
    key(true, after);
    key(false, 100);
  }
  assert.equal(taken(), 'begin cancel begin goOn');
  // The reader still believes that it runs freely. It has to ask `hears` before it reads the
  // press, or the press would only finish a dictation that is already over.
  hears = false;
  key(true, 200_000);
  key(false, 500);
  assert.equal(taken(), 'begin finish', 'a dictation that ended by itself takes no press away');
});

test('silence and what the model writes for noise count as nothing said', () => {
  const clip = (level: number, length = 1_000) => new Float32Array(length).fill(level);
  assert.deepEqual(
    [clip(0), clip(0.005), clip(0.05), clip(0, 0)].map((samples) => isAudioSilent(samples)),
    [true, true, false, true],
  );
  // Courtesy words count as noise only when they are all that was said; a sentence that begins
  // with them stays. Empty text counts too, which is how a failed transcription, turned into '',
  // inserts nothing.
  const cases = [
    ['Thank you.', true],
    ['thanks for watching', true],
    ['', true],
    ['Thank you for mending the board.', false],
    ['Refactor the parser, please.', false],
    ['ありがとうございます、次へ進んで。', false],
    ['请重构这个函数。', false],
    ['이 함수를 고쳐 주세요.', false],
  ] as const;
  for (const [words, expected] of cases) assert.equal(isLikelyHallucination(words), expected, words);
});

test('a clip leaves whole, whatever its length, and the level shows only while somebody is heard', () => {
  // 12,287 samples make 24,574 bytes, which base64 has to pad; 12,288 make 24,576, a multiple of
  // three, which it doesn't.
  for (const length of [0, 1, 12_287, 12_288, 30_001]) {
    const samples = Float32Array.from({ length }, (_, index) => Math.sin(index));
    const bytes = Buffer.from(clipText(samples), 'base64');
    assert.equal(bytes.length, length * 2);
    if (length > 0) {
      const last = bytes.readInt16LE((length - 1) * 2);
      assert.equal(last, Math.round((samples[length - 1] ?? 0) * 0x7fff));
    }
  }
  // A level of zero is a real sample and must not give way to the fallback.
  setLiveVoiceLevel(0);
  assert.equal(readLiveVoiceLevel(0.6), 0);
  setLiveVoiceLevel(0.9);
  assert.equal(readLiveVoiceLevel(), 0.9);
  clearLiveVoiceLevel();
  assert.equal(readLiveVoiceLevel(0.6), 0.6);
  assert.deepEqual((['denied', 'restricted', 'granted', 'unknown'] as const).map(settledMicLine), [
    'off',
    'managed',
    undefined,
    undefined,
  ]);
});

test('a key that is only touched loads no model, and whoever turns dictation off is heard no more', async (t) => {
  const dictation = { enabled: true, key: 'ControlRight' };
  const home = standInHome({
    'amx:settings:dictation:get': () => dictation,
    'amx:voice:state': () => ({ model: 'ready', bytes: 0 }),
    'amx:voice:mic-access': () => ({ access: 'granted' }),
    'amx:voice:prepare': () => ({ ok: true }),
  });
  Reflect.set(globalThis, 'ambrovex', home.api);
  Reflect.set(globalThis, 'localStorage', { getItem: () => null, setItem() {} });
  Reflect.set(globalThis, 'document', { activeElement: null, querySelector: () => null });
  // `instanceof` throws where the class doesn't exist, even when nothing has the focus.
  for (const field of ['HTMLInputElement', 'HTMLTextAreaElement']) Reflect.set(globalThis, field, class {});
  // The microphone is still being opened.
  Reflect.set(navigator, 'mediaDevices', { getUserMedia: () => new Promise(() => {}) });
  // Imported here and not at the top, so that the globals are in place before the controller and
  // its own imports load.
  const { VoiceController } = await import('./voiceController.ts');
  const voice = new VoiceController();
  voice.start();
  // Lets the answers about settings and model arrive. Until then the controller's key is null and
  // a press does nothing.
  await new Promise((resolve) => setImmediate(resolve));
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const press = (down: boolean) => home.push('amx:voice:key', { code: 'ControlRight', down });
  const prepared = () => home.asked.filter(([channel]) => channel === 'amx:voice:prepare').length;
  press(true);
  press(false);
  // The timer that the touch began does fire, but finds its hearing gone and prepares nothing.
  t.mock.timers.tick(1_000);
  assert.equal(prepared(), 0);
  press(true);
  t.mock.timers.tick(1_000);
  assert.deepEqual([prepared(), voice.state.getState().listening], [1, 'opening']);
  home.push('amx:settings:dictation', { ...dictation, enabled: false });
  // Holds without waiting, because cancelling drops the hearing before its first await, even while
  // the microphone never opens.
  assert.equal(voice.state.getState().listening, 'no');
});
