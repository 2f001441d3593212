import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type WindowChannel, type WindowChannels, windowChannels } from '../channels.ts';
import type { Answer, RequestRow } from './request.ts';
import { TERMINAL_COMMAND_INVALID } from './terminal.ts';

type IsPlain<Value> = [Extract<Value, string | number | boolean>] extends [never]
  ? false
  : [Extract<Value, object>] extends [never]
    ? true
    : false;
/** Requests whose failure would be taken for a yes, or for a word. */
type WithoutRoomForFailure = {
  [C in WindowChannel]: WindowChannels[C] extends { readonly rejects: true }
    ? never
    : IsPlain<Answer<WindowChannels[C]>> extends true
      ? C
      : never;
}[WindowChannel];
/** Does not compile while there is one: make it a `rejectingRequest`. */
export const everyFailureIsHeard: [WithoutRoomForFailure] extends [never] ? true : WithoutRoomForFailure = true;

test('a request reaches its handler with arguments of its own kind, or not at all', () => {
  const invalid = (code: string, error = code) => ({ success: false, error, code });
  const consent = {
    attachmentId: `assistant_attachment_${'a'.repeat(32)}`,
    body: {
      contentHash: 'b'.repeat(64),
      conversationId: 'c',
      decision: 'granted',
      scope: 'document',
      provider: 'core_pdf_parser',
      purpose: 'attachment_parse',
    },
  };
  const upload = { uploadKey: 'k', conversationId: 'c', fileName: 'a.pdf', mimeType: '', stream: { size: 9 } };
  const video = {
    path: '/film.mp4',
    attachmentId: `assistant_attachment_${'a'.repeat(32)}`,
    contentHash: 'b'.repeat(64),
  };
  const version = { artifactId: 'a', artifactVersionId: 'v' };
  const placed = { projectId: 'p', command: 'ls', cwd: '' };
  // As much as Core takes.
  const spoken = { mimeType: 'audio/webm', contentBase64: 'QUJD'.repeat(3_495_254), idempotencyKey: 'k' };
  const cases: [WindowChannel, sent: unknown[], given: object | false | undefined][] = [
    // Null means all conversations, which nobody may get by mistake.
    ['chat:cancel', [null, 'stop'], [null, 'stop']],
    ['chat:cancel', [{ id: 'c' }, 'stop'], undefined],
    ['chat:cancel', [], undefined],
    ['chat:send', ['Hello', 'c'], ['Hello', 'c', undefined, undefined]],
    ['chat:send', ['Hello', 'c', { name: 'a file' }], undefined],
    ['run:get', ['r', 'more'], ['r']],
    ['run:get', ['r'.repeat(513)], [null]],
    ['app:saveSettings', [{ theme: 'dark', autoLaunch: 'yes', userToken: 't' }], [{ theme: 'dark' }]],
    ['auth:openBillingPortal', [], ['manage']],
    ['conversation:updateMetadata', ['c', ['title']], undefined],
    ['preview:desktopLaunch', [{ ...version, bounds: {}, seamless: true }], [{ ...version, seamless: true }]],
    [
      'preview:desktopLaunch',
      [{ artifactId: 'a' }],
      invalid('desktop_preview_request_invalid', 'Artifact preview reference is invalid.'),
    ],
    ['preview:desktopClose', [{ mode: 'artifact' }], [null]],
    ['preview:desktopDraftClose', [{ mode: 'artifact', ...version }], [null]],
    ['documentAttachment:cloudParseConsent', [consent], [consent]],
    [
      'documentAttachment:cloudParseConsent',
      [{ ...consent, body: { ...consent.body, more: 1 } }],
      invalid('cloud_parse_consent_invalid'),
    ],
    [
      'documentAttachment:withdrawConversationCloudParseConsent',
      [{ conversationId: '..' }],
      invalid('cloud_parse_withdraw_invalid'),
    ],
    ['documentAttachment:dataHandling', [' c '], ['c']],
    ['deviceLocal:availability', ['..'], [null]],
    [
      'deviceLocal:attach',
      [{ conversationId: 'c', source: 'paste', paths: ['', ...Array(20).fill('a')] }],
      [{ conversationId: 'c', source: 'paste', paths: Array(16).fill('a'), projectId: null }],
    ],
    [
      'attachment:upload',
      [{ ...upload, path: null }],
      {
        success: false,
        error: {
          code: 'assistant_attachment_request_invalid',
          message: 'The upload request is incomplete.',
          retryable: false,
        },
      },
    ],
    ['attachment:upload', [upload], [upload]],
    ['attachment:probeVideo', [{ path: '', attachmentId: 'a' }], [{ path: '' }]],
    ['attachment:probeVideo', [{ ...video, path: 'film.mp4' }], { ok: false, code: 'video_probe_request_invalid' }],
    ['attachment:probeVideo', [video], [video]],
    ['attachment:reveal', [{ path: 'file:///a' }], invalid('attachment_reveal_path_invalid')],
    [
      'attachment:folderFiles',
      [{ folder: '/a', relativePaths: ['b', 1] }],
      [{ folder: '/a', relativePaths: ['b', ''], maxFileBytes: 0 }],
    ],
    ['inAppBrowser:openTab', [{ url: 'a.example', background: 1 }], [{ url: 'a.example' }]],
    ['inAppBrowser:group', ['task:c', { kind: 'recolor', color: 'gold' }], false],
    ['inAppBrowser:group', ['task:c', { kind: 'collapse' }], ['task:c', { kind: 'collapse', collapsed: false }]],
    ['inAppBrowser:handoff', [null], { ok: false, code: 'browser_tab_not_found' }],
    ['inAppBrowser:setSettings', [{ persistSession: 1, searchEngine: 'toString' }], [{}]],
    ['inAppBrowser:control', [{ action: 'stop', tabId: 'a b' }], { ok: false, code: 'browser_control_invalid' }],
    ['permissions:updateOnboarding', [{ completed: 1, readyKeys: ['screen', 'x'] }], [{ readyKeys: ['screen'] }]],
    ['routines:update', ['r', { enabled: true, state: 'x', name: '' }], ['r', { enabled: true, name: '' }]],
    [
      'permissionAuto:request',
      ['/v1/a', { method: 'PUT', body: null, more: 1 }],
      ['/v1/a', { method: 'PUT', body: null }],
    ],
    ['localTerminal:viewBounds', [{ x: 0, y: Number.NaN, width: 1, height: 1 }], [null]],
    ['localTerminal:resize', ['t', { cols: '80', rows: 24 }], ['t', { rows: 24 }]],
    ['speech:transcribe', [{ attachmentId: 'a' }], { success: false, code: 'speech_request_invalid' }],
    [
      'artifactNative:prepare',
      [{ ...version, action: 'save_as', destinationToken: 5 }],
      [{ ...version, action: 'save_as', destinationToken: 'unknown' }],
    ],
    [
      'artifactNative:prepare',
      [{ ...version, action: 'run' }],
      invalid('native_artifact_request_invalid', 'The action is invalid.'),
    ],
    [
      'assistantArtifact:conversion',
      [{ artifactId: 7, artifactVersionId: 'v' }],
      ['/v1/artifacts/7/versions/v/preview/conversion'],
    ],
    [
      'assistantArtifact:projectPlacement',
      [{ artifactId: 7, artifactVersionId: 'v' }],
      { success: false, status: 400, error: 'artifact_reference_invalid' },
    ],
    ['project:files', ['x', '../y'], [null, null]],
    ['desktopControlGrant:update', [{ state: 'never', sensitiveStepsAsk: true }], [{ sensitiveStepsAsk: true }]],
    ['localRunner:endTaskScope', [{ grantId: 'all', runId: 'r' }], { ok: false, code: 'task_scope_invalid' }],
    ['localRunner:updateSettings', [{ defaultPreset: 'full_access', appScript: false }], [{ appScript: false }]],
    [
      'knowledgeVault:setWriteBack',
      ['s', { enabled: true, path: '/' }],
      invalid('vault_write_back_invalid', 'enabled (boolean) and memoryMirror (boolean, optional) are required.'),
    ],
    // What is wrong takes the place of the argument.
    [
      'assistantArtifact:conversion',
      [{ ...version, conversionId: null }],
      [{ success: false, error: 'conversionId_invalid' }],
    ],
    [
      'assistantArtifact:conversion',
      [{ ...version, artifactId: { toString: 1, valueOf: 1 } }],
      [{ success: false, error: 'artifactId_invalid' }],
    ],
    ['speech:uploadRecording', [spoken], [spoken]],
    ['localTerminal:runCommand', [{ ...placed, command: 'echo ❤️' }], [{ ...placed, command: 'echo ❤️' }]],
    // To a shell each is a part of the folder's name: “cd” fails, and the rest runs elsewhere.
    ...['\u00a0', '\u2060', '\u3000', '\u{e0020}', '\ufe0f', '\u2800'].map((unseen): (typeof cases)[number] => [
      'localTerminal:runCommand',
      [{ ...placed, command: `cd old${unseen}; rm -r *` }],
      TERMINAL_COMMAND_INVALID,
    ]),
    ['computer:click', [{ x: 1, y: 100_001 }], ['x / y must be finite numbers']],
    ['computer:click', [{ x: 1, y: 1, button: null }], ['unknown button']],
    ['computer:click', [{ x: 1, y: 1, clickCount: 4 }], ['clickCount must be 1–3']],
    ['computer:click', [{ x: 1, y: -1, button: 'right' }], [{ x: 1, y: -1, button: 'right' }]],
    ['computer:type-text', [{ text: '' }], ['text must be 1–4000 characters']],
    ['computer:press-key', [{ modifiers: ['cmd'] }], ['key or keyCode required']],
    ['computer:press-key', [{ key: 'a', modifiers: ['hyper'] }], ['unknown modifiers']],
    ['computer:press-key', [{ key: 'a', modifiers: ['cmd'] }], [{ key: 'a', modifiers: ['cmd'] }]],
    ['computer:press-key', [null], ['key or keyCode required']],
    [
      'computer:scroll',
      [{ x: 1, y: 1, deltaX: 0, deltaY: 10_001 }],
      ['x / y / deltaX / deltaY must be finite numbers'],
    ],
    ['computer:focus-app', [{ pid: 0 }], ['pid must be a positive integer']],
    ['computer:focus-app', [{ bundleId: 'a b' }], ['bundleId must be a reverse-DNS identifier']],
    ['computer:focus-window', [{}], ['windowId must be a non-negative integer']],
    ['preview:desktopSelect', ['on'], [{ enabled: false, zh: false }]],
  ];
  for (const [channel, sent, expected] of cases) {
    const row: RequestRow<unknown[], unknown[], unknown> = windowChannels[channel];
    const given = row.readArguments(sent) ?? row.refusal;
    assert.deepEqual(given, expected, `${channel} ${JSON.stringify(sent)}`);
  }
});
