/** Real shells in real terminals, with the assistant beside them. */
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { until } from '../../../shared/testing/until.ts';
import type { TerminalExit, TerminalHand } from '../../../window-contract/terminal/localTerminalContracts.ts';
import { defaultChildEnvContext } from '../../shared/platform/childEnvironment.ts';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { createAgentTerminal } from '../agentTerminal.ts';
import { createFolderCommands } from '../folderCommands.ts';
import { createLocalTerminalHost, type LocalTerminalHostOptions } from '../localTerminalHost.ts';

export const canRun = process.platform !== 'win32' && existsSync('/usr/bin/script');
export const folder = mkdtempSync(join(tmpdir(), 'terminal-test-'));
after(() => rmSync(folder, { recursive: true, force: true }));

export function setUp(options: Partial<LocalTerminalHostOptions> = {}) {
  const log = recordingLog();
  const exits = new Map<string, TerminalExit>();
  const hands: TerminalHand[] = [];
  const printed = new Map<string, string>();
  const host = createLocalTerminalHost({
    isRootThere: id => id !== 'away',
    rootFor: id => (['site', 'away'].includes(id) ? folder : id === 'gone' ? join(folder, 'gone') : null),
    sshAgentSocket: () => null,
    onOutput: (id, chunk) => void printed.set(id, (printed.get(id) ?? '') + chunk),
    onExit: (id, exit) => void exits.set(id, exit),
    onHand: (_id, hand) => void hands.push(hand),
    // A plain shell, whatever the one of this computer's user prints at its start.
    context: () => ({ ...defaultChildEnvContext(), home: folder, env: { SHELL: '/bin/sh' } }),
    log,
    ...options,
  });
  async function open(): Promise<string> {
    const opened = host.open({ projectId: 'site' });
    assert.ok(opened.success, JSON.stringify(opened));
    const { sessionId } = opened.session;
    await until(
      'The shell waits for a command',
      () => host.sessions.get(sessionId)?.tty && /[$#] $/.test(printed.get(sessionId) ?? ''),
    );
    return sessionId;
  }
  /** The page's way to place commands, to which the person agrees each time. */
  function placing(isGranted = () => true) {
    const commands = createFolderCommands({
      host,
      grant() {},
      isGranted,
      openPath: null,
      home: folder,
      log,
      confirmRun: async () => 'confirmed',
    });
    return askAsPage({ 'localTerminal:runCommand': (_event, asked) => commands.runCommand(asked) });
  }
  const shows = (id: string, wanted: RegExp) =>
    until(`The terminal shows ${wanted}`, () => wanted.test(printed.get(id) ?? ''));
  /** Whoever answers has read what stands there. */
  const reads = (id: string) =>
    until('What is shown can have been read', () => {
      const { at = 0, shownAt = null } = host.sessions.get(id)?.own ?? {};
      return Date.now() - (shownAt ?? at) > 500;
    });
  return {
    host,
    agent: createAgentTerminal({ host }),
    log,
    exits,
    hands,
    printed,
    open,
    placing,
    shows,
    reads,
    [Symbol.asyncDispose]: host.dispose,
  };
}
