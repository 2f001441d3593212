import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { opening, reply } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import { answersSeen, say, signIn, wholeAnswer } from './testing/person.ts';

const sentences = Array.from({ length: 40 }, (_, at) => `第 ${at + 1} 句：答案一段一段地写出来。`);
const text = sentences.toSpliced(20, 0, '线路在这里中断。').join('');

test('an answer whose line is cut inside a character grows on, and nothing appears twice', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  core.runs.pace();
  const { page } = application;
  await signIn(page, core.people.user);
  const seen = await answersSeen(page);

  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    yield* reply(text);
  });
  core.steer(runRoutes.stream, { cutWithin: '断', times: 1 });
  await say(page, '写长一点');
  const first = await core.requestTo(runRoutes.stream);
  assert.equal(await first.end, 'cut');
  await core.requestTo(runRoutes.stream, one => one !== first);

  assert.equal(await wholeAnswer(page), text);
  const stages = await seen();
  assert.ok(stages.some(stage => stage.length > 100 && !stage.includes('断')));
  for (const stage of stages) assert.ok(text.startsWith(stage), `It showed: ${stage}`);
  assert.deepEqual(
    stages,
    stages.toSorted((one, other) => one.length - other.length),
  );
});
