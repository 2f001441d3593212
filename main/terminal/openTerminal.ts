/** The terminals as one service of the hub: their host, who may open and write, their view, and what the assistant may do. */
import type { Log } from '../../shared/log.ts';
import { onOneLine } from '../../shared/shownText.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { TerminalOpened } from '../../window-contract/requests/terminal.ts';
import { LOCAL_TERMINAL_EVENT_CHANNELS } from '../../window-contract/terminal/localTerminalContracts.ts';
import {
  confirmNatively,
  type NativeConfirmOutcome,
  type PersonAsked,
  warningBox,
} from '../shared/native/personAsked.ts';
import type { RequestHandlers } from '../shared/window/requestRegistrar.ts';
import { createAgentTerminal } from './agentTerminal.ts';
import { createFolderCommands } from './folderCommands.ts';
import { createLocalTerminalHost, type LocalTerminalHostOptions } from './localTerminalHost.ts';
import { createTerminalAccessGate } from './terminalAccessGate.ts';
import { LocalTerminalHostError, refusal } from './terminalErrors.ts';
import { createTerminalViewHost, type TerminalViewOptions } from './terminalView.ts';

export interface TerminalHub extends Pick<LocalTerminalHostOptions, 'rootFor' | 'isRootThere'> {
  emit(channel: string, payload: unknown): void;
}
export interface TerminalPlatform
  extends Omit<TerminalViewOptions, 'terminal'>,
    Pick<LocalTerminalHostOptions, 'sshAgentSocket'> {
  person: PersonAsked;
  openPath(path: string): Promise<string>;
  home: string;
  log: Pick<Log, 'info' | 'warn'>;
}

interface PageEvent {
  sender: { readonly id: number };
}

const OPEN_REFUSALS = {
  terminal_open_cancelled: 'The terminal was not opened.',
  terminal_open_unavailable: 'The system confirmation is not available on this instance.',
} as const;

