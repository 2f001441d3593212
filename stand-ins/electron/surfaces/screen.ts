import { type DisplaySetting, settings } from './settings.ts';

const getAllDisplays = () => settings.displays.map(displayOf);
const getPrimaryDisplay = () => getAllDisplays()[0]!;
const getCursorScreenPoint = () => ({ ...settings.cursor });

function getDisplayNearestPoint({ x, y }: Electron.Point): Electron.Display {
  const distance = ({ bounds }: Electron.Display) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width - 1)),
      Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height - 1)),
    );
  return getAllDisplays().reduce((best, display) => (distance(display) < distance(best) ? display : best));
}

function getDisplayMatching(area: Electron.Rectangle): Electron.Display {
  const shared = ({ bounds }: Electron.Display) =>
    overlap(bounds.x, bounds.width, area.x, area.width) * overlap(bounds.y, bounds.height, area.y, area.height);
  const best = getAllDisplays().reduce((most, display) => (shared(display) > shared(most) ? display : most));
  if (shared(best) > 0) return best;
  return getDisplayNearestPoint({ x: area.x + area.width / 2, y: area.y + area.height / 2 });
}

const overlap = (a: number, aLength: number, b: number, bLength: number) =>
  Math.max(0, Math.min(a + aLength, b + bLength) - Math.max(a, b));

function displayOf({ id, bounds, workArea = bounds, scaleFactor = 1 }: DisplaySetting): Electron.Display {
  const size = { width: bounds.width, height: bounds.height };
  return {
    id,
    label: `Display ${id}`,
    bounds: { ...bounds },
    size,
    workArea: { ...workArea },
    workAreaSize: { width: workArea.width, height: workArea.height },
    scaleFactor,
    rotation: 0,
    internal: false,
    detected: true,
    monochrome: false,
    colorDepth: 24,
    depthPerComponent: 8,
    colorSpace: '{primaries:BT709, transfer:SRGB, matrix:RGB, range:FULL}',
    displayFrequency: 60,
    accelerometerSupport: 'unknown',
    touchSupport: 'unknown',
    maximumCursorSize: { width: 0, height: 0 },
    nativeOrigin: { x: bounds.x * scaleFactor, y: bounds.y * scaleFactor },
  };
}

export const screen = {
  getPrimaryDisplay,
  getAllDisplays,
  getDisplayNearestPoint,
  getDisplayMatching,
  getCursorScreenPoint,
};
