import { BANNER, type PlayedDesktop } from './desktop.ts';
import { glyphOf } from './font.ts';
import { type Element, isText, type Rect, type Window } from './parts.ts';

/** Blue, green, red, alpha; rows from the top. */
export interface Picture {
  width: number;
  height: number;
  data: Uint8Array;
}

type Colour = number;
const rgb = (colour: number): Colour =>
  new Uint32Array(new Uint8Array([colour & 255, (colour >> 8) & 255, colour >> 16, 255]).buffer)[0]!;
const WALL = rgb(0x4d7c8a);
const BAR = rgb(0xe8ecef);
const WINDOW = rgb(0xf7f7f5);
const TITLE = rgb(0xd5dadd);
const FIELD = rgb(0xffffff);
const LINE = rgb(0x9aa3a8);
const FOCUS = rgb(0x2a7de1);
const INK = rgb(0x1c2226);
const PALE = rgb(0x6b757b);
const BUTTON = rgb(0xdfe7f5);

/** A letter is five dots wide and seven high, with one between two letters. */
const DOT = 1.75;
export const LETTER_WIDTH = 6 * DOT;
const LINE_HEIGHT = 20;

/** A window of the application itself, as its pages look. */
export interface OwnPicture {
  frame: Rect;
  picture: Picture;
  /** Lies over all apps, whichever is in front. */
  isOnTop: boolean;
}

/** Draws a part of the desktop into so many pixels. */
export function drawDesktop(
  desktop: PlayedDesktop,
  area: Rect,
  { width, height }: Pick<Picture, 'width' | 'height'>,
  own: readonly OwnPicture[] = [],
): Picture {
  const brush = brushOn(area, width, height);
  brush.fill(area, WALL);
  const drawOwn = (those: (one: OwnPicture) => boolean) => {
    for (const { frame, picture } of own.filter(those)) brush.lay(picture, frame);
  };
  if (desktop.front) drawOwn(({ isOnTop }) => !isOnTop);
  for (const { app, window } of desktop.windows()) {
    drawWindow(brush, window, desktop.focused, desktop.front === app && app.windows.at(-1) === window);
  }
  if (!desktop.front) drawOwn(({ isOnTop }) => !isOnTop);
  const primary = desktop.displays[0]!.bounds;
  const shown = desktop.front?.name ?? desktop.own.name;
  brush.fill({ ...primary, height: 26 }, BAR);
  brush.write(
    `${shown}    ${(desktop.front?.menus ?? []).map(({ title }) => title).join('   ')}`,
    primary.x + 14,
    7,
    INK,
  );
  if (desktop.notification) {
    brush.box(BANNER, FIELD, LINE);
    brush.write(desktop.notification.title, BANNER.x + 14, BANNER.y + 14, INK);
    brush.write(desktop.notification.body, BANNER.x + 14, BANNER.y + 40, PALE);
  }
  drawOwn(({ isOnTop }) => isOnTop);
  return brush.picture;
}

/** The window alone, as if nothing covered it. */
export function drawOneWindow(desktop: PlayedDesktop, window: Window, scale: number): Picture {
  const { width, height } = window.frame;
  const brush = brushOn(window.frame, width * scale, height * scale);
  drawWindow(brush, window, desktop.focused, true);
  return brush.picture;
}

function drawWindow(brush: Brush, window: Window, focused: Element | null, isFront: boolean) {
  const { x, y, width } = window.frame;
  brush.box(window.frame, WINDOW, LINE);
  brush.fill({ x: x + 1, y: y + 1, width: width - 2, height: 28 }, isFront ? TITLE : BAR);
  brush.write(window.title, x + 14, y + 9, isFront ? INK : PALE);
  for (const element of window.elements) drawElement(brush, window, element, element === focused);
  if (!window.dialog) return;
  const sheet = { x: x + 40, y: y + 29, width: width - 80, height: 120 };
  brush.box(sheet, FIELD, FOCUS);
  brush.write('Open a file in', sheet.x + 16, sheet.y + 16, INK);
  brush.write(window.dialog.folder, sheet.x + 16, sheet.y + 44, FOCUS);
}

