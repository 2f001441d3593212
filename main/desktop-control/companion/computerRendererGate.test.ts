import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { ComputerRendererGate, computerSessionDialogOptions } from './computerRendererGate.ts';

test('a session belongs to the page for which the person allowed it', async () => {
  const asked: (string | null)[] = [];
  let [answer, isActive] = ['cancelled' as 'cancelled' | 'confirmed', true];
  const log = recordingLog();
  const gate = new ComputerRendererGate({
    sessionActive: () => isActive,
    async confirmSession({ purpose }) {
      asked.push(purpose);
      return answer;
    },
    log,
  });
  const page = (id: number) => ({ sender: { id } });
  const begin = (id: number) => gate.startSession(page(id), ` ${'x'.repeat(250)}`, () => ({ sessionId: 'one' }));
  const click = gate.gated('computer:click', () => 'clicked');
  const at = { x: 1, y: 1 };
  const codeOf = (got: unknown) => (got as { code?: string }).code ?? got;

  assert.equal(codeOf(await begin(1)), 'computer_session_cancelled');
  assert.equal(codeOf(click(page(1), at)), 'computer_session_required');
  answer = 'confirmed';
  assert.deepEqual(await begin(1), { sessionId: 'one' });
  await begin(1);
  assert.deepEqual(asked, ['x'.repeat(200), 'x'.repeat(200)], 'no second question while it lasts');
  assert.deepEqual(
    [click(page(1), at), codeOf(click(page(1), 'unknown button'))],
    ['clicked', 'computer_invalid_args'],
  );
  assert.equal(codeOf(click(page(2), at)), 'computer_session_required');
  await begin(2);
  assert.equal(codeOf(click(page(1), at)), 'computer_session_required', 'another page has it now');
  assert.deepEqual(gate.personLeft(), ['one']);
  assert.equal(codeOf(click(page(2), at)), 'computer_session_required', 'somebody else may be signed in now');
  const left = begin(2);
  gate.personLeft();
  assert.equal(codeOf(await left), 'computer_session_cancelled');
  await begin(2);
  isActive = false;
  assert.equal(codeOf(click(page(2), at)), 'computer_session_required');
  assert.match(computerSessionDialogOptions({ purpose: 'Test' }, 'ZH').detail!, /^用途: Test\n\n允许后/);
});
