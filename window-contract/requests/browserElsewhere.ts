/** Browsers that run elsewhere: the person's own with our extension, and those that the window watches and drives. */
import type { BrowserSessionEvent } from '../../core-adapter/run-step-facts/browser/browserSessionFacts.ts';
import { nullable } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { routed } from './arguments.ts';
import { event } from './group.ts';
import { type Refusal, rejectingRequest, request } from './request.ts';

export type BrowserElsewhereNews =
  | BrowserSessionEvent
  /** Core lets nobody watch it. */
  | { kind: 'refused'; event: { sessionId: string; status: number; code: string | null } };

export const browserElsewhereRequests = {
  /** Core's routes about these browsers, and no others. 404 where Core has switched them off. */
  'browserElsewhere:request': routed(),
  /** Tells what happens in this session, in place of the one before; null in none. */
  'browserElsewhere:watch': rejectingRequest(request<[sessionId: string | null], boolean>()(nullable(text(200)))),
  /** Saves what was downloaded there where the person wants it; null when they closed the box. */
  'browserElsewhere:saveFile': request<
    [sessionId: string, fileId: string, fileName: string],
    { success: true; savedTo: string | null } | Refusal
  >()(text(200), text(200), text(255)),
};

export const browserElsewhereEvents = { 'browserElsewhere:event': event<BrowserElsewhereNews>() };
