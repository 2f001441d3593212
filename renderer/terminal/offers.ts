import { lazy } from 'react';
import { TerminalIcon } from '../design/icons.tsx';
import type { Hand, Offers } from '../page/slots.ts';
import { api } from '../state/bridge.ts';
import { newTerminal, TERMINAL, terminalRef, terminals } from './terminals.ts';
import { terminalWords } from './terminalWords.ts';

function hand(ref: unknown): Hand | null {
  switch (terminals.get()[terminalRef(ref).sessionId ?? '']?.hand) {
    case 'assistant':
      return { who: 'assistant', doing: terminalWords.assistantTypes };
    case 'ahead':
      return { who: 'assistant', doing: terminalWords.lineFollows };
    case 'person':
      return { who: 'waits', doing: terminalWords.typeYourself, isSecret: true };
    case 'line':
      return { who: 'waits', doing: terminalWords.finishLine };
    case 'program':
      return { who: 'waits', doing: terminalWords.endProgram };
    default:
      return null;
  }
}

/** What it has ended with, or why there is none, is only read. */
function isWrittenIn(ref: unknown): boolean {
  const { sessionId } = terminalRef(ref);
  return sessionId !== undefined && !terminals.get()[sessionId]?.exit;
}

export const offers: Offers = {
  views: [
    {
      kind: TERMINAL,
      icon: TerminalIcon,
      wish: 640,
      title: ref => terminalRef(ref).folder ?? terminalWords.terminal,
      isWrittenIn,
      hand,
      watch: terminals.subscribe,
      close(ref) {
        const { sessionId } = terminalRef(ref);
        if (sessionId) void api.localTerminal.close(sessionId);
      },
      add: { at: 3, words: terminalWords.terminal, of: 'folder', ref: newTerminal },
      Body: lazy(async () => ({ default: (await import('./TerminalBody.tsx')).TerminalBody })),
    },
  ],
};
