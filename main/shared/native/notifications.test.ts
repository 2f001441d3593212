import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { createNotifications, NOTIFICATION_SHOWN_WITHIN_MS } from './notifications.ts';

test('each notification has a click and an answer of its own', async () => {
  const clock = new TestClock();
  const seen: string[] = [];
  const created: EventEmitter[] = [];
  const system = { isSupported: true, refuses: false };
  const log = recordingLog();
  const notifications = createNotifications({
    clock,
    log,
    supported: () => system.isSupported,
    create({ title }) {
      if (system.refuses) throw new Error('refused');
      const notification = Object.assign(new EventEmitter(), {
        show: () => void seen.push(title),
        close: () => void seen.push(`closed ${title}`),
      });
      created.push(notification);
      return notification;
    },
    focusWindow: () => void seen.push('window'),
  });
  const show = (title: string) => notifications.show({ title, body: '' }, () => void seen.push(`clicked ${title}`));

  const answers = [show('one'), show('two'), show('three')];
  created[0]?.emit('show');
  created[1]?.emit('failed');
  await clock.advance(NOTIFICATION_SHOWN_WITHIN_MS);
  assert.deepEqual(await Promise.all(answers), [true, false, false]);
  created[0]?.emit('click');
  assert.deepEqual(seen, ['one', 'two', 'three', 'window', 'clicked one']);
  assert.equal(clock.waiting, 0);
  // Its time on the screen is up: from then on it is in the system’s list.
  created[2]?.emit('close');
  notifications.closeAll();
  notifications.closeAll();
  assert.deepEqual(seen.slice(5), ['closed three']);

  system.refuses = true;
  assert.equal(await show('four'), false);
  assert.deepEqual(log.lines, ['warn: A notification was not shown: refused']);
  system.isSupported = false;
  assert.equal(await show('five'), false);
});
