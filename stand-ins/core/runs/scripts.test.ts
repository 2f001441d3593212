import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssistantRunCommentaryDeltaFrame } from '../../../core-adapter/conversation-facts/progress/assistantRunCommentary.ts';
import { readAssistantRunActivityFrame } from '../../../core-adapter/conversation-facts/progress/assistantRunDelivery.ts';
import { readAssistantRunTextSegmentFrame } from '../../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import { installAssistantRunDiagnosticsSink } from '../../../core-adapter/fact-forms/assistantRunDiagnostics.ts';
import { readAssistantRunDraftDeltaFrame } from '../../../core-adapter/run-stream/frames/assistantRunDraftDelta.ts';
import { readAssistantRunReplySegmentFrame } from '../../../core-adapter/run-stream/frames/assistantRunReplySegments.ts';
import { readConversationBackgroundTaskChangedFrame } from '../../../core-adapter/run-stream/frames/backgroundTaskChanged.ts';
import { readRunStatusLineFrame } from '../../../core-adapter/run-stream/frames/statusLine.ts';
import { readAssistantRunStepProgressFrame } from '../../../core-adapter/run-stream/frames/stepProgress.ts';
import { readAssistantRunToolOutputFrame } from '../../../core-adapter/run-stream/frames/toolOutput.ts';
import { parseDurableEvent } from '../../../core-adapter/run-stream/state/assistantRunEventReader.ts';
import { validateEventPage } from '../../../core-adapter/run-stream/state/assistantRunReplay.ts';
import { ASSISTANT_RUN_IGNORED_EVENT_TYPE } from '../../../core-adapter/run-stream/state/assistantRunTolerance.ts';
import { RUN_FRAME_TYPES } from '../../../core-contracts/run-stream/frameTypes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { createLocalCore } from '../localCore.ts';
import { createTestDesktop } from '../testDesktop.ts';
import { LONG_ANSWER_CHARACTERS } from './answerScripts.ts';
import { replyText } from './run.ts';
import { wishOf } from './script.ts';
import { chooseScript, SCRIPTS, type ScriptName } from './scripts.ts';
import { follow, message, optIns, send } from './testing/turns.ts';

const FRAME_READERS = new Map<unknown, (frame: unknown) => object | null>([
  [RUN_FRAME_TYPES.textSegment, readAssistantRunTextSegmentFrame],
  [RUN_FRAME_TYPES.replySegment, readAssistantRunReplySegmentFrame],
  [RUN_FRAME_TYPES.commentaryDelta, readAssistantRunCommentaryDeltaFrame],
  [RUN_FRAME_TYPES.activity, readAssistantRunActivityFrame],
  [RUN_FRAME_TYPES.stepProgress, readAssistantRunStepProgressFrame],
  [RUN_FRAME_TYPES.toolOutput, readAssistantRunToolOutputFrame],
  [RUN_FRAME_TYPES.statusLine, readRunStatusLineFrame],
  [RUN_FRAME_TYPES.liveProgress, frame => frame as JsonRecord],
  [RUN_FRAME_TYPES.draftDelta, readAssistantRunDraftDeltaFrame],
  [RUN_FRAME_TYPES.backgroundTaskChanged, readConversationBackgroundTaskChangedFrame],
]);
const EVERYTHING = optIns('textStream', 'textSegments', 'replySegments', 'liveProgress', 'toolOutput');

/** What the application makes nothing of, by script. */
const UNREAD: Partial<Record<ScriptName, string[]>> = {
  newer: ['turn_mood_changed', 'horizon.scan', 'turn_mood_delta'],
};
/** What it tells the developer of that. */
const TOLD: Partial<Record<ScriptName, string[]>> = {
  newer: [
    'unknown_keys_dropped route_decision $.payload.horizon',
    'unknown_event_type turn_mood_changed',
    'unknown_progress_step horizon.scan',
    'unknown_keys_dropped billing_usage_committed $.region',
  ],
};

test('the application reads every run that the local Core plays', async t => {
  const core = await createLocalCore();
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  core.runs.pace(0);
  const told: string[] = [];
  t.after(
    installAssistantRunDiagnosticsSink(({ reason, type, stepId, key }) =>
      told.push([reason, stepId ?? type, key].filter(Boolean).join(' ')),
    ),
  );

  for (const name of Object.keys(SCRIPTS) as ScriptName[]) {
    for (const userText of [`/${name} please`, SCRIPTS[name].zh]) {
      const { runId } = (await send(desktop, message(userText))).body.run;
      const { frames, opened, ended } = follow(core, desktop, { runId, headers: EVERYTHING });
      await opened;
      core.runs.play(runId);
      if (core.runs.answer(runId, { resolution: 'answered', with: 'bind_desktop' })) core.runs.play(runId);
      assert.deepEqual(await ended, { end: 'dropped', why: 'closed' });

      const durable = frames.filter(frame => frame['eventId']);
      const events = durable.map(parseDurableEvent);
      const ignored = events.filter(event => event.type === ASSISTANT_RUN_IGNORED_EVENT_TYPE);
      const unread = frames.filter(frame => !frame['eventId'] && !FRAME_READERS.get(frame['type'])?.(frame));
      assert.deepEqual(
        [
          ...ignored.map(({ payload }) => payload['stepId'] ?? payload['originalType']),
          ...unread.map(one => one['type']),
        ],
        UNREAD[name] ?? [],
        userText,
      );
      const run = core.runs.get(runId, core.people.user.userId)!;
      assert.equal(run.script, name);
      if (name === 'long') assert.ok(replyText(run).length >= LONG_ANSWER_CHARACTERS);
      if (run.skipped.length === 0) validateEventPage({ run: run.run, events });
    }
    assert.deepEqual(told.splice(0), TOLD[name] ?? [], name);
  }
});

test('what people write as they read it in the list is what is played', () => {
  for (const [text, script, wish] of [
    ['/terminal date', 'terminal', 'date'],
    ['/Terminal please run `ls -l`', 'terminal', 'ls -l'],
    ['/desktop Hello there', 'desktop', 'Hello there'],
    ['桌面', 'desktop', ''],
    ['/文件夹 旧', 'folder', '旧'],
    ['/etc/hosts is a file', 'plain', 'is a file'],
  ]) {
    assert.deepEqual([chooseScript(text!), wishOf(text!)], [script, wish], text);
  }
});
