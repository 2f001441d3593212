/** A film as an answer, and its music: three seconds of one colour, so small that they stand here whole. */
import { opening, reply, type Script } from './script.ts';
import { melodyWav } from './soundScript.ts';

/** As a WebM file of 32 × 18 pixels, without sound. */
export const colourFilm: Buffer = Buffer.from(
  `
GkXfo59ChoEBQveBAULygQRC84EIQoKEd2VibUKHgQJChYECGFOAZwEAAAAAAAIyEU2bdLpNu4tTq4QVSalmU6yBoU27i1OrhBZU
rmtTrIHGTbuMU6uEElTDZ1OsggEMTbuMU6uEHFO7a1OsggIc7AEAAAAAAABZAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAVSalmoCrXsYMPQkBNgIRM
YXZmV0GETGF2ZkSJiECncAAAAAAAFlSua8GuAQAAAAAAADjXgQFzxYgAAAAAAAAAAZyBACK1nIN1bmSIgQCGhVZfVlA4g4EBI+OD
hB3NZQDgibCBILqBEpqBAhJUw2fRc3POY8CLY8WIAAAAAAAAAAFnyJhFo4dFTkNPREVSRIeLTGF2YyBsaWJ2cHhnyKJFo4hEVVJB
VElPTkSHlDAwOjAwOjAzLjAwMDAwMDAwMAAAH0O2dUC054EAo7yBAACA0AIAnQEqIAASAABHCIWFiIWEiAICAnWqA/gCCCEpnnD+
+2iX/z0zXmD/Jz/9uR/tyP9uR/+2wgCjlYEB9ACxAQABEBAAGAAYWC/0AAhwAKOVgQPoALEBAAEQEAAYABhYL/QACHAAo5WBBdwA
sQEAARAQABgAGFgv9AAIcACjlYEH0ACxAQABEBAAGAAYWC/0AAhwAKOVgQnEALEBAAEQEAAYABhYL/QACHAAHFO7a5G7j7OBALeK
94EB8YIBYvCBAw==
`,
  'base64',
);

export const film: Script = function* (turn) {
  const version = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
  const title = turn.chinese ? '一种颜色' : 'One colour';
  yield* opening(turn);
  yield { pauseMs: 300 };
  yield {
    commits: {
      ...version,
      title,
      artifactKind: 'video',
      files: [
        { filePath: 'colour.webm', mimeType: 'video/webm', content: colourFilm.toString('latin1') },
        { filePath: 'music.wav', mimeType: 'audio/wav', content: melodyWav().toString('latin1') },
      ],
    },
  };
  yield* reply(turn.chinese ? '影片和配乐做好了。' : 'Here is the film, and its music.');
};
