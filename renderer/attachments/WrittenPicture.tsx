import type { ViewProps } from '../page/slots.ts';
import { PictureFrame } from '../viewers/PictureFrame.tsx';
import { readWrittenPicture, writtenPictureOf, writtenPictureView } from './state/writtenPictures.ts';

/** A picture whose bytes stand in a message, beside its chat. */
export default function WrittenPicture({ of }: ViewProps) {
  const picture = writtenPictureOf(of);
  if (!picture) return null;
  const source = async () => readWrittenPicture(picture);
  return <PictureFrame viewId={writtenPictureView(picture)} title={picture.name} source={source} />;
}
