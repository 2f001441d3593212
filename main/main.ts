import './shell/scrubFirst.ts';
import { dirname } from 'node:path';
import { installDesktopClientContractHeader } from './shared/core-requests/clientContractHeader.ts';
import { installDesktopVeskScopes } from './shared/core-requests/conversationScopes.ts';
import { runApplication } from './shell/application.ts';

installDesktopVeskScopes();
installDesktopClientContractHeader();
runApplication({
  async loadHub() {
    const { IPCManager } = await import('./hub/ipcManager.ts');
    return () => new IPCManager();
  },
  builtFolder: dirname(import.meta.dirname),
});
