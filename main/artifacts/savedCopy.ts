/** A file of the assistant's that was saved here. It is the person's since: every use looks at it again. */
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import { digestOfFile } from './landing.ts';

export interface SavedCopy {
  path: string;
  /** Of the file as it was written. */
  digest: string;
}

const missing = (message: string) => new NativeArtifactError('native_artifact_saved_copy_missing', message);
export const missingCopy = () => missing('The saved copy is not on this Mac.');
export const copyGone = () => missing('The saved copy was moved or deleted.');

/** Throws unless it is there, as it was written. */
export async function requireUnchanged({ path, digest }: SavedCopy): Promise<void> {
  const found = await digestOfFile(path);
  if (found === null) throw copyGone();
  if (found === digest) return;
  const message = 'The saved copy was modified since it was saved.';
  throw new NativeArtifactError('native_artifact_saved_copy_changed', message);
}
