import { BoundedMap } from '../../../shared/boundedMap.ts';
import { orNull, type Read, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { writtenPictures } from '../../markdown/writtenPictures.ts';
import { openView } from '../../page/openView.ts';

const writtenPicture = record({ id: text(100), name: text() });
export type WrittenPicture = Read<typeof writtenPicture>;
export const writtenPictureOf = orNull(writtenPicture);
export const writtenPictureView = ({ id }: WrittenPicture) => `written:${id}`;

/** Their whole addresses, too long to be kept with their tabs: after a restart they are opened from the message again. */
const addresses = new BoundedMap<string, string>(20);

writtenPictures.open = (name, address) => {
  const [known] = [...addresses].find(([, one]) => one === address) ?? [];
  const id = known ?? crypto.randomUUID();
  addresses.set(id, address);
  openView('writtenPicture', { id, name });
};

export function readWrittenPicture({ id, name }: WrittenPicture) {
  const address = addresses.get(id);
  if (address === undefined) return { success: false as const, code: 'file_not_found' };
  const [, declared = '', base64] = /^data:([^;,]*)[^,]*;base64,(.*)$/is.exec(address) ?? [];
  if (!base64) return { success: false as const, code: 'image_type_unsupported' };
  return { kind: 'inline' as const, base64, label: name, declared: declared || null };
}
