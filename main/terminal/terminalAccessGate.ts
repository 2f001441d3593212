/**
 * A terminal is the person's own shell, without a sandbox, and the window's page may be under somebody else's control. So
 * what lets it open one is a box of the system, once for each folder until the application quits.
 */
import { randomBytes } from 'node:crypto';
import type { Log } from '../../shared/log.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import { isTerminalAutomaticReply } from './terminalReplies.ts';

export type Access<Code extends string> = { ok: true } | { ok: false; code: Code };
type OpenCode = 'terminal_open_unavailable' | 'terminal_open_cancelled';
type WriteCode = 'terminal_write_token_invalid' | 'terminal_write_in_view_only';

export interface TerminalAccessOptions {
  confirmOpen(asked: { projectId: string; folder: string }): Promise<NativeConfirmOutcome>;
  makeToken?: () => string;
  log: Pick<Log, 'info'>;
}

export type TerminalAccessGate = ReturnType<typeof createTerminalAccessGate>;

export function createTerminalAccessGate(options: TerminalAccessOptions) {
  const { confirmOpen, log, makeToken = () => randomBytes(24).toString('base64url') } = options;
  const folders = new Set<string>();
  const grants = new Map<string, { token: string; senderId: number; projectId: string }>();
  /** Of the account's session: what was asked under an earlier one lets nobody in. */
  let pending = new Map<string, Promise<NativeConfirmOutcome>>();

  function asked(projectId: string, folder: string): Promise<NativeConfirmOutcome> {
    const boxes = pending;
    const showing = boxes.get(projectId);
    if (showing) return showing;
    const answer = Promise.resolve()
      .then(() => confirmOpen({ projectId, folder }))
      .catch((): NativeConfirmOutcome => 'unavailable')
      .finally(() => boxes.delete(projectId));
    boxes.set(projectId, answer);
    return answer;
  }

  return {
    hasFolderGrant: (projectId: string) => folders.has(projectId),
    grantFolder: (projectId: string) => void (projectId !== '' && folders.add(projectId)),

    async authorizeOpen(projectId: string, folder: string): Promise<Access<OpenCode>> {
      if (projectId === '') return { ok: false, code: 'terminal_open_unavailable' };
      if (folders.has(projectId)) return { ok: true };
      const boxes = pending;
      const answer = await asked(projectId, folder);
      const outcome = boxes === pending ? answer : 'cancelled';
      if (outcome !== 'confirmed') {
        return { ok: false, code: outcome === 'cancelled' ? 'terminal_open_cancelled' : 'terminal_open_unavailable' };
      }
      if (!folders.has(projectId)) log.info('terminal folder access granted by the user for this app run');
      folders.add(projectId);
      return { ok: true };
    },

    /** For the page that opened the terminal or came back to it. */
    issueToken(sessionId: string, projectId: string, senderId: unknown): string | null {
      if (sessionId === '' || !folders.has(projectId) || !Number.isInteger(senderId)) return null;
      const token = makeToken();
      grants.set(sessionId, { token, senderId: senderId as number, projectId });
      return token;
    },

    /** Of the window's page, which may only pass on what the emulator answers by itself. */
    checkWrite(sessionId: string, token: unknown, senderId: unknown, data: unknown): Access<WriteCode> {
      const grant = grants.get(sessionId);
      const isGranted = grant?.token === token && grant?.senderId === senderId && folders.has(grant?.projectId ?? '');
      if (!grant || !isGranted) return { ok: false, code: 'terminal_write_token_invalid' };
      return isTerminalAutomaticReply(data) ? { ok: true } : { ok: false, code: 'terminal_write_in_view_only' };
    },

    sessionGranted: (sessionId: string) => folders.has(grants.get(sessionId)?.projectId ?? ''),
    forgetSession: (sessionId: string) => void grants.delete(sessionId),
    /** Nobody is signed in any more, or somebody else. */
    reset() {
      folders.clear();
      grants.clear();
      pending = new Map();
    },
  };
}
