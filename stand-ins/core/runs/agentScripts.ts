/** Runs that do more than write: they comment, think, call tools, and wait for the user. */
import {
  ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND,
  ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
  ASSISTANT_RUN_BROWSER_PLANE_STEP_ID,
} from '../../../core-contracts/run-step-facts/browser/browserPlane.ts';
import { runRoutes } from '../../../core-contracts/run-stream/routes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import {
  ask,
  comment,
  lead,
  liveFrame,
  opening,
  reply,
  type Script,
  type Steps,
  step,
  type Turn,
  tool,
  write,
} from './script.ts';

const say = ({ chinese }: Turn, en: string, zh: string) => (chinese ? zh : en);

export const commentary: Script = function* (turn) {
  yield* opening(turn);
  yield* comment(turn, say(turn, 'I look at what is there first.', '我先看看已有的内容。'), 'plan');
  yield* comment(turn, say(turn, 'Two of the three notes say the same.', '三条笔记里有两条说的是同一件事。'));
  yield* reply(say(turn, 'Keep the **second** note: it has the date, too.', '留下**第二条**笔记：它还写了日期。'));
};

export const segments: Script = function* (turn) {
  yield* opening(turn);
  yield* write(
    say(turn, 'The user wants it short. One example will do.', '用户想要简短的回答，举一个例子就够了。'),
    'thinking',
  );
  yield* lead(turn, say(turn, 'I look up the rule before I answer.', '我先查一下规则再回答。'), 1);
  yield* tool(turn, 'tool.memory.search', {
    title: say(turn, 'Searched the memory', '查找了记忆'),
    result: { app: { count: 2, bytes: null } },
  });
  yield* write(say(turn, 'Two notes fit; the newer one holds.', '有两条笔记相符，以较新的为准。'), 'interim');
  yield* reply(
    say(
      turn,
      'Write dates as `2026-03-01`: then a list **sorts itself**.',
      '日期写成 `2026-03-01`，列表就会**自动按序排列**。',
    ),
  );
};

const OUTPUT = ['> npm test', 'ok 1 - adds two numbers', 'not ok 2 - adds nothing', '# pass 1', '# fail 1'];

/** The output of the tests, while they run. */
export function* commandOutput(toolCallId: string): Steps {
  for (const [seq, text] of OUTPUT.entries()) {
    const done = seq === OUTPUT.length - 1;
    const chunks = [{ seq, text: `${text}\n` }];
    yield liveFrame('toolOutput', { toolCallId, tool: 'project.run_command', chunks, nextSeq: seq + 1, done });
    yield liveFrame('liveProgress', { toolCallId, text });
  }
}

/** Reads a file, runs its tests and mends it, each call with its facts. */
export const tools: Script = function* (turn) {
  const path = 'src/sum.ts';
  const target = { kind: 'project_file', label: path };
  const command = { mode: 'command', command: 'npm test', cwdScope: '.' };
  yield* opening(turn);
  yield* lead(turn, say(turn, 'I read the function and run its tests.', '我先读一下这个函数，再运行测试。'), 2);
  yield* tool(turn, 'tool.project.read_file', {
    title: say(turn, 'Read a file', '读取文件'),
    started: { target },
    result: { publicDetail: path, file: { op: 'read', bytes: 412 } },
  });
  yield* tool(turn, 'tool.project.run_command', {
    title: say(turn, 'Ran the tests', '运行测试'),
    started: { command },
    meanwhile: commandOutput,
    result: { command: { ...command, exitCode: 1, timedOut: false, stdoutTail: OUTPUT.join('\n'), stderrTail: '' } },
  });
  yield* lead(
    turn,
    say(turn, 'An empty list has no first number. I give it one.', '空列表没有第一个数字，我给它补上。'),
    1,
  );
  yield* tool(turn, 'tool.project.write_file', {
    title: say(turn, 'Changed a file', '修改文件'),
    started: { target },
    result: { publicDetail: path, file: { op: 'edit', bytes: 415, addedLines: 1, removedLines: 1 } },
  });
  yield* reply(
    say(
      turn,
      'The sum of an empty list is now `0`:\n\n```ts\nnumbers.reduce((sum, one) => sum + one, 0);\n```',
      '空列表的和现在是 `0`：\n\n```ts\nnumbers.reduce((sum, one) => sum + one, 0);\n```',
    ),
  );
};

