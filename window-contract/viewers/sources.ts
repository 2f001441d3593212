/** What pages may name to the isolated viewers: the parts that pictures, sound and films have in common. */
import { orNull, where } from '../../shared/reading/read.ts';
import { code, count, cut, like, relativePath } from '../../shared/reading/values.ts';

/** The page's own name of the place that it keeps for the view. */
const VIEW_ID = code(160);
export const isViewerId = (value: unknown): value is string => VIEW_ID(value) !== undefined;

/** A file of a version that Core keeps. */
export const artifactFile = {
  artifactId: code(512),
  artifactVersionId: code(512),
  filePath: where(relativePath(1_024), path => !path.includes(':')),
  byteLength: count,
  mimeType: orNull(like(/^[a-z0-9.+-]{1,64}\/[a-z0-9.+-]{1,64}$/)),
};

/** A file in a folder of this computer that belongs to a project. */
export const boundFile = { rootId: code(128), path: relativePath(1_024) };

const INLINE_MAX_BYTES = 32 * 1024 * 1024;
const INLINE_MAX_CHARACTERS = Math.ceil(INLINE_MAX_BYTES / 3) * 4;

/** Bytes that the page holds and may not decode itself. `unnamed` stands for a missing name. */
export const inlineBytes = (unnamed: string) => ({
  base64: like(/^[A-Za-z0-9+/]+={0,2}$/, INLINE_MAX_CHARACTERS),
  label: (value: unknown) =>
    cut(typeof value === 'string' ? value.replace(/[\u0000-\u001f\u007f]/g, '') : '', 200) || unnamed,
  declared: orNull(like(/^[^\u0000-\u001f\u007f]*$/, 200)),
});
