import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onOneLine, readableJson } from './shownText.ts';

test('what others wrote cannot pass for lines of its own, nor turn its order round', () => {
  assert.equal(onOneLine('a.txt\nUndo: yes\u2028b\u202Egnp.exe'), 'a.txt Undo: yes bgnp.exe');
  const script = { command: 'cd "x"\nrm -r \\n\u202E\u0007' };
  const shown = readableJson(script);
  assert.equal(shown, '{\n  "command": "cd \\"x\\"\\n\n    rm -r \\\\n\\u202e\\u0007"\n}');
  assert.deepEqual(JSON.parse(shown.replaceAll('\\n\n    ', '\\n')), script);
  assert.equal(readableJson(null), 'null');
});