export function openTerminal(platform: TerminalPlatform, { rootFor, isRootThere, emit }: TerminalHub) {
  const { person, prefersChinese, log, home, openPath } = platform;
  const { exit, hand, show } = LOCAL_TERMINAL_EVENT_CHANNELS;
  const host = createLocalTerminalHost({
    rootFor,
    isRootThere,
    sshAgentSocket: platform.sshAgentSocket,
    log,
    onOutput: (sessionId, chunk) => view.output(sessionId, chunk),
    onExit(sessionId, ended) {
      view.exited(sessionId, ended);
      emit(exit, { sessionId, ...ended });
    },
    onHand: (sessionId, now) => emit(hand, { sessionId, hand: now }),
  });
  /** Of the account's session: a box that it leaves open closes, and lets nobody in under the next. */
  let session = new AbortController();
  async function confirm(refused: string, box: ReturnType<typeof warningBox>): Promise<NativeConfirmOutcome> {
    const { signal } = session;
    const outcome = await confirmNatively(person, refused, { ...box, signal });
    return signal.aborted ? 'cancelled' : outcome;
  }
  const gate = createTerminalAccessGate({
    log,
    confirmOpen: ({ folder }) => confirm('Opening a terminal refused', openBox(folder, prefersChinese())),
  });
  const view = createTerminalViewHost({ ...platform, terminal: { ...host, granted: gate.sessionGranted } });
  const agent = createAgentTerminal({ host, home });
  const commands = createFolderCommands({
    host,
    home,
    openPath,
    log,
    grant: gate.grantFolder,
    isGranted: gate.hasFolderGrant,
    confirmRun: run => confirm('Running in the terminal refused', runBox(run, prefersChinese())),
  });

  /** With the proof that this page may write there, where the person has let it in. */
  function withToken(answer: TerminalOpened | Refusal, { sender }: PageEvent): TerminalOpened | Refusal {
    if (!answer.success) return answer;
    const { sessionId, projectId } = answer.session;
    const writeToken = gate.issueToken(sessionId, projectId, sender.id);
    return writeToken ? { ...answer, writeToken } : answer;
  }

  const handlers = {
    async 'localTerminal:open'(event, { projectId: asked, ...size }): Promise<TerminalOpened | Refusal> {
      const projectId = asked.trim();
      const folder = host.folderDisplayFor(projectId);
      // What cannot be opened is said without asking anybody.
      if (!folder) return host.open({ projectId });
      const access = await gate.authorizeOpen(projectId, folder);
      if (!access.ok) return refusal(access.code, OPEN_REFUSALS[access.code]);
      const opened = withToken(host.open({ projectId, ...size }), event);
      if (opened.success) view.wantFocus(opened.session.sessionId);
      return opened;
    },
    'localTerminal:write'({ sender }, sessionId, data, token) {
      const access = gate.checkWrite(sessionId, token, sender.id, data);
      return access.ok ? { ok: host.write(sessionId, data) } : access;
    },
    'localTerminal:resize': (_event, sessionId, size) => host.resize(sessionId, size),
    'localTerminal:close'(_event, sessionId) {
      gate.forgetSession(sessionId);
      return host.close(sessionId);
    },
    'localTerminal:list': (_event, projectId) => host.sessionsOf(projectId.trim()),
    'localTerminal:replay': (event, sessionId) => withToken(host.replay(sessionId), event),
    'localTerminal:revealFolder': (_event, projectId) => commands.revealFolder(projectId.trim()),
    async 'localTerminal:runCommand'({ sender }, input) {
      const placed = await commands.runCommand(input);
      if (!placed.success) return placed;
      const projectId = host.sessions.get(placed.sessionId)?.projectId ?? '';
      gate.issueToken(placed.sessionId, projectId, sender.id);
      view.wantFocus(placed.sessionId);
      return placed;
    },
    'localTerminal:viewShow': (_event, asked) => view.show(asked),
    'localTerminal:viewBounds': (_event, bounds) => view.setBounds(bounds),
    'localTerminal:viewHide': () => view.hide(),
    'localTerminal:viewObscured': (_event, isObscured) => view.setObscured(isObscured),
  } satisfies RequestHandlers<PageEvent>;

  return {
    handlers,
    view,
    host,
    /** What the Runner may ask for, in the assistant's name. */
    forAssistant: {
      ...agent,
      open: async (of: { projectId: string }) => host.open(of),
      async authorize(projectId: string): Promise<void> {
        const folder = host.folderDisplayFor(projectId);
        if (!folder) throw new LocalTerminalHostError('terminal_project_unbound', 'Terminal unavailable.');
        const access = await gate.authorizeOpen(projectId, folder);
        if (!access.ok) throw new LocalTerminalHostError(access.code, 'Terminal access not granted.');
      },
      /** The panel with this terminal comes into the window. */
      show: (projectId: string, sessionId: string) => emit(show, { projectId, sessionId }),
    },
    /** The next account must find neither terminals nor rights of this one. */
    sessionEnded() {
      session.abort();
      session = new AbortController();
      gate.reset();
      view.dispose();
      for (const sessionId of [...host.sessions.keys()]) {
        host.close(sessionId, 'session_end');
        // Not only once its last program has ended: until then it could be listed and read.
        host.sessions.delete(sessionId);
      }
    },
    async stop(): Promise<void> {
      view.dispose();
      await host.dispose();
    },
  };
}

const openBox = (folder: string, zh: boolean) =>
  warningBox(
    zh
      ? {
          message: `在 ${onOneLine(folder)} 打开终端？`,
          detail:
            '终端是你自己的命令行，不受限制。Vesk 能看到其中的输出，并在你看得到的地方输入命令；密码除外。此次运行期间不再询问。',
          buttons: ['取消', '打开终端'],
        }
      : {
          message: `Open a terminal in ${onOneLine(folder)}?`,
          detail:
            'A terminal is your own command line, without limits. VeskBrell can read what it prints and type commands where you see them, but never sees your passwords. You are not asked again until VeskBrell quits.',
          buttons: ['Cancel', 'Open Terminal'],
        },
  );

const runBox = ({ command, folder }: { command: string; folder: string }, zh: boolean) =>
  warningBox(
    zh
      ? {
          message: '把这条命令放进终端？',
          detail: `${onOneLine(command)}\n\n文件夹：${onOneLine(folder)}\n\n它会出现在命令行上，按下回车才会运行。`,
          buttons: ['取消', '放进终端'],
        }
      : {
          message: 'Put this command into the terminal?',
          detail: `${onOneLine(command)}\n\nFolder: ${onOneLine(folder)}\n\nIt appears on the prompt and runs only when you press Return.`,
          buttons: ['Cancel', 'Put into Terminal'],
        },
  );
