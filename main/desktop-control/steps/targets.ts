/** Where on the screen a step acts. */
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { recordOf } from '../companion/answers.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import { DESKTOP_AX_REF } from '../screen/desktopAxTree.ts';
import type { DesktopControlPlatform } from '../screen/desktopControlPlatform.ts';

export const MAX_COORDINATE = 65_535;
const MAX_REF = 512;

export interface PointTarget {
  /** In the points of the whole desktop. */
  globalX: number;
  globalY: number;
  displayId?: number;
  /** As Core confirmed it: seen from its display. */
  evidence: JsonRecord & { x: number; y: number };
}
export interface ElementTarget {
  ref: string;
  /** The companion can act on the element itself. */
  axUsable: boolean;
  fallback: PointTarget | null;
}

/** The display that a step names; undefined when it leaves that open. */
export const displayIdOf = ({ displayId }: JsonRecord): number | undefined =>
  Number.isInteger(displayId) ? (displayId as number) : undefined;

const invalid = (message: string) => new DesktopControlError('desktop_control_params_invalid', message);
export const elementUnsupported = () =>
  new DesktopControlError(
    'desktop_target_element_unsupported',
    'Element targets need the accessibility tree, which this desktop cannot read yet.',
  );

export function pointTarget(platform: DesktopControlPlatform, target: unknown): PointTarget {
  const { kind, x, y, ...rest } = recordOf(target);
  if (kind === 'element') throw elementUnsupported();
  const isFine = (side: unknown): side is number =>
    Number.isInteger(side) && (side as number) >= 0 && (side as number) <= MAX_COORDINATE;
  if (kind !== 'point' || !isFine(x) || !isFine(y)) throw invalid('The target point is invalid.');
  const displayId = displayIdOf(rest);
  const display = platform.display(displayId);
  if (!display) throw new DesktopControlError('desktop_display_not_found', 'The target display is not connected.');
  if (x >= display.width || y >= display.height) {
    throw new DesktopControlError('desktop_target_out_of_bounds', 'The target point is outside the display.');
  }
  const shown = displayId === undefined ? {} : { displayId };
  return {
    globalX: display.originX + x,
    globalY: display.originY + y,
    ...shown,
    evidence: { kind: 'point', x, y, ...shown },
  };
}

/** Null for a target of another kind. */
export function elementTarget(platform: DesktopControlPlatform, target: unknown): ElementTarget | null {
  const { kind, elementRef: ref, fallback } = recordOf(target);
  if (kind !== 'element') return null;
  if (typeof ref !== 'string' || ref === '' || ref.length > MAX_REF) {
    throw invalid('The element reference is invalid.');
  }
  // The second part is the process that shows the element.
  if (platform.isSelfApp({ pid: Number(ref.split(':')[1]) || null, bundleId: null, name: null })) {
    throw new DesktopControlError('desktop_target_app_not_frontmost', 'VeskBrell itself is not operated.');
  }
  return {
    ref,
    axUsable: platform.input.supports('ax-elements') && DESKTOP_AX_REF.test(ref),
    fallback: isRecord(fallback) ? pointTarget(platform, { ...fallback, kind: 'point' }) : null,
  };
}

/** Where the pointer goes for what cannot be done to an element itself. */
export function placeOf(platform: DesktopControlPlatform, target: unknown): PointTarget {
  const element = elementTarget(platform, target);
  if (!element) return pointTarget(platform, target);
  if (!element.fallback) throw elementUnsupported();
  return element.fallback;
}
