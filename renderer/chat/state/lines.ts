/** What the assistant did, as the transcript shows it: words that it said on the way, and one quiet line for each step. */
import type { AssistantRunBinaryAttachmentFact } from '../../../core-adapter/conversation-facts/context/kernelToolFacts.ts';
import type { RunTimelineEntry } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunRemoteControlOffer } from '../../../core-adapter/run-step-facts/kernel/kernelCallFacts.ts';
import type { AssistantRunToolKind } from '../../../core-adapter/run-step-facts/toolStepFacts.ts';
import type { ArtifactVersionRef } from '../../../window-contract/requests/artifactNative.ts';
import type { Language } from '../../state/settings.ts';
import type { Spoken } from '../../words/useWords.ts';
import type { chatWords } from './chatWords.ts';

export type ChatWords = Spoken<typeof chatWords>;
export interface Speech {
  t: ChatWords;
  language: Language;
}

export type LineIcon =
  AssistantRunToolKind | 'browser' | 'search' | 'thinking' | 'note' | 'document' | 'check' | 'task';

export const TOOL_TITLES = {
  command: 'toolCommand',
  web: 'toolWeb',
  desktop: 'toolDesktop',
  skill: 'toolSkill',
  mcp: 'toolMcp',
  memory: 'toolMemory',
  app: 'toolApp',
  file: 'toolFile',
} as const satisfies Record<AssistantRunToolKind, keyof ChatWords>;

/** An address as people say it. */
export const siteOf = (url: string) => url.replace(/^https?:\/\/(?:www\.)?/i, '').replace(/\/$/, '');

export type LineDetail =
  | { type: 'text'; text: string }
  | { type: 'code'; text: string }
  | { type: 'link'; href: string; text: string }
  | { type: 'file'; path: string; added: number | null; removed: number | null }
  /** A screenshot that Core keeps; with the task of its own browser that took it. */
  | { type: 'picture'; attachmentId: string; taskId?: string }
  /** The way to the page of the settings where this can be changed. */
  | { type: 'settings'; tab: string; text: string }
  /** The browser elsewhere in which the run works. */
  | { type: 'browserElsewhere' }
  /** What was written into the folder of its project, or did not get there. */
  | {
      type: 'projectUpdate';
      version: ArtifactVersionRef;
      update: { bindingId: string; projectUpdateCommandId: string | null };
      can: { retry?: boolean; move?: boolean; undo?: boolean };
    }
  /** An edit stopped halfway: the computer kept what was there before. */
  | { type: 'undoWrite'; runId: string }
  /** It would go on if the chat might steer a computer. */
  | { type: 'remoteControl'; offer: AssistantRunRemoteControlOffer }
  /** A program of which Core keeps a copy. */
  | { type: 'binary'; name: string | null; copy: AssistantRunBinaryAttachmentFact };

export interface Line {
  type: 'line';
  icon: LineIcon;
  title: string;
  /** Core's English words, after ours. */
  quote?: string | undefined;
  /** On the same line, as far as there is room. */
  about?: string | undefined;
  /** What the line opens to. */
  details: readonly LineDetail[];
  /** Of a step that can be told together with its neighbours. */
  part?: StepPart | undefined;
}
export interface StepPart {
  kind: 'browser' | 'command' | 'file' | 'web' | 'desktop';
  /** The site, file or command. */
  where?: string | undefined;
  /** It changed nothing, and is not counted beside what did. */
  isLook?: boolean;
  /** Somebody allowed it: it stays in sight. */
  isConfirmed?: boolean;
}
/** Words of the assistant beside its reply. */
export interface SaidWords {
  type: 'said';
  text: string;
  isGrowing: boolean;
}

export interface WorkEntry extends RunTimelineEntry {
  readonly view: Line | SaidWords;
}

type EntryFacts = Pick<WorkEntry, 'key' | 'kind' | 'status' | 'view'> & {
  seq: number | null;
  segment?: number;
  startedAtMs?: number | null;
  endedAtMs?: number | null;
};

export const workEntry = (of: EntryFacts): WorkEntry => ({
  key: of.key,
  parentKey: null,
  kind: of.kind,
  status: of.status,
  evidence: [],
  sort: { seq: of.seq, arrival: 0, ...(of.segment !== undefined && { segment: of.segment }) },
  at: {
    ...(typeof of.startedAtMs === 'number' && { startedAtMs: of.startedAtMs }),
    ...(typeof of.endedAtMs === 'number' && { endedAtMs: of.endedAtMs }),
  },
  view: of.view,
});

export const textDetail = (text: string | null | undefined): LineDetail[] => (text ? [{ type: 'text', text }] : []);
