import assert from 'node:assert/strict';
import test from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { createFakeApi } from '../testing/fakeApi.ts';

test('an undo that nobody waits for any more is told as it ended on the computer of the folder', async () => {
  const { api, emit } = createFakeApi();
  Object.assign(globalThis, { veskbrell: api });
  await import('./intoProject.ts');
  const { Undo } = await import('../chat/work/Undo.tsx');
  const commandId = `command_${'a'.repeat(32)}`;
  const shown = () => renderToStaticMarkup(createElement(Undo, { id: commandId, undo: async () => ({ kept: [] }) }));
  assert.match(shown(), /<button/);

  const files = [
    { path: 'a.md', outcome: 'reverted' as const },
    { path: 'b.md', outcome: 'conflict' as const },
  ];
  const projectUpdateReverted = { commandId, undoRunId: 'r', revertCommandId: null, files, revertedAt: null };
  emit('localRunner:agent' as never, { runId: 'r', kind: 'project.update.reverted', projectUpdateReverted } as never);
  assert.match(shown(), /so it stays as it is: b\.md</);
});
