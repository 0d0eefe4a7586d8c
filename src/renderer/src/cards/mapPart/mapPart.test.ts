/*
 * Checks what lies between the map data and its drawing, without a page: which boxes and links a
 * place shows and what they open, how a comparison marks them, which words tell of them, and where
 * the layout puts them. Most tests share one set of data and one comparison, so a change to either
 * moves the expected values in several tests. The data goes through `shownPlace` first, and the
 * layout tests hand its result on to `layoutOf` and `wayOf`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MapData } from '../../../../shared/cardMarkup/mapData.ts';
import { wayOf } from './drawMap.ts';
import { layoutOf, sizeOf } from './layout.ts';
import { linkWords, machinesWords, machineWords } from './mapWords.ts';
import { markedPlace } from './markedPlace.ts';
import { type Place, placeAbove, trailTo } from './places.ts';
import { shownPlace } from './shownPlace.ts';

/**
 * Each box of src stands for a case of its own: web opens a map, src/orders has none itself but
 * one below it, src/gone is nowhere in the present data, src/empty has nothing in it, and Makefile
 * is a file although its path has a map. cart and till share a group, so their two links from web
 * become one and the link between them disappears inside it. Order lies in a box and Parcel in
 * none.
 */
const NOW: MapData = {
  maps: {
    src: {
      boxes: [
        { name: 'web', opens: 'src/web' },
        { name: 'orders', opens: 'src/orders' },
        { name: 'cart', group: 'shop' },
        { name: 'till', group: 'shop' },
        { name: 'gone', opens: 'src/gone' },
        { name: 'empty', opens: 'src/empty' },
        { name: 'Makefile', kind: 'file', opens: 'src/web' },
      ],
      outside: [{ name: 'bank' }, { name: 'post', opens: 'post' }],
      links: [
        { from: 'web', to: 'cart', reason: 'fills it' },
        { from: 'web', to: 'till', reason: 'pays', weight: 3 },
        { from: 'cart', to: 'till' },
        { from: 'orders', to: 'bank', reason: 'charges' },
        { from: 'web', to: 'orders', reason: 'places orders' },
      ],
      machines: [
        {
          name: 'Order',
          in: 'orders',
          states: [{ name: 'open' }, { name: 'paid' }, { name: 'sent', opens: 'src#Parcel' }],
          moves: [{ from: 'open', to: 'paid', reason: 'the card is charged' }],
        },
        { name: 'Parcel', states: [{ name: 'packed' }] },
      ],
    },
    'src/web': { boxes: [{ name: 'pages' }] },
    'src/empty': {},
    'src/orders/deep': { boxes: [{ name: 'a' }] },
    post: { label: 'The post', boxes: [{ name: 'vans' }] },
  },
};
/**
 * Only what differs is listed here: a path that `was` leaves out, such as src/empty, counts as
 * unchanged, while null says that src/orders/deep had no map then. The lists of src are written
 * out in full, so web and post are new by their absence.
 */
const comparison = {
  label: 'This change',
  names: ['main', 'now'] as [string, string],
  was: {
    src: {
      ...NOW.maps.src,
      boxes: [...(NOW.maps.src?.boxes ?? []).filter(({ name }) => name !== 'web'), { name: 'old' }],
      outside: [{ name: 'bank' }, { name: 'fax' }],
      links: [
        { from: 'orders', to: 'bank', reason: 'phones' },
        { from: 'cart', to: 'till' },
        { from: 'old', to: 'fax' },
      ],
      machines: [
        { name: 'Order', in: 'orders', states: [{ name: 'open' }], moves: [{ from: 'open', to: 'open' }] },
      ],
    },
    'src/gone': { boxes: [{ name: 'x' }] },
    'src/orders/deep': null,
  },
};
const map = { data: NOW };

test('a box opens what there is to show', () => {
  const opens = (place: Place, of = map) =>
    Object.fromEntries(shownPlace(of, place).boxes.map(({ label, opens: lead }) => [label, lead]));
  const src = { path: 'src' };
  // Order isn't among the boxes because it lies in orders, whereas Parcel, which names no box,
  // gets one itself. orders opens nothing even though src/orders/deep has a map.
  assert.deepEqual(opens(src), {
    web: { path: 'src/web' },
    orders: undefined,
    gone: undefined,
    empty: undefined,
    Makefile: undefined,
    Parcel: { ...src, machine: 'Parcel' },
    shop: { ...src, group: 'shop' },
    bank: undefined,
    post: { path: 'post' },
  });
  // The part after # in `src#Parcel` names a machine of that path.
  assert.deepEqual(opens({ ...src, machine: 'Order' }).sent, { ...src, machine: 'Parcel' });
  // web isn't in the group but links into it, so it is shown beside cart and till.
  assert.deepEqual(Object.keys(opens({ ...src, group: 'shop' })), ['cart', 'till', 'web']);
  // With the comparison there is something to show for src/gone after all: the map it had before.
  // The cast is for the type alone, as `map` has no comparison.
  assert.deepEqual(opens(src, { ...map, comparison } as typeof map).gone, { path: 'src/gone' });
});

