/** What a film of the MP4 kind says of itself. */

const box = (type: string, ...parts: Uint8Array[]) => {
  const head = Buffer.alloc(8);
  const body = Buffer.concat(parts);
  head.writeUInt32BE(body.length + 8);
  head.write(type, 4, 'latin1');
  return Buffer.concat([head, body]);
};

/** One that has a length and a size, and nothing to look at. */
export function emptyFilm({ seconds, width, height }: { seconds: number; width: number; height: number }): Buffer {
  const movie = Buffer.alloc(100);
  movie.writeUInt32BE(1_000, 12);
  movie.writeUInt32BE(seconds * 1_000, 16);
  const track = Buffer.alloc(84);
  // With sixteen bits behind the point.
  track.writeUInt32BE(width * 65_536, 76);
  track.writeUInt32BE(height * 65_536, 80);
  const kind = Buffer.from('isom\0\0\x02\0', 'latin1');
  return Buffer.concat([
    box('ftyp', kind),
    box('moov', box('mvhd', movie), box('trak', box('tkhd', track))),
    box('mdat', Buffer.alloc(4_096)),
  ]);
}

/** Null for a part of a film that does not hold them. */
export function filmFacts(bytes: Buffer) {
  const movie = bytes.indexOf('mvhd', 0, 'latin1');
  const track = bytes.indexOf('tkhd', Math.max(0, movie), 'latin1');
  // The longer form, of films of many hours, is not read here.
  if (movie < 0 || track < 0 || bytes.length < track + 88 || bytes[movie + 4] !== 0 || bytes[track + 4] !== 0)
    return null;
  return {
    durationSec: bytes.readUInt32BE(movie + 20) / Math.max(1, bytes.readUInt32BE(movie + 16)),
    width: bytes.readUInt16BE(track + 80),
    height: bytes.readUInt16BE(track + 84),
  };
}
