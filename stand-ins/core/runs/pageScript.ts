import { ASSISTANT_RUN_SCREENSHOT_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { parsedJson } from '../../../shared/json.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { opening, reply, type Script, step } from './script.ts';

/** The computer that sent the message looks at a page of its folder. Core hears of the picture, and never gets it. */
export const page: Script = function* (turn) {
  yield* opening(turn);
  const told = parsedJson((yield { onDevice: true })?.with ?? '');
  const { screenshot, text } = isRecord(told) ? told : {};
  if (isRecord(screenshot)) {
    yield step(ASSISTANT_RUN_SCREENSHOT_STEP_ID, 'tool', 'completed', {
      purpose: 'after_action',
      screenshot: { ...screenshot, source: 'preview_panel', capturedAt: turn.now() },
    });
  }
  const nobody = turn.chinese
    ? '没有可以查看的文件夹。请先在“项目”里添加一个。'
    : 'There is no folder to look at. Add one under Projects first.';
  yield* reply(text ? String(text) : nobody);
};