test('each place has one way up, and every way ends at the first', () => {
  const trail = (place: Place) =>
    trailTo(map, place).map(({ path, machine, group }) => [path, machine, group].filter(Boolean).join('#'));
  // src/orders has no map, so the way up passes over it to the nearest path that has one.
  assert.deepEqual(trail({ path: 'src/orders/deep' }), ['src', 'src/orders/deep']);
  // No machine Van is in the data, and the trail still leads through the place that would hold it.
  assert.deepEqual(trail({ path: 'post', machine: 'Van' }), ['src', 'post', 'post#Van']);
  // The first key is the top, even where `a` and the empty path would contain it. If a/b led up to
  // one of those, and they led back to the first, the trail would never end.
  const inner: MapData = { maps: { 'a/b': {}, a: {}, '': {}, 'a/b/c': {} } };
  for (const path of Object.keys(inner.maps))
    assert.equal(trailTo({ data: inner }, { path })[0]?.path, 'a/b');
  assert.equal(placeAbove({ data: inner }, { path: 'a/b' }), undefined);
});

test('a comparison marks everything that came, went or changed, also what lies deeper', () => {
  const { boxes, links } = shownPlace({ data: NOW, comparison }, { path: 'src' });
  // orders is changed by what lies in it: Order had other states and moves, and src/orders/deep
  // had no map. gone is changed because its map went, though the box stayed. shop is the same,
  // since cart and till were both there before.
  assert.deepEqual(Object.fromEntries(boxes.map(({ label, change }) => [label, change])), {
    web: 'added',
    orders: 'changed',
    gone: 'changed',
    empty: 'same',
    Makefile: 'same',
    Parcel: 'added',
    shop: 'same',
    old: 'removed',
    bank: 'same',
    post: 'added',
    fax: 'removed',
  });
  // Links come in the order of the present data, with removed ones last. web to cart and web to
  // till are one link to shop, hence +2, and cart to till lies within shop and isn't shown. The
  // link from old to fax has no reason, so it has no words.
  assert.deepEqual(
    links.map((link) => [link.change, linkWords(link)]),
    [
      ['added', '+2 links'],
      ['changed', 'charges · was phones'],
      ['added', 'places orders'],
      ['removed', ''],
    ],
  );
  assert.equal(linkWords(shownPlace(map, { path: 'src' }).links[0] ?? { links: [] }), '2 links');
  const [order, parcel] = markedPlace(NOW, 'src', comparison).machines;
  assert.ok(order && parcel);
  // Before, Order had only the state open and a move from open to itself. Now paid and sent are
  // new, the move from open to paid is new, and the old move is gone.
  assert.equal(machineWords(order), 'Order · 2 states added, 1 move added, 1 move removed');
  // The two calls differ only in what the spread keeps of `order`: with it the words speak of the
  // comparison, and without it the name stands alone.
  assert.equal(machineWords({ ...order, states: [], moves: [] }), 'Order · unchanged');
  assert.equal(machineWords({ name: 'Order', states: [], moves: [] }), 'Order');
  const same = { change: 'same' } as const;
  // A machine that was added counts as changed here: Order and Parcel make the 2 out of 4.
  assert.equal(machinesWords([order, parcel, same, same]), '4 state machines, 2 changed');
});

test('what moved into the place or out of it is neither new nor gone', () => {
  // The group makes the two directions differ: inside, bank is shown as money, and outside under
  // its own name.
  const [inside, outside] = [{ boxes: [{ name: 'bank', group: 'money' }] }, { outside: [{ name: 'bank' }] }];
  for (const [now, was, box] of [
    [inside, outside, 'money'],
    [outside, inside, 'bank'],
  ] as const) {
    const moved = { ...comparison, was: { src: was } };
    const { boxes } = shownPlace({ data: { maps: { src: now } }, comparison: moved }, { path: 'src' });
    // One entry in the list also shows that the other side left no second box marked as removed.
    assert.deepEqual(
      boxes.map(({ label, change }) => [label, change]),
      [[box, 'changed']],
    );
  }
});

