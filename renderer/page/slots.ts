/**
 * What a feature gives the window. Each feature folder exports `offers` from its `offers.ts`, and `frame/features.ts` names
 * the folder: nobody edits another feature's page. They load right after the chat, and their components only when they are
 * shown: `lazy(() => import(…))`.
 */
import type { ComponentType } from 'react';
import type {
  PresentedAssistantArtifact,
  PresentedAssistantRun,
} from '../../core-adapter/run-stream/presentMessage.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import type { ChatSendAnswer } from '../../window-contract/requests/chat.ts';
import type { Icon } from '../design/icons.tsx';
import type { Refusal } from '../state/bridge.ts';
import type { Text } from '../words/useWords.ts';

export interface Offers {
  views?: readonly View[];
  places?: readonly Place[];
  settings?: readonly SettingsEntry[];
  answerParts?: readonly AnswerPart[];
  artifactParts?: readonly ArtifactPart[];
  attachments?: readonly AttachmentKind[];
  chatActions?: readonly ChatAction[];
  starts?: readonly Start[];
}

/** Calls back when what the other members of the slot say may have changed. `subscribe` of a store fits. */
export type Watch = (changed: () => void) => () => void;

export interface ViewProps {
  /** The `ref` with which it was opened. */
  of: unknown;
  /** The chat beside it; null where it stands beside something else, or beside a new chat. */
  chat: string | null;
}

export interface TabsProps extends ViewProps {
  /** The view is in sight. */
  isShown: boolean;
  /** It came by itself, and nobody has looked at it yet. */
  isNew: boolean;
  onShow(): void;
  /** Closes the view, with its last page. */
  onClose(): void;
}

/** Shown in the pane by `openView(kind, ref)`. `ref` is plain data, kept for a restart: an older version may have written it. */
export interface View {
  kind: string;
  icon: Icon;
  /** Where one tells more about what it shows. */
  iconOf?(ref: unknown): Icon | undefined;
  /** Details and notes 440 px, documents and previews 560, changes and terminal 640, browser 680. */
  wish: 440 | 560 | 640 | 680;
  title(ref: unknown): Text;
  /** Whether whoever presses its tab writes there next. */
  isWrittenIn?(ref: unknown): boolean;
  Body: ComponentType<ViewProps>;
  /** The row over it. Native views cover HTML: its menus are the system's, its tooltips `title`s. */
  Tools?: ComponentType<ViewProps>;
  /** In place of its one tab: a tab for each of its pages, in the pane's own row. */
  Tabs?: ComponentType<TabsProps>;
  hand?(ref: unknown): Hand | null;
  /** The person closed its tab. */
  close?(ref: unknown): void;
  /** A row under “+” in the pane, and in one that is empty. */
  add?: {
    /** Its place among them. */
    at: number;
    words: Text;
    about?: Text;
    /** What it shows lies in a project, or more exactly in its folder on this computer. */
    of?: 'project' | 'folder';
    /** At the end of its row, in short. */
    End?: ComponentType<{ projectId: string }>;
    /** Says why there can't be one more now. */
    isFull?(): Text | false;
    /** Gives that of a new view, or null when there is none after all. */
    ref(chat: string | null, projectId?: string): unknown;
  };
  watch?: Watch;
}

/** Who has the hand in a view: the bar over it, and for the desktop in the dock. */
export interface Hand {
  /** `waits`: for a decision or an entry of the person. */
  who: 'assistant' | 'person' | 'waits';
  /** In place of the words for a view, which speak of what lies below them. */
  says?: Text;
  doing: Text;
  /** For a password or the like: whoever writes a message is brought there. */
  isSecret?: true;
  /** Most often somebody signs in there: what is written in the message meanwhile may be their password. */
  isSignIn?: true;
  takeOver?(): void;
  handBack?(): void;
  stop?(): void;
  end?(): void;
}

/**
 * What waits for the person: `asks.put(ask)`, and `asks.drop(id)` once it is decided, expired or void. What they are only
 * told goes to `notices` instead.
 */
