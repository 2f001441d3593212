/** Plays replies with components in them: `/components` shows one of each kind, `/components chart` only that one. */
import { UI_COMPONENT_STEP_ID, UI_COMPONENT_VERSION } from '../../../core-contracts/ui-components/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import { liveFrame, opening, type Script, type Steps, step, type Turn, write } from '../runs/script.ts';
import { SAMPLES, type Sample } from './samples.ts';

export interface Place {
  ordinal: number;
  afterParagraph: number;
  textOffset: number;
}

/** One component: announced, filled piece by piece, then committed. */
function* component(turn: Turn, name: string, sample: Sample, { ordinal, afterParagraph, textOffset }: Place): Steps {
  const { kind = name, title, fallbackText, spec, dataRef = { kind: 'inline' }, followups = [], pieces = [] } = sample;
  const componentId = turn.id('ui', `${name} ${ordinal}`);
  const attemptGeneration = 1;
  const place = { componentId, ordinal, source: 'chat_answer' };
  yield liveFrame('uiComponentOpen', {
    ...place,
    attemptGeneration,
    messageId: turn.messageId,
    textOffset,
    component: { tier: 'spec', component: kind, title },
    placement: { afterParagraph },
  });
  let deltaSeq = 0;
  for (const { path, values, group } of pieces) {
    for (const [index, value] of values.entries()) {
      const about = { componentId, attemptGeneration, deltaSeq: ++deltaSeq, path, index, value };
      yield liveFrame('uiComponentDelta', group ? { ...about, group } : about);
    }
  }
  const envelope: JsonRecord = {
    version: UI_COMPONENT_VERSION,
    tier: 'spec',
    component: kind,
    componentId,
    title,
    fallbackText,
    spec,
    dataRef,
    placement: { afterParagraph },
    actionRefs: followups.map(one => ({ kind: 'followup', ref: componentId, ...one })),
  };
  yield step(UI_COMPONENT_STEP_ID, 'component', 'completed', { ...place, attemptGeneration, component: envelope });
}

export type PlayComponent = (turn: Turn, place: Place) => Steps;

/** `more` plays kinds that need the computer of Core. */
export const componentsWith = (more: Readonly<Record<string, PlayComponent>>): Script =>
  function* (turn) {
    const say = (en: string, zh: string) => (turn.chinese ? zh : en);
    const all = [...Object.keys(SAMPLES), ...Object.keys(more)];
    const asked = turn.text.split(/\s+/).filter(word => all.includes(word));
    yield* opening(turn);
    yield { call: 'open' };
    let textOffset = 0;
    for (const [ordinal, kind] of (asked.length > 0 ? asked : all).entries()) {
      const sample = SAMPLES[kind]?.(say);
      const text = `${sample?.text ?? say('And the days until you go:', '距离出发还有：')}\n\n`;
      yield* write(text);
      textOffset += text.length;
      const place = { ordinal, afterParagraph: ordinal + 1, textOffset };
      yield* sample ? component(turn, kind, sample, place) : more[kind]!(turn, place);
    }
    yield* write(say('Is anything missing?', '还缺什么吗？'));
    yield { call: { purpose: 'final', toolCalls: 0 } };
  };
