import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_KERNEL_TEMPLATES,
  assistantRunKernelTemplateText,
  assistantRunKernelTemplateTextComplete,
} from './kernelTemplates.ts';
import { ASSISTANT_RUN_KERNEL_PERMISSION_AUTO_TEMPLATES } from './permissionAutoTemplates.ts';

const placeholders = (words: string) => (words.match(/\{[A-Za-z]+\}/g) ?? []).sort();

test('both languages of a template take the same values, and no template stands in both tables', () => {
  const tables = [ASSISTANT_RUN_KERNEL_TEMPLATES, ASSISTANT_RUN_KERNEL_PERMISSION_AUTO_TEMPLATES];
  const templates = tables.flatMap(table => Object.entries(table));
  for (const [key, { zh, en }] of templates) {
    assert.ok(zh.trim() && en.trim(), key);
    assert.deepEqual(placeholders(zh), placeholders(en), key);
  }
  assert.equal(new Set(templates.map(([key]) => key)).size, templates.length);
});

test('values are put in once, as they are', () => {
  const key = 'kernel.reminder.budget';
  const rows: [values: Record<string, string | number>, text: string, complete: boolean][] = [
    [{ percent: 0 }, '0% of the budget of this run is used.', true],
    [{ percent: '$&{percent}' }, '$&{percent}% of the budget of this run is used.', true],
    [{ toolName: 'x' }, '{percent}% of the budget of this run is used.', false],
  ].map(([values, text, complete]) => [values, `System: ${text}`, complete] as never);
  for (const [values, text, complete] of rows) {
    assert.equal(assistantRunKernelTemplateText(key, 'en', values), text, JSON.stringify(values));
    assert.equal(
      assistantRunKernelTemplateTextComplete(key, 'en', values),
      complete ? text : null,
      JSON.stringify(values),
    );
  }
  for (const unknown of ['kernel.reminder.newer', 'constructor']) {
    assert.equal(assistantRunKernelTemplateText(unknown, 'zh'), null, JSON.stringify(unknown));
    assert.equal(assistantRunKernelTemplateTextComplete(unknown, 'zh'), null, unknown);
  }
});
