import assert from 'node:assert/strict';
import { test } from 'node:test';
import { rendererContextMenuItems } from '../../window-contract/requests/contextMenuItems.ts';
import { type PageClick, pageContextMenu } from '../shared/native/pageContextMenu.ts';
import { createKeyListeners } from '../shared/window/keyListeners.ts';

test('keys pass the listeners in their fixed order until one swallows them', () => {
  const keys = createKeyListeners();
  const seen: string[] = [];
  const press = (key: string) => {
    let swallowed = false;
    keys.handle({ preventDefault: () => (swallowed = true) }, { key } as Electron.Input);
    return swallowed;
  };
  const stop = keys.listen('terminal', ({ key }) => seen.push(`terminal ${key}`) > 0);
  keys.listen('paste', ({ key }) => {
    seen.push(`paste ${key}`);
    return key === 'x';
  });
  assert.deepEqual([press('v'), press('x')], [true, true]);
  stop();
  assert.equal(press('v'), false);
  assert.deepEqual(seen, ['paste v', 'terminal v', 'paste x', 'paste v']);
});

test('the context menu offers what can be done at that place', () => {
  const editFlags = { canCut: true, canCopy: true, canPaste: false, canSelectAll: true } as PageClick['editFlags'];
  const nothing: PageClick = {
    x: 3,
    y: 4,
    linkURL: '',
    hasImageContents: false,
    isEditable: false,
    selectionText: ' ',
    misspelledWord: '',
    dictionarySuggestions: [],
    editFlags,
  };
  const done: unknown[] = [];
  const note =
    (what: string) =>
    (...args: unknown[]) =>
      void done.push([what, ...args]);
  const actions = {
    cut: note('cut'),
    copy: note('copy'),
    paste: note('paste'),
    selectAll: note('all'),
    replaceMisspelling: note('replace'),
    copyImageAt: note('image'),
    copyText: note('text'),
    openInBrowser: note('open'),
    lookUp: null,
  };
  const menu = (at: Partial<PageClick>, zh = false) => pageContextMenu({ ...nothing, ...at }, zh, actions);
  const labels = (at: Partial<PageClick>, zh?: boolean) => menu(at, zh).map(item => item.label ?? item.type);
  const cases: [Partial<PageClick>, (string | undefined)[]][] = [
    [{}, []],
    [{ selectionText: 'a' }, ['Copy']],
    [{ linkURL: 'https://a.test/' }, ['Open Link in Browser', 'Copy Link']],
    [{ linkURL: 'app://renderer/x', hasImageContents: true }, ['Copy Image']],
    [
      { isEditable: true, misspelledWord: 'teh', dictionarySuggestions: ['the', 'tea'] },
      ['the', 'tea', 'separator', 'Cut', 'Copy', 'Paste', 'Select All'],
    ],
  ];
  for (const [at, expected] of cases) assert.deepEqual(labels(at), expected, JSON.stringify(at));
  assert.deepEqual(labels({ selectionText: 'a' }, true), ['复制']);
  assert.equal(menu({ isEditable: true }).find(item => item.label === 'Paste')?.enabled, false);
  for (const item of menu({ linkURL: 'https://a.test/', hasImageContents: true }))
    item.click?.({} as never, undefined, {});
  assert.deepEqual(done, [
    ['open', 'https://a.test/'],
    ['text', 'https://a.test/'],
    ['image', 3, 4],
  ]);
});

test("the page's own menu items are bounded, and bad ones left out", () => {
  const good = { id: ' copy:1 ', label: 'Copy\u0007all ', enabled: 0, separatorBefore: 1 };
  assert.deepEqual(rendererContextMenuItems([good, { id: 'a b', label: 'x' }, { id: 'x', label: '\n' }, null, 'x']), [
    { id: 'copy:1', label: 'Copy all', enabled: true, separatorBefore: false },
  ]);
  const many = Array.from({ length: 13 }, (_, index) => ({ id: `i${index}`, label: 'x'.repeat(90), enabled: false }));
  const items = rendererContextMenuItems(many);
  assert.deepEqual([items?.length, items?.[0]?.label.length, items?.[0]?.enabled], [12, 80, false]);
  for (const input of [null, {}, [], [{ id: 'x'.repeat(65), label: 'x' }]]) {
    assert.equal(rendererContextMenuItems(input), null, JSON.stringify(input));
  }
});