export const question: Script = function* (turn) {
  yield* opening(turn);
  const words = { en: 'For how many people? Write the number.', zh: '一共几个人？请直接写数字。' };
  yield* lead(turn, say(turn, words.en, words.zh), 0);
  const { with: people = '4' } = yield* ask(turn, 'clarification', words);
  yield* reply(say(turn, `Then plan for **${people}**, and one more.`, `那就按 **${people}** 准备，再多留一份。`));
};

/** A page asks for a login, which the browser in the cloud does not have. */
export const login: Script = function* (turn) {
  const plane = (facts: JsonRecord) =>
    step(ASSISTANT_RUN_BROWSER_PLANE_STEP_ID, 'agent', 'completed', { safeCode: 'run_browser_plane', ...facts });
  yield* opening(turn);
  yield plane({
    plane: 'cloud',
    cloudBackend: 'core_browser',
    reasonCode: 'login_needs_desktop',
    bindingCard: {
      kind: ASSISTANT_RUN_BROWSER_BINDING_CARD_KIND,
      options: ASSISTANT_RUN_BROWSER_PLANE_CHOICES,
      decisionPath: runRoutes.browserPlane.path({ runId: turn.runId }),
    },
  });
  const words = { en: 'The page asks for a login.', zh: '这个网页需要登录。' };
  const { with: choice } = yield* ask(turn, 'browser_takeover', words);
  const inApp = choice === 'bind_desktop';
  yield plane({
    plane: inApp ? 'in_app' : 'cloud',
    reasonCode: 'user_choice',
    choice: inApp ? choice : 'continue_in_cloud',
  });
  yield* reply(
    inApp
      ? say(turn, 'I go on in the browser of your desktop.', '我在桌面端的浏览器里继续。')
      : say(
          turn,
          'I go on without the login, with what the page shows to everybody.',
          '我不登录，只用网页公开的内容继续。',
        ),
  );
};

/** What the small model that steers the browser chose among the things that a page offers. */
const chosen = (step: number, tool: string, latencyMs: number) => ({
  step,
  tool,
  latencyMs,
  modelId: 'veskbrell/browser-small',
  resolvedModel: null,
  choice: `o${step}`,
  confidence: 0.9,
  top3: [{ option: `o${step}`, probability: 0.9 }],
  costMicroUsd: 40,
  outcome: 'chosen',
  optionCount: 12,
  snapshotIncluded: true,
});
const unsure = (step: number) => ({
  ...chosen(step, 'browser.read', 420),
  choice: null,
  confidence: 0.3,
  top3: [],
  outcome: 'low_confidence',
});

/** Looks something up on a site, where a small model chooses what to press. */
export const website: Script = function* (turn) {
  yield* opening(turn);
  yield* tool(turn, 'tool.browser.act', {
    title: say(turn, 'Looked for the opening hours', '查找开放时间'),
    *meanwhile() {
      yield { pauseMs: 4_000 };
    },
    result: { browserDecisions: [chosen(1, 'browser.click', 240), chosen(2, 'browser.scroll', 310), unsure(3)] },
  });
  yield* reply(say(turn, 'The museum is open until six.', '博物馆开放到六点。'));
};

/** Looks at something through the camera of the person's phone, once they allow it. */
export const camera: Script = function* (turn) {
  yield* opening(turn);
  const answer = yield { onDevice: true };
  yield* reply(
    answer?.with === 'granted'
      ? say(turn, 'The leaves are dry: water it today.', '叶子干了，今天浇点水。')
      : say(turn, 'Then tell me what the leaves look like.', '那请告诉我叶子是什么样子。'),
  );
};
