/** The tools that an ordinary chat calls by itself: a web search with its sources, and a look into an attachment. */
import {
  ASSISTANT_RUN_CHAT_TOOL_LIMITS,
  ASSISTANT_RUN_CHAT_TOOL_RESULT_CODES,
  ASSISTANT_RUN_CHAT_TOOL_STEP_IDS,
  CHAT_TOOL_CALL_ID,
  CHAT_TOOL_STATUSES,
  RUN_TIMELINE_CHAT_TOOL_TARGET_KINDS,
} from '../../../core-contracts/conversation-facts/runObservations.ts';
import { ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  isRecord,
  type JsonRecord,
  orNull,
  type Read,
  type Reader,
  record,
  self,
  where,
} from '../../../shared/reading/read.ts';
import { canonical, digest, int, like, oneOf } from '../../../shared/reading/values.ts';
import { duration, items, tolerant } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';
import { readAssistantAttachmentReadState } from '../context/attachmentReadState.ts';
import { stepInTimeline, stepTitle } from '../timeline/runTimelineFacts.ts';

const limits = ASSISTANT_RUN_CHAT_TOOL_LIMITS;

const webAddress = where(canonical(limits.url), url => /^https?:\/\//i.test(url) && URL.canParse(url));
const source = record({
  index: int(1, limits.sources),
  url: webAddress,
  title: orNull(canonical(limits.title)),
});
export type RunTimelineChatToolSource = Read<typeof source>;
export const readRunTimelineChatToolSource = tolerant(source);

const sources = items(source, { look: limits.sources, by: ({ url }) => url });
const searchRequests = orNull(int(0, limits.searchRequests));
const sent = ({ sources }: JsonRecord): JsonRecord => (isRecord(sources) ? sources : {});

const label = canonical(limits.label);
const target = record({
  kind: oneOf(RUN_TIMELINE_CHAT_TOOL_TARGET_KINDS),
  label: orNull(label),
  labelDigest: orNull(digest),
});
/** Said only by a target of this kind. */
const ofTarget = <Key extends 'label' | 'labelDigest'>(kind: Read<typeof target>['kind'], key: Key) =>
  self(step => {
    const read = target(step.target);
    return read?.kind === kind ? read[key] : null;
  });

const chatTool = record({
  stepId: oneOf(ASSISTANT_RUN_CHAT_TOOL_STEP_IDS),
  status: oneOf(CHAT_TOOL_STATUSES),
  toolCallId: like(CHAT_TOOL_CALL_ID),
  resultCode: orNull(oneOf(ASSISTANT_RUN_CHAT_TOOL_RESULT_CODES)),
  durationMs: orNull(duration),
  query: ofTarget('search', 'label'),
  queryDigest: ofTarget('search', 'labelDigest'),
  searchRequests: self(step => searchRequests(sent(step).searchRequests)),
  sources: self(step => sources(sent(step).items)?.sort((a, b) => a.index - b.index)),
  localizedTitle: stepTitle,
  localizedDetail: stepInTimeline.localizedDetail,
  publicTitle: orNull(canonical(120)),
  publicDetail: orNull(canonical(200)),
  timeline: stepInTimeline.timeline,
});
const attachmentRead = record({
  attachmentLabel: ofTarget('attachment', 'label'),
  attachmentRead: value => readAssistantAttachmentReadState(value),
});
export type AssistantRunChatTool = Read<typeof chatTool> & Partial<Read<typeof attachmentRead>>;

const step: Reader<AssistantRunChatTool> = value => {
  const read = isRecord(value) && value.phase === 'tool' ? chatTool(value) : undefined;
  return read?.stepId === ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID ? { ...read, ...attachmentRead(value) } : read;
};
export const readAssistantRunChatTool = tolerant(step);
export const parseAssistantRunChatToolEvent = observation({
  stepIds: ASSISTANT_RUN_CHAT_TOOL_STEP_IDS,
  payload: step,
  result: 'same',
});
