import assert from 'node:assert/strict';
import test from 'node:test';
import { foundByChat } from './foundByChat.ts';

test('a chat in which several messages were found is named once', () => {
  const found = [
    ['boat', 'A boat to rent', 'The boat costs 40 a day'],
    ['ferry', 'Which ferry?', 'Not the boat'],
    ['boat', 'A boat to rent', 'A boat\nto rent'],
    ['boat', 'A boat to rent', 'Or a smaller boat'],
  ].map(([conversationId = '', title = '', snippet = ''], at) => ({
    conversationId,
    title,
    snippet,
    messageId: `${at}`,
  }));
  assert.deepEqual(
    foundByChat(found).map(({ messageId, title, about, isFurther }) => [messageId, isFurther ? '' : title, about]),
    [
      ['2', 'A boat to rent', ''],
      ['0', '', 'The boat costs 40 a day'],
      ['3', '', 'Or a smaller boat'],
      ['1', 'Which ferry?', 'Not the boat'],
    ],
  );
});
