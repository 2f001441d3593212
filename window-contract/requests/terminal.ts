/** Terminals of a project's folder. What they show and what is typed crosses only to their own view. */
import { safeRunRelativePath } from '../../core-adapter/run-step-facts/agent-task/finishedRun.ts';
import { LOCAL_RUN_PANEL_LIMITS } from '../../core-contracts/runner/runs/processOutput.ts';
import { ifReads, isRecord, or, type Read, record, to, where } from '../../shared/reading/read.ts';
import { number, text } from '../../shared/reading/values.ts';
import {
  clampTerminalSize,
  type LocalTerminalExitEvent,
  type LocalTerminalHandEvent,
  type LocalTerminalSessionView,
  type LocalTerminalShowEvent,
  type TerminalSize,
} from '../terminal/localTerminalContracts.ts';
import { boundsOrNull, flag, parsed } from './arguments.ts';
import { type Bounds, boundsOf, event, type PlainGroup, textOf } from './group.ts';
import { guardedRequest, type Refusal, refusal, refusedWith, rejectingRequest, request } from './request.ts';

/** Which page may write is proven by a token that the bridge keeps to itself. */
interface WithToken {
  writeToken?: string;
}
export interface TerminalOpened extends WithToken {
  success: true;
  session: LocalTerminalSessionView;
  replay: string;
}
export type TerminalViewAnswer = { ok: true } | { ok: false; code: string };

export interface TerminalCommand {
  projectId: string;
  /** One line. It is placed on the prompt and runs when the person presses Return. */
  command: string;
  /** Below the project's folder. */
  cwd?: string | null;
}

const id = or(text(512, 0), '');
const size = { cols: ifReads(number()), rows: ifReads(number()) };

/** What would run must be what the box shows: nothing unseen but the colour of a sign, and no blank that is none to a shell. */
const UNLIKE = /[^\S ]|[\p{Cc}\u2800]|(?<!\p{Extended_Pictographic})\ufe0f|(?!\ufe0f)\p{Default_Ignorable_Code_Point}/u;
const trimmed = to(text(), value => value.trim() || undefined);
const terminalCommand = record({
  projectId: trimmed,
  command: where(trimmed, command => command.length <= LOCAL_RUN_PANEL_LIMITS.commandChars && !UNLIKE.test(command)),
  /** The empty text is the project's folder itself. */
  cwd: parsed(safeRunRelativePath),
});
export type ReadTerminalCommand = Read<typeof terminalCommand>;
export const TERMINAL_COMMAND_INVALID = refusal(
  'terminal_invalid_input',
  'A one-line command and a folder inside the project are required.',
);

export const terminalRequests = {
  'localTerminal:open': guardedRequest(
    request<[asked: { projectId: string } & Partial<TerminalSize>], TerminalOpened | Refusal>()(
      record({ projectId: id, ...size }),
    ),
  ),
  'localTerminal:write': guardedRequest(
    request<[sessionId: string, data: string, token: string], { ok: boolean; code?: string }>()(
      id,
      or(text(undefined, 0), ''),
      id,
    ),
  ),
  'localTerminal:resize': rejectingRequest(
    guardedRequest(request<[sessionId: string, size: TerminalSize], boolean>()(id, or(record(size), {}))),
  ),
  'localTerminal:close': rejectingRequest(guardedRequest(request<[sessionId: string], boolean>()(id))),
  'localTerminal:list': guardedRequest(request<[projectId: string], LocalTerminalSessionView[]>()(id)),
  'localTerminal:replay': guardedRequest(request<[sessionId: string], TerminalOpened | Refusal>()(id)),
  'localTerminal:revealFolder': guardedRequest(
    request<[projectId: string], { success: true; revealed: true } | Refusal>()(id),
  ),
  'localTerminal:runCommand': guardedRequest(
    refusedWith(
      TERMINAL_COMMAND_INVALID,
      request<[asked: TerminalCommand], { success: true; sessionId: string; created: boolean } | Refusal>()(
        terminalCommand,
      ),
    ),
  ),
  'localTerminal:viewShow': guardedRequest(
    refusedWith(
      { ok: false, code: 'terminal_view_session_invalid' },
      request<[asked: { sessionId: string; bounds: Bounds }], TerminalViewAnswer>()(
        record({ sessionId: text(512), bounds: boundsOrNull }),
      ),
    ),
  ),
  'localTerminal:viewBounds': rejectingRequest(guardedRequest(request<[bounds: Bounds], boolean>()(boundsOrNull))),
  'localTerminal:viewHide': rejectingRequest(guardedRequest(request<[], boolean>()())),
  'localTerminal:viewObscured': rejectingRequest(guardedRequest(request<[isObscured: boolean], boolean>()(flag))),
};

export const terminalEvents = {
  'localTerminal:exit': event<LocalTerminalExitEvent>(),
  'localTerminal:show': event<LocalTerminalShowEvent>(),
  'localTerminal:hand': event<LocalTerminalHandEvent>(),
};

type Plain = PlainGroup<'localTerminal', typeof terminalRequests, typeof terminalEvents>;

/** Takes the token out of an answer, which the page gets without it. */
export function takeWriteToken<Answer>(tokens: Map<string, string>, answer: Answer): Answer {
  if (!isRecord(answer)) return answer;
  const { writeToken, ...shown } = answer as Record<string, unknown>;
  const session = shown['session'];
  const sessionId = isRecord(session) ? session['sessionId'] : null;
  if (typeof writeToken === 'string' && writeToken !== '' && typeof sessionId === 'string') {
    tokens.set(sessionId, writeToken);
  }
  return shown as Answer;
}

export function terminalGroup(plain: Plain) {
  const tokens = new Map<string, string>();
  const { onExit, onShow, onHand } = plain;
  return {
    open: async (input: Parameters<Plain['open']>[0]) =>
      takeWriteToken(
        tokens,
        await plain.open({ projectId: textOf(input?.projectId), ...clampTerminalSize(input ?? null) }),
      ),
    write: (sessionId: string, data: string) =>
      plain.write(textOf(sessionId), typeof data === 'string' ? data : '', tokens.get(textOf(sessionId)) ?? ''),
    resize: (sessionId: string, size: TerminalSize) => plain.resize(textOf(sessionId), clampTerminalSize(size)),
    close(sessionId: string) {
      tokens.delete(textOf(sessionId));
      return plain.close(textOf(sessionId));
    },
    list: (projectId: string) => plain.list(textOf(projectId)),
    replay: async (sessionId: string) => takeWriteToken(tokens, await plain.replay(textOf(sessionId))),
    revealFolder: (projectId: string) => plain.revealFolder(textOf(projectId)),
    runCommand: (input: TerminalCommand) =>
      plain.runCommand({
        projectId: textOf(input?.projectId),
        command: textOf(input?.command),
        cwd: input?.cwd ? textOf(input.cwd) : null,
      }),
    onExit,
    onShow,
    onHand,
    /** Only where it lies is said from here: the view itself draws the output and takes the keys. */
    view: {
      show: (sessionId: string, bounds: Bounds) =>
        plain.viewShow({ sessionId: textOf(sessionId), bounds: boundsOf(bounds) as Bounds }),
      setBounds: (bounds: Bounds) => plain.viewBounds(boundsOf(bounds) as Bounds),
      hide: () => plain.viewHide(),
      setObscured: (isObscured: boolean) => plain.viewObscured(isObscured === true),
    },
  };
}