export interface Ask {
  id: string;
  /** Where work asks several things one after the other under the same id: another value is another question. */
  of?: string;
  /** Without a chat it stands in Tasks only. */
  chat: string | null;
  /** Asked in several chats, each under its own id: they share one answer, and Tasks shows it once. */
  shared?: string;
  /** The oldest stands first. */
  since: number;
  question: Text;
  about?: Text;
  /** What `Fields` shows that it is about, such as a command: who only hears the question is told it, too. */
  subject?: string;
  /** Its kind, in place of the shield. */
  icon?: Icon;
  /** In a word, such as “payment”: “Waits for you: payment”. */
  what?: Text;
  /** The run that waits for it: the bar over the page that the run uses says so, too. */
  runId?: string | null;
  /** The assistant has asked it in its answer: without choices the message field is all that it needs. */
  isInAnswer?: boolean;
  /** It wants the person's own words, wherever they are written. */
  isInWords?: boolean;
  /** The first is the one that the person most likely wants. A refusal is told in the card, which stays. */
  choices: readonly AskChoice[];
  /** Several reports of one thing ask the same: only the first of a chat is shown. */
  topic?: 'budget';
  /** All that one has to know stands in its words: it can be decided under Tasks too, without the chat. */
  isWhole?: boolean;
  /** What has to be entered or ticked before. Passwords are typed here, never into the message field. */
  Fields?: ComponentType<AskFieldsProps>;
  /** Its details, opened in the pane. */
  view?: readonly [kind: string, ref: unknown];
}

export interface AskFieldsProps {
  ask: Ask;
  /** Says whether what they show is still to come: until then nobody can decide by it. */
  onComing?(isComing: boolean): void;
}

export interface AskChoice {
  verb: Text;
  /** It allows more than this once. Such choices lie together under “Allow more”, each with these words for its rule, if its verb leaves one open. */
  rule?: Text;
  kind?: 'primary' | 'danger';
  run(): Promise<Refusal | null>;
}

/** Goes on beside the answer: `now.put(one)`, `now.drop(id)`. Several fold into one line. */
export interface OngoingWork {
  id: string;
  /** Null stands in every chat. */
  chat: string | null;
  /** The answer that does it. The newest one of its chat tells of that itself. */
  runId?: string;
  /** Its kind, for who looks at all that goes on. */
  icon?: Icon;
  words: Text;
  /** Where it comes from, or what it waits for. */
  about?: Text;
  progress?: readonly [done: number, of: number];
  /** Somebody uses the desktop: a bar of its own, since there is no view over which it could lie. */
  hand?: Hand;
  view?: readonly [kind: string, ref: unknown];
  /** Ends once it is known what became of that. */
  stop?(): Promise<unknown>;
}

interface Entry {
  id: string;
  icon: Icon;
  words: Text;
  /** How many things wait there for the person. */
  badge?(): number;
  /** False where the service has switched it off: then it is simply missing. */
  isThere?(): boolean;
  watch?: Watch;
}

/** A row above the chats. Its page draws itself in a `PlacePage`. */
export interface Place extends Entry {
  /** `at`: one of its things, such as a project, as `route.openPlace(id, at)` named it. */
  Page: ComponentType<{ at: string | null }>;
  /** In place of a row of its own: one for each of its things. */
  rows?(): readonly PlaceRow[];
}

export interface PlaceRow {
  /** As the page gets it. */
  at: string | null;
  words: Text;
  badge: number;
}

export type SettingsGroup = 'account' | 'assistant' | 'computer' | 'help';

/** A page of the settings: cards under each other, below the header that it gets. */
export interface SettingsEntry extends Entry {
  /** Null stands above all groups. */
  group: SettingsGroup | null;
  /** Above the page, where its name in the list says too little alone. */
  title?: Text;
  Page: ComponentType;
}

export interface AnswerPartProps {
  chat: string;
  runId: string;
  run: PresentedAssistantRun;
}

