import { parsedJson } from '../../../shared/json.ts';
import { isRecord, type JsonRecord } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import type { Answered, Question } from '../../connectors/client.ts';
import { fieldsOf, filledIn } from '../../connectors/forms.ts';
import { ask, lead, opening, reply, type Script, type Turn } from './script.ts';

const say = ({ chinese }: Turn, en: string, zh: string) => (chinese ? zh : en);

/** A connector is asked for something that the person has allowed. It may have a question first. */
export const connector: Script = function* (turn) {
  yield* opening(turn);
  let answers: JsonRecord | undefined;
  for (;;) {
    const said = (yield { onDevice: true, ...(answers && { answers }) })?.with ?? '';
    const told = parsedJson(said);
    const question = isRecord(told) ? told['question'] : undefined;
    if (!isRecord(question)) return yield* reply(wordsOf(turn, isRecord(told) ? told : {}));
    const { message, schema } = question as unknown as Question;
    yield* lead(turn, `${message}\n\n${fieldsIn(turn, schema)}`, 0);
    const short = cut(message, 200);
    const { with: text = '' } = yield* ask(turn, 'clarification', { en: short, zh: short });
    answers = answerOf(schema, text) as unknown as JsonRecord;
  }
};

const answerOf = (schema: JsonRecord, text: string): Answered =>
  /^(?:decline|拒绝)$/i.test(text.trim())
    ? { action: 'decline' }
    : { action: 'accept', content: filledIn(schema, text) };

function fieldsIn(turn: Turn, schema: JsonRecord): string {
  const rows = fieldsOf(schema).map(({ name, title, isRequired, choices }) => {
    const offered = choices.length > 0 ? ` (${choices.map(one => one.title).join(', ')})` : '';
    return `- \`${name}\`: ${title}${offered}${isRequired ? say(turn, ', needed', '，必填') : ''}`;
  });
  const how = say(turn, 'Write it as `name: value`, or `decline`.', '请写成“名称: 值”，或写“拒绝”。');
  return [...rows, '', how].join('\n');
}

function wordsOf(turn: Turn, told: JsonRecord): string {
  const { notAsked, name, tool, outcome, text, state } = told;
  if (notAsked === 'sign_in' || (isRecord(state) && state['status'] === 'needs_auth')) {
    return say(turn, 'The connector wants you to sign in first.', '这个连接器要求你先登录。');
  }
  if (notAsked === 'not_allowed') {
    return say(turn, `You have not allowed ${name} to do this yet: ${tool}`, `你还没有允许${name}这样做：${tool}`);
  }
  if (notAsked !== undefined || outcome === undefined) {
    return say(turn, 'No connector of yours can do this.', '你的连接器都做不到这件事。');
  }
  if (isRecord(state)) {
    const reason = String((state['detail'] as JsonRecord)['reason']);
    if (told['isUnclear'] === true) {
      const [en, zh] = [
        `It isn’t clear whether ${name} did it (\`${reason}\`).`,
        `不清楚${name}是否已完成（\`${reason}\`）。`,
      ];
      return say(turn, en, zh);
    }
    return say(turn, `${name} can’t be used now (\`${reason}\`).`, `${name}现在无法使用（\`${reason}\`）。`);
  }
  return outcome === 'succeeded'
    ? `${say(turn, 'The connector says:', '连接器显示：')} ${text}`
    : `${say(turn, 'The connector refuses:', '连接器拒绝了：')} ${text}`;
}