test('a box is as large as what uses it and what it holds', () => {
  const pill = (label: string) => ({ id: label, label, opens: { path: '' } });
  const sizes = [
    sizeOf({ label: 'a', pills: [] }, 0, 4),
    sizeOf({ label: 'a', sub: 'b', pills: [] }, 4, 4),
    sizeOf({ label: 'a'.repeat(20), pills: [pill('x'.repeat(30)), pill('y')] }, 1, 4),
  ];
  // Without use a box keeps the least size, 84 by 40. With the most use it grows by 56 in width
  // and 16 in head, and the second line adds 8, which gives 140 and 64. In the third, the pill of
  // 30 characters sets the width: 6.2 * 30 + 26 + 16 = 228. A quarter of the most use is half the
  // growth, so the head is 48, and two pills add 2 * 19 + 4 to make 90.
  assert.deepEqual(sizes, [
    { width: 84, head: 40, height: 40 },
    { width: 140, head: 64, height: 64 },
    { width: 228, head: 48, height: 90 },
  ]);
});

test('users stand left of what they use, nothing lies on anything else, and a large place keeps its shape', () => {
  // The links reach only m0 to m279, so the last 20 boxes are loose and have to fill columns.
  // Where `at` is 0, 140 or 280, a box links to itself, which asks for the room below for links
  // that lead back.
  const many: MapData = {
    maps: {
      big: {
        boxes: Array.from({ length: 300 }, (_, at) => ({ name: `m${at}` })),
        outside: [{ name: 'user' }, { name: 'used' }],
        links: [
          ...Array.from({ length: 400 }, (_, at) => ({
            from: `m${(at * 7) % 280}`,
            to: `m${(at * 13) % 280}`,
          })),
          { from: 'user', to: 'm1' },
          { from: 'm2', to: 'used' },
        ],
      },
    },
  };
  for (const [data, path] of [
    [NOW, 'src'],
    [many, 'big'],
  ] as const) {
    const layout = layoutOf(shownPlace({ data }, { path }), 2, 48);
    const placed = [...layout.boxes.values()];
    for (const [at, one] of placed.entries()) {
      // The one pixel to spare allows for sums of fractions, as boxes are centred by halves.
      assert.ok(one.x >= 0 && one.x + one.width <= layout.width + 1 && one.y >= 0);
      assert.ok(one.y + one.height <= layout.height + 1);
      // Each pair is looked at once. The comparisons are strict, so boxes may touch.
      const over = placed
        .slice(at + 1)
        .find(
          (other) =>
            one.x < other.x + other.width &&
            other.x < one.x + one.width &&
            one.y < other.y + other.height &&
            other.y < one.y + one.height,
        );
      assert.equal(over?.box.label, undefined, `${one.box.label} in ${path}`);
    }
    // The layout only comes near the shape of 2 that was asked for, since columns are cut between
    // whole boxes; the bounds are wide for that reason.
    const shape = layout.width / layout.height;
    assert.ok(shape > 1 && shape < 8, `${path} is ${shape} times as wide as high`);
  }
  const { boxes, frame } = layoutOf(shownPlace(map, { path: 'src' }), 2, 48);
  const [web, shop, bank] = ['box:web', 'group:shop', 'box:bank'].map((id) => boxes.get(id));
  assert.ok(web && shop && bank && frame);
  // bank is only used and uses nothing, so it goes to the right of the frame; an outside box with
  // more links out than in would go to the left.
  assert.ok(web.x + web.width < shop.x && frame.x + frame.width < bank.x);
});

test('a link never runs behind a box that it has nothing to do with', () => {
  const names = ['a', 'b', 'c', 'd'];
  const boxes = names.map((name) => ({ name }));
  // A chain a to b to c to d gives each box a column of its own, and the added link from a to d
  // then has to pass both b and c.
  const steps = names.slice(1).map((to, at) => ({ from: names[at] ?? '', to }));
  const place = shownPlace(
    { data: { maps: { src: { boxes, links: [...steps, { from: 'a', to: 'd' }] } } } },
    { path: 'src' },
  );
  const layout = layoutOf(place, 2, 48);
  const { path = '' } = wayOf(layout, place.links[3] ?? { from: '', to: '' }) ?? {};
  // Takes each pair of numbers, x and y, out of the path's text.
  const points = [...path.matchAll(/[-\d.]+ [-\d.]+/g)].map(([point]) => point.split(' ').map(Number));
  for (const id of ['box:b', 'box:c']) {
    const box = layout.boxes.get(id);
    assert.ok(box);
    const passes = points.filter(([x = 0]) => x >= box.x && x <= box.x + box.width);
    // Without this, a way that is missing or has no point in the box's column would pass, because
    // `every` is true for an empty list.
    assert.ok(passes.length > 0);
    assert.ok(passes.every(([, y = 0]) => y < box.y || y > box.y + box.height));
  }
});
