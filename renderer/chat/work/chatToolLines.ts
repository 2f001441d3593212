/** Lines for what an ordinary answer looked up by itself: on the web, and in an attachment. */
import {
  type AssistantRunChatTool,
  readAssistantRunChatTool,
} from '../../../core-adapter/conversation-facts/progress/chatToolSteps.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { ASSISTANT_RUN_WEB_SEARCH_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { coreTitle } from '../../page/saidByCore.ts';
import { type Speech, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';
import { attachmentReadLines } from './attachmentRead.ts';

const STATUSES = { started: 'running', completed: 'done', failed: 'failed', cancelled: 'cancelled' } as const;

interface Call {
  tool: AssistantRunChatTool;
  first: AssistantRunEvent;
  last: AssistantRunEvent;
}

export function chatToolEntries(
  events: readonly AssistantRunEvent[],
  isOver: boolean,
  { t, language }: Speech,
): WorkEntry[] {
  const calls = new Map<string, Call>();
  for (const event of events) {
    const tool = readAssistantRunChatTool(event.payload);
    if (tool) calls.set(tool.toolCallId, { tool, first: calls.get(tool.toolCallId)?.first ?? event, last: event });
  }
  return [...calls.values()].map(({ tool, first, last }) => {
    const { toolCallId, stepId, status, localizedTitle, publicTitle, publicDetail, localizedDetail } = tool;
    const isSearch = stepId === ASSISTANT_RUN_WEB_SEARCH_STEP_ID;
    const isSettled = status !== 'started';
    const read = attachmentReadLines(tool.attachmentRead, { t, language });
    const missed = read.lines[0];
    return workEntry({
      key: toolCallId,
      kind: 'observe',
      status: isOver && !isSettled ? 'cancelled' : read.isUnread ? 'failed' : STATUSES[status],
      seq: first.seq,
      startedAtMs: Date.parse(first.createdAt),
      endedAtMs: isSettled ? Date.parse(last.createdAt) : null,
      view: {
        type: 'line',
        icon: isSearch ? 'search' : 'document',
        part: isSearch ? { kind: 'web', where: tool.query ?? undefined } : undefined,
        title:
          localizedTitle?.[language] ??
          coreTitle(publicTitle, language) ??
          (isSearch ? t.toolSearch : t.toolAttachment),
        about: [tool.query ?? tool.attachmentLabel, missed].filter(Boolean).join(' · ') || undefined,
        details: [
          ...textDetail(localizedDetail?.[language] ?? publicDetail),
          ...read.lines.flatMap(textDetail),
          ...(tool.sources ?? []).map(({ url, title }) => ({ type: 'link', href: url, text: title ?? url }) as const),
        ],
      },
    });
  });
}
