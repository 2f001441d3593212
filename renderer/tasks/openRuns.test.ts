import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createOpenRuns } from './openRuns.ts';

test('after a restart only runs that were left open are asked whether they wait for the person', async () => {
  const runs: Record<string, object> = {
    asks: { status: 'executing', waitingUser: { reason: 'browser_takeover', since: '2026-03-02T14:00:00.000Z' } },
    newer: { status: 'executing', waitingUser: { reason: 'of a newer Core' } },
    works: { status: 'executing' },
    over: { status: 'succeeded' },
  };
  const fake = createFakeApi({
    'run:get': id => {
      const run = runs[id];
      return id === 'unknown' || run ? { success: !!run, ...(run ? { run } : { status: 404 }) } : { success: false };
    },
  });
  const kept = new Map<string, readonly string[]>();
  const left = {
    get: () => kept,
    of: (chat: string) => kept.get(chat),
    set: (chat: string, ids: readonly string[] | undefined) => void (ids ? kept.set(chat, ids) : kept.delete(chat)),
  };
  const start = () => {
    const told: string[] = [];
    const open = createOpenRuns({
      api: fake.api,
      kept: left,
      waits: (chat, runId, wait) => void told.push(`${chat} ${runId} ${wait?.reason ?? 'no'}`),
    });
    return { open, told, stop: open.start() };
  };
  const hear = (sessionId: string, runId: string, status: string) =>
    fake.emit('runtime:run', { sessionId, runId, run: { status } } as never);

  const before = start();
  for (const id of ['asks', 'newer', 'works', 'over', 'unknown', 'out of reach']) hear(`chat ${id}`, id, 'executing');
  hear('chat done', 'done', 'executing');
  hear('chat done', 'done', 'succeeded');
  await before.open.look();
  assert.deepEqual(fake.asked, [], 'what is followed tells by itself');
  before.stop();

  const after = start();
  hear('chat works', 'works', 'executing');
  await after.open.look();
  assert.deepEqual(after.told.sort(), [
    'chat asks asks browser_takeover',
    'chat over over no',
    'chat unknown unknown no',
  ]);
  assert.deepEqual([...kept.values()].flat(), ['asks', 'newer', 'works', 'out of reach']);
});
