/** What is remembered of updates of the pages over a restart. */
import { isRecord } from '../../shared/reading/read.ts';
import { isBundleId } from './hotManifest.ts';

/** A manifest and its signature as they came, in base64: they are verified anew whenever they count. */
export interface StoredManifest {
  raw: string;
  signature: string;
}

export interface StoredHotState {
  /** The highest version ever taken. It never goes back, so that no older update can be passed off as a new one. */
  readonly highWater: number;
  /** What the window runs; null for the pages that came with the application. */
  readonly active: string | null;
  /** What it ran before. */
  readonly lastGood: string | null;
  /** Waits for a moment at which nobody would notice. */
  readonly pending: string | null;
  /** Never tried again. */
  readonly bad: readonly string[];
  readonly bundles: Readonly<Record<string, StoredManifest>>;
  /** Is being tried: its pages have not said yet that they work. */
  readonly trial: string | null;
}

export const NO_HOT_STATE: StoredHotState = {
  highWater: 0,
  active: null,
  lastGood: null,
  pending: null,
  bad: [],
  bundles: {},
  trial: null,
};

const HOT_STATE_MAX_BYTES = 2 * 1024 * 1024;
const MAX_BAD = 1024;
/** So many stay when older ones are forgotten. */
const KEPT_BAD = 512;

export function readHotState(text: string): StoredHotState {
  const stored = Buffer.byteLength(text) <= HOT_STATE_MAX_BYTES ? (JSON.parse(text) as unknown) : null;
  if (!isRecord(stored)) throw new Error('invalid_state');
  const { highWater, active, lastGood, pending, trial, bad, bundles } = stored as unknown as StoredHotState;
  const isValid =
    Number.isSafeInteger(highWater) &&
    highWater >= 0 &&
    Array.isArray(bad) &&
    bad.length <= MAX_BAD &&
    isRecord(bundles) &&
    [active, lastGood, pending, trial, ...bad].every(id => id === null || isBundleId(id));
  if (!isValid) throw new Error('invalid_state');
  return { highWater, active, lastGood, pending, trial, bad, bundles };
}

/** Without what nothing leads to any more: else the file would grow until it is refused. */
export function withoutOld(state: StoredHotState): StoredHotState {
  const { active, lastGood, pending, trial, bundles, bad } = state;
  const used = new Set([active, lastGood, pending, trial]);
  return {
    ...state,
    bad: bad.slice(-KEPT_BAD),
    bundles: Object.fromEntries(Object.entries(bundles).filter(([id]) => used.has(id))),
  };
}
