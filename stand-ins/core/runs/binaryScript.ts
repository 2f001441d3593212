/** A run of the agent kernel that looks into a program, of which Core keeps the part for one kind of computer. */
import { createHash } from 'node:crypto';
import {
  ASSISTANT_BINARY_ATTACHMENT_KIND,
  ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE,
} from '../../../core-contracts/attachments/binary.ts';
import { KERNEL_BINARY_INSPECT_TOOL } from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import { call } from './kernelScript.ts';
import { KERNEL, opening, reply, type Script } from './script.ts';

const LIBRARIES = ['/usr/lib/libSystem.B.dylib', '@rpath/Water.framework/Versions/A/Water'];
const ENTITLEMENTS = ['com.apple.security.app-sandbox', 'com.apple.security.network.client'];
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

export const binary: Script = function* (turn) {
  const say = (en: string, zh: string) => (turn.chinese ? zh : en);
  const program = Buffer.from('\xca\xfe\xba\xbe two programs in one file', 'latin1');
  const slice = program.subarray(4);
  const attachmentId = turn.id('assistant_attachment', 'sprinkler');
  const part = { arch: 'arm64', sourceSha256: sha256(program), sourceBytes: program.length };
  const fact = {
    v: 1,
    state: 'ok',
    architectures: ['x86_64', 'arm64'],
    reasonCode: null,
    message: null,
    reportPath: null,
    file: { name: 'sprinkler', sha256: sha256(program), bytes: program.length, kind: 'fat' },
    signature: {
      identifier: 'com.example.sprinkler',
      teamId: 'EXAMPLE123',
      authority: ['Developer ID: Example Gardens'],
      hardenedRuntime: true,
      notarized: false,
    },
    linkedLibraryCount: LIBRARIES.length,
    entitlementCount: ENTITLEMENTS.length,
    urlHitCount: 1,
  };
  yield* opening(turn, KERNEL);
  yield* call(turn, KERNEL_BINARY_INSPECT_TOOL, {
    title: { en: 'Look into sprinkler', zh: '检查 sprinkler' },
    arguments: { path: 'bin/sprinkler' },
    *meanwhile(toolCallId) {
      const facts = {
        v: 1,
        fact,
        libraries: LIBRARIES,
        rpaths: ['@executable_path/..'],
        entitlementKeys: ENTITLEMENTS,
      };
      yield {
        attaches: {
          attachmentId,
          name: 'sprinkler',
          bytes: slice,
          mime: ASSISTANT_BINARY_ATTACHMENT_MIME_TYPE,
          kind: ASSISTANT_BINARY_ATTACHMENT_KIND,
          binary: { v: 1, runId: turn.runId, toolCallId, part: { kind: 'slice', ...part }, facts },
        },
      };
    },
    result: {
      binary: {
        ...fact,
        attachment: {
          attachmentId,
          contentHash: sha256(slice),
          part: 'slice',
          arch: part.arch,
          bytes: slice.length,
        },
      },
    },
  });
  yield* reply(
    say(
      'It is signed by Example Gardens and runs on both kinds of Mac. Apple has not looked at it.',
      '它由 Example Gardens 签名，两种 Mac 都能运行，但未经 Apple 公证。',
    ),
  );
};
