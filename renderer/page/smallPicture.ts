/** Makes a small picture of a large one in a worker: the page would stand still for seconds while it reads a photo. */
import { createWorkInTurn } from '../../shared/workByKey.ts';

interface Asked {
  picture: Blob;
  side: number;
}

/** Runs in the worker: it uses nothing of this module. */
function makeSmall() {
  // biome-ignore lint/suspicious/noExplicitAny: a worker has no window.
  const scope = globalThis as any;
  scope.onmessage = async ({ data: { picture, side } }: MessageEvent<Asked>) => {
    try {
      const whole = await createImageBitmap(picture);
      const { width, height } = whole;
      // What is small already may also move.
      if (width * height <= 1_000_000) return scope.postMessage(picture);
      // A long strip stays within reason.
      const scale = Math.min(side / Math.min(width, height), (4 * side) / Math.max(width, height));
      const canvas = new OffscreenCanvas(Math.max(1, width * scale), Math.max(1, height * scale));
      const drawing = canvas.getContext('2d')!;
      drawing.imageSmoothingQuality = 'high';
      drawing.drawImage(whole, 0, 0, canvas.width, canvas.height);
      scope.postMessage(await canvas.convertToBlob());
    } catch {
      scope.postMessage(null);
    }
  };
}

let source: string | null = null;
/** A photo takes a second or two. */
const MOST_MS = 20_000;
/** Each needs much memory for a moment, so they are made one after the other. */
const inTurn = createWorkInTurn<'picture'>();

/** Its shorter side gets about `side` pixels. Null when it can't be shown, or nobody wants it any more. */
export function smallPicture(picture: Blob, side: number, isWanted = () => true): Promise<Blob | null> {
  return inTurn('picture', async () => {
    if (!isWanted()) return null;
    source ??= URL.createObjectURL(new Blob([`(${makeSmall})()`], { type: 'text/javascript' }));
    const worker = new Worker(source);
    const answer = Promise.withResolvers<Blob | null>();
    const late = setTimeout(() => answer.resolve(null), MOST_MS);
    worker.onmessage = ({ data }: MessageEvent<Blob | null>) => answer.resolve(data);
    worker.onerror = () => answer.resolve(null);
    worker.postMessage({ picture, side } satisfies Asked);
    try {
      return await answer.promise;
    } finally {
      clearTimeout(late);
      // It also lets go of what the large one took.
      worker.terminate();
    }
  });
}
