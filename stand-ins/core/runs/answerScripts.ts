/** Replies that are nothing but text: the usual one, a very long one and a slow one. */
import { FERRY_HOST } from '../../sites/names.ts';
import { liveFrame, opening, reply, type Script, type Steps, type Turn, write } from './script.ts';

const quoted = (text: string) => {
  const line = text.replace(/\s+/g, ' ');
  return line.length > 120 ? `${[...line].slice(0, 120).join('')}…` : line;
};

const english = ({ text, attachments }: Turn) => `## A first answer

You asked: “${quoted(text)}”${attachments ? `, and attached ${attachments === 1 ? 'one file' : `${attachments} files`}` : ''}. The **local Core** writes this in place of a model, so it shows what an answer looks like, and not what one would say.

### How to go about it

1. Say in one sentence what the result should be.
2. Separate what is *known* from what is assumed.
3. Do the smallest part that somebody can check.

| Step | Takes | Done when |
|---|---:|---|
| Goal | 5 min | it fits on one line |
| Facts | 20 min | each has a source |
| First part | 1 h | it was tried out |

The same as a small piece of code:

\`\`\`ts
const next = steps.find(step => !step.done);
if (next) await next.run();
\`\`\`

- More about writing such a text: [CommonMark](https://commonmark.org/help/)
- What else the local Core can play: write \`/help\`

> Ask again at any time: each answer comes in anew, piece by piece.`;

const chinese = ({ text, attachments }: Turn) => `## 先给一个答案

你问的是：“${quoted(text)}”${attachments ? `，并附上了 ${attachments} 个文件` : ''}。这段文字由**本地 Core** 代替模型写出，用来展示回答的样子，而不是真正的建议。

### 可以这样入手

1. 用一句话说清楚想要的结果。
2. 把*已知的事实*和假设分开。
3. 先做最小的、别人能检查的一步。

| 步骤 | 用时 | 完成的标志 |
|---|---:|---|
| 目标 | 5 分钟 | 一行写得下 |
| 事实 | 20 分钟 | 每条都有来源 |
| 第一步 | 1 小时 | 已经试过 |

写成一小段代码：

\`\`\`ts
const next = steps.find(step => !step.done);
if (next) await next.run();
\`\`\`

- 想了解这种写法：[CommonMark](https://commonmark.org/help/)
- 本地 Core 还能演示什么：输入 \`/help\`

> 随时可以再问：每个回答都会一段一段地重新写出来。`;

const textFor = (turn: Turn) => (turn.chinese ? chinese : english)(turn);

export const plainScript: Script = function* (turn) {
  yield* opening(turn);
  yield* reply(textFor(turn));
};

/** The site is there under `npm start`, and in the journeys that name it. */
export const filesScript: Script = function* (turn) {
  const at = `http://${FERRY_HOST}`;
  yield* opening(turn);
  yield* reply(
    turn.chinese
      ? `渡轮公司提供[时刻表](${at}/timetable/print)、[价目表](${at}/prices.xlsx)，也可以[全部下载](${at}/all.zip)。[两个码头](${at}/harbours)有单独的页面。`
      : `The ferry offers its [timetable](${at}/timetable/print), a [list of prices](${at}/prices.xlsx), and [all of it at once](${at}/all.zip). The [harbours](${at}/harbours) have a page of their own.`,
  );
};

export const LONG_ANSWER_CHARACTERS = 100_000;

export const longScript: Script = function* (turn) {
  yield* opening(turn);
  let text = '';
  for (let chapter = 1; text.length < LONG_ANSWER_CHARACTERS; chapter++) {
    const body = textFor(turn).replace(/^## .*/, '');
    text += `${chapter > 1 ? '\n\n' : ''}## ${turn.chinese ? `第 ${chapter} 章` : `Chapter ${chapter}`}${body}`;
  }
  yield* reply(text, 200);
};

/** Somebody who waits sees that the run is alive, though it writes nothing. */
function* think(turn: Turn, seconds: number): Steps {
  const label = turn.chinese ? '正在思考' : 'Thinking';
  for (let at = 1; at <= seconds; at++) {
    const updatedAt = turn.now();
    const progress = { stepId: 'answer', phase: 'thinking', label, elapsedMs: at * 1_000, outputBytes: 0 };
    yield liveFrame('stepProgress', { ...progress, progressSeq: at, updatedAt });
    yield { pauseMs: 1_000 };
  }
}

export const slowScript: Script = function* (turn) {
  yield* opening(turn);
  yield* think(turn, 20);
  yield { call: 'open' };
  for (const paragraph of textFor(turn).split(/(?<=\n\n)/)) {
    yield* write(paragraph);
    yield { pauseMs: 2_000 };
  }
  yield { call: { purpose: 'final', toolCalls: 0 } };
};
