import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { type ClipboardProbe, clipboardStepsLine } from '../attachments/local/clipboardPaths.ts';
import { VaultSyncError } from '../knowledge/vaultPaths.ts';
import type { VaultSync } from '../knowledge/vaultSync.ts';
import { type ApplicationMenu, developerConsoleMenuItem } from '../shared/native/applicationMenu.ts';

export interface DeveloperMenuOptions {
  menu: Pick<ApplicationMenu, 'hasSection' | 'setSection'>;
  mainWindow: Parameters<typeof developerConsoleMenuItem>[0];
  isPackaged: boolean;
  vault: Pick<VaultSync, 'connect' | 'sync' | 'list'>;
  /** What this computer can do for Core with files. */
  fileActionStatus(): unknown;
  /** What a paste would find, without any content. */
  probeClipboard(): Promise<ClipboardProbe>;
  showMessage(title: string, detail: string): unknown;
  log: Pick<Log, 'info'>;
}

async function syncAll({ list, sync }: Pick<VaultSync, 'list' | 'sync'>) {
  const connected = list().filter(one => one.revokedAt === null && one.sourceId !== '');
  if (connected.length === 0) return { synced: 0, reason: 'no_connected_vault' };
  const results = [];
  for (const { sourceId } of connected) results.push({ sourceId, result: await sync(sourceId) });
  return results;
}

/** Only in builds that are run by their developers. */
export function installDevVaultAcceptanceMenu(options: DeveloperMenuOptions): void {
  const { menu, mainWindow, isPackaged, vault, fileActionStatus, probeClipboard, showMessage, log } = options;
  if (isPackaged || menu.hasSection('developer')) return;

  async function report(title: string, run: () => unknown) {
    let detail: string;
    try {
      detail = JSON.stringify((await run()) ?? null, null, 2);
    } catch (error) {
      detail = error instanceof VaultSyncError ? `${error.code}: ${error.message}` : messageOf(error);
    }
    log.info(`Dev acceptance menu: ${title} -> ${detail.replace(/\s*\n\s*/g, ' ').slice(0, 400)}`);
    showMessage(title, detail.slice(0, 4_000));
  }
  const item = (label: string, title: string, run: () => unknown) => ({ label, click: () => void report(title, run) });

  async function clipboard() {
    const found = await probeClipboard();
    const { clipboardApi, steps, types, pathCount, pathSource } = found;
    const offered = types.join(' | ') || 'none';
    const paths = `${pathCount} (${pathSource ?? 'none'})`;
    log.info(`Clipboard probe: api ${clipboardApi}; ${clipboardStepsLine(steps)}; types: ${offered}; paths: ${paths}.`);
    return found;
  }

  menu.setSection('developer', zh => ({
    id: 'veskbrell-dev-acceptance',
    label: zh ? '开发' : 'Developer',
    submenu: [
      developerConsoleMenuItem(mainWindow, isPackaged),
      { type: 'separator' },
      item('Connect Obsidian vault…', 'Connect Obsidian vault', () => vault.connect()),
      item('Sync connected vaults now', 'Sync connected vaults', () =>
        syncAll({ list: () => vault.list(), sync: id => vault.sync(id) }),
      ),
      item('Show vault status', 'Obsidian vault status', () => vault.list()),
      item('Show native file action status', 'Native file action status', fileActionStatus),
      { type: 'separator' },
      item('Probe clipboard (paste formats)', 'Clipboard probe', clipboard),
    ],
  }));
}
