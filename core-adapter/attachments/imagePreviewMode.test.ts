import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readAssistantImagePreviewMode,
  restoreAssistantImagePreviewMode,
  restoreAssistantImagePreviewModePage,
  withholdAssistantImagePreviewMode,
  withholdAssistantImagePreviewModePage,
} from './imagePreviewMode.ts';

const image = (artifactVersionId: unknown, imagePreviewMode?: unknown, runtime = 'raster-image') => ({
  version: { artifactVersionId },
  preview: { capability: { runtime, ...(imagePreviewMode !== undefined && { imagePreviewMode }) }, later: 1 },
});

test('only an image that may be shown at once is', () => {
  const table: [unknown, string][] = [
    [image('v', 'direct').preview.capability, 'direct'],
    [image('v', 'direct', 'html').preview.capability, 'isolated'],
    [image('v', 'sideways').preview.capability, 'isolated'],
    [image('v').preview.capability, 'isolated'],
    [null, 'isolated'],
  ];
  for (const [capability, mode] of table)
    assert.equal(readAssistantImagePreviewMode(capability), mode, JSON.stringify(capability));
});

test('a mode is taken off a version and put back', () => {
  const sent = image('v', 'isolated');
  assert.deepEqual(withholdAssistantImagePreviewMode(sent), { snapshot: image('v'), mode: 'isolated' });
  assert.deepEqual(restoreAssistantImagePreviewMode(image('v'), 'isolated'), sent);
  for (const stays of [image('v'), image('v', 'sideways'), image('v', 'direct', 'html'), { preview: 7 }, null]) {
    const { snapshot, mode } = withholdAssistantImagePreviewMode(stays);
    assert.ok(snapshot === stays && mode === null, JSON.stringify(stays));
    assert.equal(restoreAssistantImagePreviewMode(stays, null), stays);
  }

  const page = { artifacts: [image('v1', 'direct'), image('v2'), image(7, 'direct')], more: 1 };
  const withheld = withholdAssistantImagePreviewModePage(page);
  assert.deepEqual(withheld.page, { ...page, artifacts: [image('v1'), image('v2'), image(7)] });
  const restored = restoreAssistantImagePreviewModePage(withheld.page, withheld.modeByVersionId);
  assert.deepEqual(restored, { ...page, artifacts: [image('v1', 'direct'), image('v2'), image(7)] });
  for (const plain of [{ artifacts: [image('v2')] }, { artifacts: 7 }, null]) {
    const { page: same, modeByVersionId } = withholdAssistantImagePreviewModePage(plain);
    assert.ok(
      same === plain && restoreAssistantImagePreviewModePage(plain, modeByVersionId) === plain,
      JSON.stringify(plain),
    );
  }
});
