/** Browsers that run elsewhere: the person's own with our extension, and those that the window watches and drives. */
import type { BrowserSessionEvent } from '../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { ifReads, nullable, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { event } from './group.ts';
import { type IpcAnswer, request, unread } from './request.ts';

export type BrowserElsewhereNews =
  | BrowserSessionEvent
  /** Core lets nobody watch it. */
  | { kind: 'refused'; event: { sessionId: string; status: number; code: string | null } };

export const browserElsewhereRequests = {
  /** Core's routes about these browsers, and no others. 404 where Core has switched them off. */
  'browserElsewhere:request': request<[path: string, init?: { method?: string; body?: unknown }], IpcAnswer>()(
    text(8192),
    ifReads(record({ method: unread, body: unread })),
  ),
  /** Tells what happens in this session, in place of the one before; null in none. */
  'browserElsewhere:watch': request<[sessionId: string | null], boolean>()(nullable(text(200))),
};

export const browserElsewhereEvents = { 'browserElsewhere:event': event<BrowserElsewhereNews>() };
