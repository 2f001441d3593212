import { parsedJson } from '../../../shared/json.ts';
import { isRecord } from '../../../shared/reading/read.ts';
import { ask, opening, reply, type Script, step, type Words } from './script.ts';

/** The computer that sent the message browses for it: it tells each of its steps, and last the words of the reply. */
export const browseScript: Script = function* (turn) {
  yield* opening(turn);
  for (;;) {
    const said = (yield { onDevice: true })?.with ?? '';
    const told = parsedJson(said);
    if (!isRecord(told)) {
      const nobody = turn.chinese
        ? '没有可以浏览网页的电脑在线。'
        : 'No computer of yours could browse. Is the Local Runner running?';
      return yield* reply(said || nobody);
    }
    const { stepId, status, waitsFor, ...facts } = told;
    if (waitsFor) yield* ask(turn, 'browser_takeover', waitsFor as Words);
    else yield step(String(stepId), 'tool', String(status), facts);
  }
};
