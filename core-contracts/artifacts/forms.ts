/** The forms that the records of artifact previews and deliveries share, each with the reason that Core gives. */
import { type Reader, rules } from '../../shared/reading/read.ts';
import { canonical, text } from '../../shared/reading/values.ts';

export const ARTIFACT_PREVIEW_DELIVERY_V1_LIMITS = Object.freeze({
  identifier: 512,
  mimeType: 256,
  path: 4_096,
  renderer: 120,
  allowedMimeTypes: 16,
  allowedOrigins: 8,
  byteLength: 2_000_000,
});
const LIMITS = ARTIFACT_PREVIEW_DELIVERY_V1_LIMITS;

export const artifactIdentity = canonical(512);

const must = (read: Reader<string>, test: (value: string) => boolean, message: string): Reader<string> =>
  rules(read, (value, report) => {
    if (!test(value)) report(message);
  });

const isTrimmed = (value: string) => value === value.trim();
export const canonicalText = (max: number): Reader<string> =>
  must(text(max), isTrimmed, 'Canonical text must not contain surrounding whitespace.');

const isPlain = (value: string) => /^[A-Za-z0-9_.:-]*$/.test(value);
export const identifier = must(
  canonicalText(LIMITS.identifier),
  isPlain,
  'Canonical identifier contains unsupported characters.',
);
export const safeCode = must(
  canonicalText(LIMITS.renderer),
  isPlain,
  'Canonical code contains unsupported characters.',
);

const MIME_TYPE = /^[a-z0-9][a-z0-9!#$&^_.+-]*\/[a-z0-9][a-z0-9!#$&^_.+-]*(?:;\s*charset=utf-8)?$/;
export const mimeType = must(
  canonicalText(LIMITS.mimeType),
  value => MIME_TYPE.test(value),
  'Preview MIME types must be canonical.',
);

/** The whole form leaves no room for a scheme, a backslash, an escape or a control character. */
const RENDERER_PATH = /^\/renderer\/v1\/previews\/(?!\.{1,2}\/)[A-Za-z0-9_.:-]+\/content$/;
export const rendererPath = must(
  canonicalText(LIMITS.path),
  value => RENDERER_PATH.test(value),
  'Renderer references must be opaque Core-relative paths.',
);

const ORIGIN = /^https:\/\/[^/?#@\s]+\/$/;
export const httpsOrigin = must(
  text(512),
  value => ORIGIN.test(value) && !/\.\.|%[0-9a-f]{2}/i.test(value) && URL.canParse(value),
  'Network allowlist entries must be canonical HTTPS origins.',
);

/** A list in ascending order, in which nothing comes twice. */
export const ascending = (items: Reader<string[]>, message: string): Reader<string[]> =>
  rules(items, (list, report) => {
    if (list.some((item, at) => at > 0 && list[at - 1]! >= item)) report(message);
  });

export const isNotEarlier = (time: string, than: string): boolean => Date.parse(time) >= Date.parse(than);