/** Something that an answer draws besides its text. What is typed or ticked in it lies in `useTypedValue`. */
export interface AnswerPart {
  id: string;
  /** Whether the run has facts for it. It is asked again with each event, so it only looks; the part reads them. */
  isIn(run: PresentedAssistantRun): boolean;
  Part: ComponentType<AnswerPartProps>;
  /** It stays mounted out of sight, as a widget must. For a time only, such as that of a sound: `useLivesOn`. */
  livesOn?: boolean;
}

export interface ArtifactPartProps {
  chat: string;
  artifact: PresentedAssistantArtifact;
}

/** What else there is about something that an answer brought. Its card is as high with it as without. */
export interface ArtifactPart {
  id: string;
  /** In the place of its first lines; null leaves them in sight. */
  Look?: ComponentType<ArtifactPartProps>;
  /** A few words after the others. */
  Fact?: ComponentType<ArtifactPartProps>;
  /** Rows of its menu. */
  Rows?: ComponentType<ArtifactPartProps>;
}

/** What of a kind lies in a bag. */
export interface InBag {
  /** How many go along: a message may consist of them alone. */
  count: number;
  /** It needs a message of its own, though none consists of it alone. */
  isPart?: boolean;
  /** Something is still to come: the message goes by itself once that is over. */
  waits?: boolean;
  /** What the person has to settle before it can be sent. */
  stops?: Text | null;
  /**
   * What was given and can't go along, the same each time. It says why: whoever sent the message before that has to hear of
   * it.
   */
  misses?: readonly unknown[];
}

/** The message that is being written in a chat, which is '' for a new one. */
export interface InField {
  chat: string;
  /** Several where messages that came back became one. */
  bags: readonly string[];
}

/** Something that goes along with a message, and lies in its bag. */
export interface AttachmentKind {
  id: string;
  icon: Icon;
  /** Its row under “+” in the field. */
  words: Text;
  /** Without it there is no such row: it comes from elsewhere. */
  choose?(chat: string): void;
  /** What was dropped or pasted. True when it takes it. */
  take?(given: DataTransfer, chat: string, how: 'drop' | 'paste'): boolean;
  /** A chip for each that is attached, which also takes it away again. */
  Chips: ComponentType<InField>;
  /** A line under the field. */
  Note?: ComponentType<InField>;
  of(bag: string): InBag;
  /** As the message shows them until Core has it. */
  shown?(bag: string): readonly unknown[];
  /** Takes to Core what has to be there before the message. What fails says so itself. */
  bring?(bag: string, conversationId: string): Promise<void>;
  /** What `api.chat.send` gets of them, or null when one of them can't go. */
  given?(bag: string): Promise<readonly unknown[] | null>;
  /** What a draft names of the files in it, without their content. The next page finds `about` in `returnedFiles`. */
  kept?(bag: string): readonly { id: string; about: JsonRecord }[];
  /** Core has the message, and has answered so. */
  drop(bag: string, sent?: SentMessage): void;
  isThere?(): boolean;
  watch?: Watch;
}

export interface SentMessage {
  id: string;
  chat: string;
  answer: ChatSendAnswer;
}

/** Something to begin a chat with: a line on the start page. */
export interface Start {
  id: string;
  icon: Icon;
  words: Text;
  /** The line below: what there is, what the chat has of it already, or what it is good for. */
  about(chat: string): Text;
  /** `chat` is '' for a new one. */
  run?(chat: string): void;
  /** The beginning of a sentence, for the message field. */
  writes?: Text;
  isThere?(): boolean;
  /** Core has to be within reach for it. */
  needsCore?: boolean;
  watch?: Watch;
}

/** A row in the menu of a chat's header. */
export interface ChatAction {
  id: string;
  /** Where it stands: what the assistant may use here, what becomes of the chat, or which other devices take part. */
  group?: 'uses' | 'becomes' | 'devices';
  words: Text;
  run(chat: string): void;
  isOn?(chat: string): boolean;
  isThere?(chat: string): boolean;
  watch?: Watch;
}
