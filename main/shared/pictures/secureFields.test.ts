import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { HOST_SCREENSHOT_SENSITIVE_SCRIPT, sensitiveOfAttributes } from './secureFields.ts';

type Attributes = Parameters<typeof sensitiveOfAttributes>[0];

/** Whether the script covers such a field in a picture of its page. */
function isCovered(attributes: Attributes): boolean {
  const field = {
    localName: 'input',
    type: attributes.type ?? 'text',
    getAttribute: (name: keyof Attributes) => attributes[name] ?? null,
    getBoundingClientRect: () => ({ x: 0, y: 0, width: 100, height: 20 }),
  };
  const page = { document: { querySelectorAll: () => [field], title: '' }, innerWidth: 800, innerHeight: 600 };
  return runInNewContext(HOST_SCREENSHOT_SENSITIVE_SCRIPT, page).rects.length === 1;
}

test('what is secret is known by its field, also a password that the page shows in clear', () => {
  const cases: [Attributes, ReturnType<typeof sensitiveOfAttributes>][] = [
    [{ type: 'password' }, 'password'],
    [{ type: 'text', autocomplete: 'current-password' }, 'password'],
    [{ type: 'text', autocomplete: 'section-a New-Password' }, 'password'],
    [{ autocomplete: 'cc-number' }, 'credit_card'],
    [{ autocomplete: 'one-time-code' }, 'one_time_code'],
    // A list to choose from, where the page wants browsers to propose nothing.
    [{ type: 'text', autocomplete: 'new-password', role: 'combobox' }, null],
    [{ type: 'email', autocomplete: 'email' }, null],
  ];
  for (const [attributes, kind] of cases) {
    assert.equal(sensitiveOfAttributes(attributes), kind, JSON.stringify(attributes));
    assert.equal(isCovered(attributes), kind !== null, `in a picture: ${JSON.stringify(attributes)}`);
  }
});
