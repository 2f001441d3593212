import assert from 'node:assert/strict';
import { test } from 'node:test';
import { declaredImageType, sniffIsolatedImage } from './imageSniff.ts';

const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map(part => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part))));
const u32 = (value: number) => [value >>> 24, (value >>> 16) & 255, (value >>> 8) & 255, value & 255];
const png = (width: number, height: number) => bytes([0x89], 'PNG\r\n\x1a\n', u32(13), 'IHDR', u32(width), u32(height));
const START = [0xff, 0xd8];
const frame = [0xff, 0xc0, 0, 8, 8, 0, 60, 0, 80, 1];
const webp = (chunk: string, ...body: number[]) =>
  bytes('RIFF', [100, 0, 0, 0], `WEBP${chunk}`, [0, 0, 0, 0], body, new Array(12).fill(0)).subarray(0, 30);

const told = (given: Uint8Array, declared?: string) => {
  const answer = sniffIsolatedImage(given, declared);
  return answer.ok ? `${answer.mimeType} ${answer.width}x${answer.height}` : answer.code;
};

/** How a photo was held. */
const facts = (orientation: number, order: 'II' | 'MM') => {
  const u16 = (value: number) => (order === 'II' ? [value, 0] : [0, value]);
  const long = (value: number) => (order === 'II' ? [value, 0, 0, 0] : [0, 0, 0, value]);
  const tag = order === 'II' ? [0x12, 1] : [1, 0x12];
  const entry = [...tag, ...u16(3), ...long(1), ...u16(orientation), 0, 0];
  return [...bytes(order, u16(42), long(8), u16(1), entry, [0, 0, 0, 0])];
};
const held = (orientation: number, order: 'II' | 'MM') =>
  bytes(START, [0xff, 0xe1, 0, 34], 'Exif\0\0', facts(orientation, order), frame);
const heldPng = (...chunks: (string | number[])[]) =>
  bytes([...png(80, 60)], [8, 2, 0, 0, 0], u32(0), ...chunks, u32(26), 'eXIf', facts(6, 'MM'), u32(0));

test('only bytes of the four kinds are pictures, whatever they are called', () => {
  const cases: [Uint8Array, string][] = [
    [bytes(), 'image_empty'],
    [bytes('BM and so on'), 'image_type_unsupported'],
    [bytes('\xef\xbb\xbf\n\n<!doctype html>'), 'image_html_refused'],
    [bytes('<p>words <svg >'), 'image_svg_refused'],
    [bytes('<?xml version="1.0"?><html >'), 'image_html_refused'],
    [bytes('<?xml version="1.0"?>'), 'image_svg_refused'],
    [bytes('<anything'), 'image_html_refused'],
    [bytes(' '.repeat(1_023), '<'), 'image_html_refused'],
    [bytes(' '.repeat(1_024), '<svg>'), 'image_type_unsupported'],
    [png(6_324, 6_324), 'image/png 6324x6324'],
    [png(6_325, 6_325), 'image_dimensions_too_large'],
    [png(16_385, 10), 'image_dimensions_too_large'],
    [png(2 ** 31, 1), 'image_dimensions_too_large'],
    [png(0, 10), 'image_header_invalid'],
    [png(10, 10).subarray(0, 23), 'image_header_invalid'],
    [bytes('GIF89a', [4, 1, 2, 0]), 'image/gif 260x2'],
    [bytes('GIF89a', [4, 1, 2]), 'image_header_invalid'],
    [bytes(START, [0xff, 0xe1, 0, 4, 9, 9, 0xff, 0xff], frame, [0, 0]), 'image/jpeg 80x60'],
    [held(1, 'II'), 'image/jpeg 80x60'],
    [held(6, 'II'), 'image/jpeg 60x80'],
    [held(8, 'MM'), 'image/jpeg 60x80'],
    [held(3, 'MM'), 'image/jpeg 80x60'],
    [heldPng(u32(4), 'gAMA', u32(1), u32(0)), 'image/png 60x80'],
    [heldPng(u32(0), 'IDAT', u32(0)), 'image/png 80x60'],
    [heldPng(u32(2 ** 31), 'gAMA'), 'image/png 80x60'],
    [bytes(START, [0xff, 0xe1, 0, 16], 'Exif\0\0II', [42, 0, 255, 255, 255, 255], frame), 'image/jpeg 80x60'],
    [bytes(START, [0xff, 0xc0, 0, 11, 8, 0, 2, 1, 0, 3, 0, 0, 0]), 'image/jpeg 256x2'],
    [bytes(START, [0xff, 0xda, 0, 2], frame), 'image_header_invalid'],
    [bytes(START, [0xff, 0xe0, 0, 1], frame), 'image_header_invalid'],
    [bytes([0x89], 'PNG', frame), 'image_type_unsupported'],
    [bytes(START, [0xff, 0xe1, 0xff, 0xff], frame), 'image_header_invalid'],
    [bytes(START, new Array(100).fill(0xff)), 'image_header_invalid'],
    [webp('VP8 ', 0, 0, 0, 0x9d, 1, 0x2a, 80, 0x40, 60, 0xc0), 'image/webp 80x60'],
    [webp('VP8 ', 0, 0, 0, 0, 1, 0x2a, 80, 0, 60, 0), 'image_header_invalid'],
    [webp('VP8L', 0x2f, 79, 0xc0, 0x0e, 0), 'image/webp 80x60'],
    [webp('VP8X', 0, 0, 0, 0, 0, 0x40, 0, 99, 0, 0), 'image_dimensions_too_large'],
    [webp('ICCP'), 'image_header_invalid'],
  ];
  for (const [given, expected] of cases)
    assert.equal(told(given, 'holiday.png'), expected, Buffer.from(given).toString('latin1'));
  assert.equal(told(new Uint8Array(32 * 1024 * 1024 + 1)), 'image_too_large');
});

test('what it was said to be is only reported', () => {
  const cases: [string | null, string | null][] = [
    [null, null],
    ['Photo', null],
    ['a/b/photo.JFIF', 'image/jpeg'],
    ['image/pjpeg; charset=x', 'image/jpeg'],
    ['application/octet-stream', null],
    ['drawing.svgz', 'svg'],
    ['image/holiday.png', 'other'],
    ['x/image/holiday.png', 'image/png'],
    ['a.constructor', null],
    ['photo.bmp', 'other'],
  ];
  for (const [declared, expected] of cases) assert.equal(declaredImageType(declared), expected, String(declared));
  const answer = sniffIsolatedImage(png(1, 1), 'photo.jpg');
  assert.equal(answer.ok && answer.declaredMismatch, 'image/jpeg');
});
