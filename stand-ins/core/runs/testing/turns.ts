/** What tests of runs need of a client: to send a message, and to follow what comes of it. */
import { randomUUID } from 'node:crypto';
import { readEventStream } from '../../../../core-adapter/core-access/eventStream.ts';
import { runRoutes } from '../../../../core-contracts/run-stream/routes.ts';
import { RUN_STREAM_HEADERS } from '../../../../core-contracts/run-stream/values.ts';
import type { JsonRecord } from '../../../../shared/reading/read.ts';
import type { LocalCore } from '../../localCore.ts';
import type { createTestDesktop } from '../../testDesktop.ts';

type Desktop = ReturnType<typeof createTestDesktop>;

/** The opt-ins of a stream, by their names here. */
export const optIns = (...names: (keyof typeof RUN_STREAM_HEADERS)[]) =>
  Object.fromEntries(names.map(name => [RUN_STREAM_HEADERS[name].name, RUN_STREAM_HEADERS[name].value]));

export function message(userText: string, more: JsonRecord = {}) {
  const clientMessageId = randomUUID();
  return {
    conversationId: 'conversation-1',
    runId: randomUUID(),
    clientMessageId,
    assistantMessageId: randomUUID(),
    idempotencyKey: clientMessageId,
    userText,
    attachments: [],
    ...more,
  };
}

export const send = (desktop: Desktop, body: JsonRecord) =>
  desktop.ask(runRoutes.create, runRoutes.create.path(), { body });

/** Follows one connection. `frames` grows as they come; `opened` and `ended` tell when to look. */
export function follow(
  core: LocalCore,
  { token }: Desktop,
  of: { runId: string; afterSeq?: number; headers?: Record<string, string> },
) {
  const { runId, afterSeq = 0, headers } = of;
  const frames: JsonRecord[] = [];
  const opened = Promise.withResolvers<void>();
  const ended = readEventStream({
    url: core.bffUrl + runRoutes.stream.path({ runId, afterSeq }),
    headers: { authorization: `Bearer ${token}`, ...headers },
    onOpen: opened.resolve,
    onMessage: data => frames.push(JSON.parse(data)),
  });
  return { frames, opened: opened.promise, ended };
}