function drawElement(brush: Brush, window: Window, element: Element, isFocused: boolean) {
  const { frame, title, role } = element;
  const value = role === 'AXSecureTextField' ? '*'.repeat(element.value?.length ?? 0) : (element.value ?? '');
  const place = { ...frame, x: window.frame.x + frame.x, y: window.frame.y + frame.y };
  if (role === 'AXStaticText') return brush.write(value, place.x, place.y + 3, INK);
  if (role === 'AXButton') {
    brush.box(place, BUTTON, LINE);
    return brush.write(
      title,
      place.x + (place.width - title.length * LETTER_WIDTH) / 2,
      place.y + place.height / 2 - 6,
      INK,
    );
  }
  if (role === 'AXCheckBox') {
    const box = { x: place.x, y: place.y + 5, width: 18, height: 18 };
    brush.box(box, value === '1' ? FOCUS : FIELD, LINE);
    return brush.write(title, place.x + 30, place.y + 8, INK);
  }
  if (isText(element) && role !== 'AXTextArea') brush.write(title, place.x, place.y - 16, PALE);
  brush.box(place, FIELD, isFocused ? FOCUS : LINE);
  const perLine = Math.floor((place.width - 20) / LETTER_WIDTH);
  const lines = value.split('\n').flatMap(line => line.match(new RegExp(`.{1,${perLine}}`, 'gu')) ?? ['']);
  const shown = lines.slice(-Math.max(1, Math.floor((place.height - 12) / LINE_HEIGHT)));
  for (const [at, line] of shown.entries()) brush.write(line, place.x + 10, place.y + 10 + at * LINE_HEIGHT, INK);
}

type Brush = ReturnType<typeof brushOn>;

function brushOn(area: Rect, width: number, height: number) {
  const data = new Uint8Array(width * height * 4);
  const pixels = new Uint32Array(data.buffer);
  const [across, down] = [width / area.width, height / area.height];

  function fill(rect: Rect, colour: Colour) {
    const left = Math.max(0, Math.round((rect.x - area.x) * across));
    const top = Math.max(0, Math.round((rect.y - area.y) * down));
    const right = Math.min(width, Math.round((rect.x + rect.width - area.x) * across));
    const bottom = Math.min(height, Math.round((rect.y + rect.height - area.y) * down));
    if (right > left) for (let y = top; y < bottom; y++) pixels.fill(colour, y * width + left, y * width + right);
  }

  return {
    picture: { width, height, data } satisfies Picture,
    fill,
    box(rect: Rect, colour: Colour, edge: Colour) {
      fill(rect, edge);
      fill({ x: rect.x + 1, y: rect.y + 1, width: rect.width - 2, height: rect.height - 2 }, colour);
    },
    /** Nearest pixels serve: most pictures come in the size of their place. */
    lay(picture: Picture, frame: Rect) {
      const from = new Uint32Array(picture.data.slice().buffer);
      const left = Math.round((frame.x - area.x) * across);
      const top = Math.round((frame.y - area.y) * down);
      const wide = Math.round(frame.width * across);
      const high = Math.round(frame.height * down);
      for (let y = Math.max(0, -top); y < high && top + y < height; y++) {
        const row = Math.floor((y * picture.height) / high) * picture.width;
        for (let x = Math.max(0, -left); x < wide && left + x < width; x++) {
          const at = row + Math.floor((x * picture.width) / wide);
          const opaque = picture.data[at * 4 + 3]!;
          const to = (top + y) * width + left + x;
          if (opaque === 255) pixels[to] = from[at]!;
          else if (opaque > 0) {
            for (let part = 0; part < 3; part++) {
              const [over, under] = [picture.data[at * 4 + part]!, data[to * 4 + part]!];
              data[to * 4 + part] = Math.round((over * opaque + under * (255 - opaque)) / 255);
            }
          }
        }
      }
    },
    write(text: string, x: number, y: number, colour: Colour) {
      for (const [at, character] of [...text].entries()) {
        for (const [column, bits] of glyphOf(character).entries()) {
          for (let row = 0; row < 8; row++) {
            if (!((bits >> row) & 1)) continue;
            fill({ x: x + at * LETTER_WIDTH + column * DOT, y: y + row * DOT, width: DOT, height: DOT }, colour);
          }
        }
      }
    },
  };
}
