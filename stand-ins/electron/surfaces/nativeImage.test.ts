import assert from 'node:assert/strict';
import { test } from 'node:test';
import { nativeImage } from './nativeImage.ts';

/** A picture of even areas, as screens show. */
function painted(width: number, height: number) {
  const data = Buffer.alloc(width * height * 4, 255);
  for (let at = 0; at < width * height; at++) {
    const left = at % width < width / 2;
    data.set(left ? [200, 40, 20, 255] : [10, 180, 240, 255], at * 4);
  }
  return nativeImage.createFromBitmap(data, { width, height });
}

function assertNear(actual: Buffer, expected: Buffer, tolerance: number) {
  assert.equal(actual.length, expected.length);
  for (const [at, value] of actual.entries()) {
    assert.ok(Math.abs(value - expected[at]!) <= tolerance, `byte ${at}: ${value} is not near ${expected[at]}`);
  }
}

const pixel = (image: { toBitmap(): Buffer }, at: number) => [...image.toBitmap().subarray(at * 4, at * 4 + 4)];

test('PNG keeps every pixel, transparency included', () => {
  const data = Buffer.from(Array.from({ length: 7 * 5 * 4 }, (_, at) => (at * 37) % 256));
  const image = nativeImage.createFromBitmap(data, { width: 7, height: 5 });
  const again = nativeImage.createFromBuffer(image.toPNG());
  assert.deepEqual(again.getSize(), { width: 7, height: 5 });
  assert.deepEqual(again.toBitmap(), data);
  const url = image.toDataURL();
  assert.deepEqual(Buffer.from(url.replace('data:image/png;base64,', ''), 'base64'), image.toPNG());
});

test('PNG pictures of other programs are read: interlaced with a palette, and 16-bit grey', () => {
  const palette = nativeImage.createFromBuffer(
    Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFAgMAAAGHBv7gAAAADFBMVEX/AAAA/wAAAP8JCAei0mLAAAAABHRSTlP///+ArZIq1AAAABpJREFUeNpjYACDBiDsYChguADEOQ4Mxw4AACuYBWsGOpRZAAAAAElFTkSuQmCC',
      'base64',
    ),
  );
  const colours = [
    [0, 0, 255, 255],
    [0, 255, 0, 255],
    [255, 0, 0, 255],
    [7, 8, 9, 128],
  ];
  for (let at = 0; at < 25; at++) assert.deepEqual(pixel(palette, at), colours[((at % 5) + Math.floor(at / 5)) % 4]);

  const grey = nativeImage.createFromBuffer(
    Buffer.from(
      'iVBORw0KGgoAAAANSUhEUgAAAAMAAAACEAAAAADoj+WFAAAAAnRSTlMSNC/TSV4AAAAWSURBVHjaY2BgEDL5/5+lgWESo7ApABmNA6SLAtMJAAAAAElFTkSuQmCC',
      'base64',
    ),
  );
  const levels = [0, 0x12, 0xff, 0x80, 0x12, 0x12];
  const alphas = [255, 0, 255, 255, 255, 0];
  for (let at = 0; at < 6; at++) {
    assert.deepEqual(pixel(grey, at), [levels[at], levels[at], levels[at], alphas[at]]);
  }
});

test('JPEG comes back nearly the same, also when the size is no multiple of a block', () => {
  const image = painted(30, 19);
  const fine = image.toJPEG(95);
  assertNear(nativeImage.createFromBuffer(fine).toBitmap(), image.toBitmap(), 6);
  assert.ok(image.toJPEG(20).length < fine.length);
});

test('a JPEG with colours at half resolution, as browsers write it, is read', () => {
  const image = nativeImage.createFromBuffer(
    Buffer.from(
      '/9j/2wBDAAoHBwgHBgoICAgLCgoLDhgQDg0NDh0VFhEYIx8lJCIfIiEmKzcvJik0KSEiMEExNDk7Pj4+JS5ESUM8SDc9Pjv/2wBDAQoLCw4NDhwQEBw7KCIoOzs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozs7Ozv/wAARCAASABQDASIAAhEBAxEB/8QAFgABAQEAAAAAAAAAAAAAAAAAAAMG/8QAFxABAQEBAAAAAAAAAAAAAAAAAAESUf/EABYBAQEBAAAAAAAAAAAAAAAAAAAFBv/EABsRAAIBBQAAAAAAAAAAAAAAAAABAxUWUlOR/9oADAMBAAIRAxEAPwDNi2ZyGZyKtEkzRUuaHW+oiLZnIFEkzQuaHW+oANOYkAAP/9k=',
      'base64',
    ),
  );
  assert.deepEqual(image.getSize(), { width: 20, height: 18 });
  assertNear(Buffer.from(pixel(image, 0)), Buffer.from([0x40, 0x20, 0xc0, 255]), 12);
  assertNear(Buffer.from(pixel(image, 20 * 18 - 1)), Buffer.from([0xe0, 0x60, 0x20, 255]), 12);
});

test('bytes that hold no whole picture give an empty image', () => {
  const png = painted(30, 19).toPNG();
  const jpeg = painted(30, 19).toJPEG(80);
  const damaged = Buffer.from(png);
  damaged[60]! ^= 1;
  for (const bytes of [Buffer.alloc(0), Buffer.from('text'), png.subarray(0, 80), damaged, jpeg.subarray(0, -40)]) {
    const image = nativeImage.createFromBuffer(bytes);
    assert.equal(image.isEmpty(), true);
    assert.deepEqual(image.getSize(), { width: 0, height: 0 });
    assert.equal(image.toJPEG(80).length, 0);
  }
});

test('resizing keeps the proportions and the colours of areas; cropping stays inside the picture', () => {
  const image = painted(200, 100);
  const small = image.resize({ width: 50 });
  assert.deepEqual(small.getSize(), { width: 50, height: 25 });
  assert.deepEqual(pixel(small, 0), [200, 40, 20, 255]);
  assert.deepEqual(pixel(small, 49), [10, 180, 240, 255]);
  assert.deepEqual(image.resize({ height: 200 }).getSize(), { width: 400, height: 200 });

  const part = image.crop({ x: 95, y: 90, width: 200, height: 200 });
  assert.deepEqual(part.getSize(), { width: 105, height: 10 });
  assert.deepEqual([pixel(part, 4), pixel(part, 5)], [pixel(image, 0), pixel(image, 199)]);
  assert.equal(image.crop({ x: 200, y: 0, width: 5, height: 5 }).isEmpty(), true);
});
